/*
 * Starts a browser engine when a tab is first wanted, shares it among the tabs and closes it when
 * none has been open for a minute. `open` builds a web view on a tab from `openTab`, which first
 * waits for a running deletion of the profile. `engine` holds a promise, so callers who come
 * during the start share it, and `openTabs` decides when the idle timer is set.
 */
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { HostViews, WebView } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import { startViewEngine, type ViewEngine, type ViewEngineOptions, type ViewTarget } from './view-engine.ts'
import { createWebView, type WebViewDependencies } from './web-view.ts'

export interface ViewsDependencies extends Omit<WebViewDependencies, 'bodyServer' | 'insideHosts'> {
  /** Has this engine show sites of the agent. */
  attachSites(engine: DevtoolsSession): void
  /** Null: pictures have no way into the pages. */
  bodyServer(): Promise<WebViewDependencies['bodyServer'] | null>
  engineOptions(): Promise<Omit<ViewEngineOptions, 'complain' | 'tabAdded'>>
  profilePath(): string
  downloadsFolder: string
}

export interface Views extends Pick<HostViews, 'open' | 'clear'> {
  /** A tab that somebody else makes something of. */
  openTab(privateProfile: string | null): Promise<ViewTarget>
  close(): Promise<void>
}

/** The engine runs from the first tab on until a while after the last. */
export function createViews(dependencies: ViewsDependencies): Views {
  const { complain } = dependencies
  let engine: Promise<ViewEngine> | null = null
  let openTabs = 0
  let rest: NodeJS.Timeout | undefined
  /** Nothing starts while the profile is being deleted. */
  let clearing: Promise<unknown> = Promise.resolve()

  function running(): Promise<ViewEngine> {
    if (engine) return engine
    // Keeps the count raised until the tab closes, as `openTab` does for its own.
    const tabAdded = ({ closed }: ViewTarget) => {
      openTabs += 1
      void closed.then(tabClosed)
    }
    const starting = dependencies.engineOptions().then(async (options) => {
      const started = await startViewEngine({ ...options, tabAdded, complain })
      dependencies.attachSites(started.session)
      return started
    })
    // By the time an old engine has closed, a newer one may have taken its place, and that one
    // must be kept.
    const forget = () => {
      if (engine === starting) engine = null
    }
    // A failed start is forgotten too, so the next call tries again.
    starting.then(({ closed }) => closed.then(forget), forget)
    engine = starting
    return starting
  }

  async function end(): Promise<void> {
    clearTimeout(rest)
    const ending = engine
    // Emptied before anything is awaited, so that nobody is handed an engine that is closing.
    engine = null
    await (await ending?.catch(() => null))?.close()
  }

  function tabClosed(): void {
    openTabs -= 1
    if (openTabs > 0) return
    clearTimeout(rest)
    rest = setTimeout(() => void end().catch(complain), IDLE_MS).unref()
  }

  async function openTab(privateProfile: string | null): Promise<ViewTarget> {
    await clearing.catch(() => {})
    clearTimeout(rest)
    // Counted before the engine is awaited: if the only other tab closes meanwhile, the count goes
    // from 2 to 1 and no idle timer is set.
    openTabs += 1
    try {
      const target = await (await running()).openTab(privateProfile)
      void target.closed.then(tabClosed)
      return target
    } catch (error) {
      tabClosed()
      throw error
    }
  }

  const insideHosts = new Map<string, boolean>()

  return {
    openTab,
    async open({ privateProfile, downloads }): Promise<WebView> {
      const bodyServer = await dependencies.bodyServer()
      if (!bodyServer) throw new Error('The pictures of websites have no way into the pages')
      const target = await openTab(privateProfile)
      try {
        ;(await running()).saveDownloadsTo(downloads || dependencies.downloadsFolder)
        const { view, ready } = createWebView(target, { ...dependencies, bodyServer, insideHosts })
        await ready
        return view
      } catch (error) {
        // Closing the tab also lowers the count. If that fails it is only reported, and the caller
        // gets the first error.
        await target.close().catch(complain)
        throw error
      }
    },
    clear() {
      // Follows the previous deletion, even a failed one, so two never run at once.
      const done = clearing
        .catch(() => {})
        .then(async () => {
          await end()
          // Has to be measured before the deletion, as it is the result of `clear`.
          const bytes = await sizeOf(dependencies.profilePath())
          await rm(dependencies.profilePath(), { recursive: true, force: true, maxRetries: 5 })
          return bytes
        })
      clearing = done
      return done
    },
    close: end,
  }
}

const IDLE_MS = 60_000

/**
 * A folder that can't be read counts as empty and a file that can't as 0: 100, 50 and an
 * unreadable one make 150.
 */
async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  const sizes = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) =>
      stat(join(parentPath, name)).then(
        ({ size }) => size,
        () => 0,
      ),
    )
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
}
