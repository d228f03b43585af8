import { existsSync, rmSync, writeFileSync } from 'node:fs'

/**
 * Remembers from one start to the next whether the pages were dark. Before it draws the first one the engine fills the
 * window with a colour of its own, and a white one would dazzle at night.
 */
export interface WindowShade {
  wasDark(): boolean
  pageDrawn(isDark: boolean): void
}

export interface WindowShadeDependencies {
  /** Where a mark says that they were. */
  markPath(): string
  complain(error: unknown): void
}

export function createWindowShade({ markPath, complain }: WindowShadeDependencies): WindowShade {
  let isMarked: boolean | undefined
  return {
    wasDark: () => (isMarked = existsSync(markPath())),
    pageDrawn(isDark) {
      if (isDark === isMarked) return
      isMarked = isDark
      try {
        if (isDark) writeFileSync(markPath(), '')
        else rmSync(markPath(), { force: true })
      } catch (error) {
        complain(error)
      }
    },
  }
}
