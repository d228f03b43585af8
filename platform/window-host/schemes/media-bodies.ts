import type { EngineAnswer } from './engine-answers.ts'

/** Players read a file in many pieces. It is held in between, so that the shell isn't asked for all of it each time. */
export interface MediaBodies {
  find(url: string): EngineAnswer | undefined
  hold(url: string, answer: EngineAnswer): void
}

export function createMediaBodies(idleMs = 30_000): MediaBodies {
  const held = new Map<string, { answer: EngineAnswer; idle: NodeJS.Timeout }>()

  return {
    find: (url) => held.get(url)?.answer,
    hold(url, answer) {
      clearTimeout(held.get(url)?.idle)
      held.set(url, { answer, idle: setTimeout(() => held.delete(url), idleMs).unref() })
    },
  }
}
