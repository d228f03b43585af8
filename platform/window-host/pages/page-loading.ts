import { setTimeout as delay } from 'node:timers/promises'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { PageTarget } from './page-commands.ts'

/** Follows the documents of a page's main frame. */
export interface PageLoading {
  isLoading(): boolean
  /**
   * Settles when the document at this address has loaded with all that belongs to it, or when another has taken its
   * place. `begins` is called before each attempt.
   */
  load(engineUrl: string, begins: () => void): Promise<void>
  /** Before the engine does anything in the frame. */
  follow(session: DevtoolsSession, mainFrameId: string): void
}

export interface PageLoadingDependencies {
  target: Promise<PageTarget>
  /** By then the page is loading no more. */
  finished(): void
  isApplication(engineUrl: string): boolean
  complain(error: unknown): void
}

export function createPageLoading(dependencies: PageLoadingDependencies): PageLoading {
  const { target, finished, isApplication, complain } = dependencies
  /** The engine will begin a load that it hasn't told of yet. */
  let isExpected = false
  /** Documents that have loaded or been replaced, as far as somebody may still ask for them. */
  let settled = new Set<string>()
  const awaited = new Map<string, () => void>()
  let isLoading = false
  let current = { loaderId: '', url: '' }
  let latestLoaderId = ''
  let hasPage = false
  /** Since a document has loaded. */
  let stops = 0

  function settle(loaderId: string): void {
    settled.add(loaderId)
    awaited.get(loaderId)?.()
  }

  async function untilSettled(session: DevtoolsSession, loaderId: string): Promise<void> {
    if (settled.has(loaderId)) return
    await Promise.race([
      new Promise<void>((resolve) => awaited.set(loaderId, resolve)),
      session.closed.then(() => {
        throw new Error('the window was closed')
      }),
    ]).finally(() => awaited.delete(loaderId))
  }

  /**
   * In a browser Escape means "stop loading", which here would leave an empty window. Answers whether the load is to be
   * repeated, after a pause in which the key may be let go: not when another has begun.
   */
  async function isToRepeat(loaderId: string): Promise<boolean> {
    isExpected ||= loaderId === latestLoaderId
    if (isExpected) await delay(PAUSE_MS)
    return loaderId === latestLoaderId
  }

  async function navigate(engineUrl: string, begins: () => void): Promise<void> {
    const { session } = await target
    for (let attempt = 1; ; attempt += 1) {
      begins()
      const { loaderId = '', errorText, isDownload } = await session.send('Page.navigate', { url: engineUrl })
      // A step within the same document has no loader.
      if (!errorText) return loaderId ? untilSettled(session, loaderId) : undefined
      if (errorText !== 'net::ERR_ABORTED' || isDownload || attempt === MAX_ATTEMPTS) throw new Error(errorText)
      if (!(await isToRepeat(loaderId))) return
    }
  }

  /** A page that has been drawn keeps Escape to itself, so this one shows nothing yet. */
  async function reloadStopped(session: DevtoolsSession): Promise<void> {
    stops += 1
    if (stops < MAX_ATTEMPTS && (await isToRepeat(current.loaderId))) await session.send('Page.reload')
  }

  return {
    isLoading: () => isLoading || isExpected,
    async load(engineUrl, begins) {
      isExpected = true
      await navigate(engineUrl, begins).finally(() => (isExpected = false))
    },
    follow(session, mainFrameId) {
      session.on('Page.frameStartedNavigating', ({ frameId, loaderId }) => {
        if (frameId === mainFrameId) latestLoaderId = loaderId
      })
      session.on('Page.frameStartedLoading', ({ frameId }) => {
        if (frameId !== mainFrameId) return
        isLoading = true
        isExpected = false
      })
      session.on('Page.frameStoppedLoading', ({ frameId }) => {
        if (frameId !== mainFrameId) return
        isLoading = false
        if (!settled.has(current.loaderId) && isApplication(current.url)) reloadStopped(session).catch(complain)
      })
      session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.id !== mainFrameId) return
        settled = new Set()
        settle(current.loaderId)
        current = frame
        if (hasPage || isBlank(frame.url)) return
        hasPage = true
        // What the window has shown before is no place to go back to.
        session.send('Page.resetNavigationHistory').catch(complain)
      })
      session.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
        if (name !== 'load' || frameId !== mainFrameId || loaderId !== current.loaderId) return
        isLoading = false
        stops = 0
        if (!isBlank(current.url)) finished()
        settle(loaderId)
      })
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }).catch(complain)
    },
  }
}

/** Held down, the key stops every attempt; but an answer without content ends each in the same way. */
const MAX_ATTEMPTS = 200
const PAUSE_MS = 50

/** What a new window shows, and the engine's own error page. */
function isBlank(url: string): boolean {
  return /^(data|about|chrome-error):/.test(url)
}
