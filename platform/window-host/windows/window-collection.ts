import type { HostWindows, WindowOptions } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsConnection } from '../devtools/connection.ts'
import { Page, type PageDependencies } from '../pages/page.ts'
import { createWindowTargets } from './window-targets.ts'
import { Window } from './window.ts'

export interface WindowCollection {
  host: Omit<HostWindows, 'createOverlay'>
  /** For pages without a window of the engine. */
  newPageId(): number
  /** From here on windows are drawn; those created before have waited. */
  useEngine(connection: DevtoolsConnection): void
  /** The one with the keyboard, else the oldest. */
  inFront(): Window | null
  byPage(id: number): Window | null
}

export interface WindowCollectionDependencies {
  pageDependencies(options: WindowOptions): Omit<PageDependencies, 'engineOpened'>
  isOnScreen: boolean
  pageDrawn(isDark: boolean): void
  /** Whenever one has loaded. */
  pageLoaded(): void
  /** Once, also when the engine ends before there was a window. */
  allClosed(): void
  /** The engine has ended under its windows. Answers the one that draws them from now on, if there is another. */
  engineDied(): Promise<DevtoolsConnection | null>
  complain(error: unknown): void
}

export function createWindowCollection(dependencies: WindowCollectionDependencies): WindowCollection {
  const { complain } = dependencies
  const windows = new Map<number, Window>()
  const targets = createWindowTargets({
    openers: () => inOrder().filter((window) => window.isAdopted()),
    complain,
  })
  let lastId = 0
  let hasEnded = false

  function create(options: WindowOptions): Window {
    const { engineOpened } = targets
    const page = new Page(++lastId, { ...dependencies.pageDependencies(options), engineOpened })
    const window = new Window(page, options, {
      gone: () => gone(window),
      isOnScreen: dependencies.isOnScreen,
      complain,
    })
    windows.set(page.id, window)
    page.watchState(({ dark }) => {
      if (dark !== null) dependencies.pageDrawn(dark)
    })
    page.on('load-finished', dependencies.pageLoaded)
    if (hasEnded) setImmediate(() => window.closed())
    else targets.findTargetFor(window)
    return window
  }

  function gone(window: Window): void {
    windows.delete(window.page.id)
    // One that the engine never drew leaves the engine's first window to the next.
    if (windows.size === 0 && window.isAdopted()) end()
  }

  /**
   * With its last window the engine ends too. Told in a later turn: whoever destroys windows may be ending the process.
   */
  function end(): void {
    if (!hasEnded) setImmediate(dependencies.allClosed)
    hasEnded = true
  }

  async function engineEnded(): Promise<void> {
    const drawn = [...windows.values()].filter((window) => window.isAdopted())
    for (const window of drawn) window.release()
    const next = windows.size > 0 ? await dependencies.engineDied() : null
    if (next) {
      useEngine(next)
      for (const window of drawn) if (!window.isDestroyed()) targets.findTargetFor(window)
      return
    }
    for (const window of windows.values()) window.closed()
    end()
  }

  function useEngine(connection: DevtoolsConnection): void {
    connection.engine.closed.then(engineEnded).catch(complain)
    targets.useEngine(connection)
  }

  function inOrder(): Window[] {
    return [...windows.values()].sort((one, other) => Number(other.isFocused()) - Number(one.isFocused()))
  }

  return {
    host: {
      create,
      pageById: (id) => windows.get(id)?.page ?? null,
      windowOf: (page) => windows.get(page.id) ?? null,
    },
    newPageId: () => ++lastId,
    useEngine,
    inFront: () => inOrder()[0] ?? null,
    byPage: (id) => windows.get(id) ?? null,
  }
}
