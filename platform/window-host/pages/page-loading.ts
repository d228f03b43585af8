import { setTimeout as delay } from 'node:timers/promises'
import { DevtoolsError, type DevtoolsSession } from '../devtools/session.ts'
import type { PageTarget } from './page-commands.ts'

/** Follows the documents of a page's main frame. */
export interface PageLoading {
  isLoading(): boolean
  /**
   * Settles when the document at this address has loaded with all that belongs to it, or when another has taken its
   * place. `begins` is called before each attempt.
   */
  load(engineUrl: string, begins: () => void): Promise<void>
  /** Where the page is or was sent to, in the engine's words. Empty before its first load. */
  address(): string
  /** Before the engine does anything in the frame; again when another engine draws the page. */
  follow(session: DevtoolsSession, mainFrameId: string): void
}

export interface PageLoadingDependencies {
  target(): Promise<PageTarget>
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
  let address = ''
  let hasPage = false
  /** Those that the engine has not taken up yet, or has been stopped at. */
  let orders = 0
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
   * In a browser Escape means "stop loading", which here would leave an empty window. Before a load is repeated the key
   * may be let go. Answers whether no other has begun meanwhile.
   */
  async function pause(): Promise<boolean> {
    const latest = latestLoaderId
    isExpected = true
    await delay(PAUSE_MS)
    return latest === latestLoaderId
  }

  /** Answers the new document's loader, if there is one to wait for. */
  async function navigate(session: DevtoolsSession, engineUrl: string, begins: () => void): Promise<string> {
    for (let attempt = 1; ; attempt += 1) {
      begins()
      // A step within the same document has no loader.
      const { loaderId = '', errorText, isDownload } = await session.send('Page.navigate', { url: engineUrl })
      if (!errorText) return loaderId
      if (errorText !== 'net::ERR_ABORTED' || isDownload || attempt === MAX_ATTEMPTS) throw new Error(errorText)
      if (loaderId !== latestLoaderId || !(await pause())) return ''
    }
  }

  /** A page that has been drawn keeps Escape to itself, so this one shows nothing yet. */
  async function reloadStopped(session: DevtoolsSession): Promise<void> {
    stops += 1
    if (stops === MAX_ATTEMPTS) return
    const isLatest = await pause()
    // An order that was stopped with it is being repeated.
    if (isLatest && orders === 0) await session.send('Page.reload')
  }

  return {
    isLoading: () => isLoading || isExpected,
    async load(engineUrl, begins) {
      isExpected = true
      address = engineUrl
      orders += 1
      let loaderId = ''
      try {
        loaderId = await navigate((await target()).session, engineUrl, begins)
      } finally {
        isExpected = false
        orders -= 1
      }
      if (loaderId) await untilSettled((await target()).session, loaderId)
    },
    address: () => address,
    follow(session, mainFrameId) {
      isLoading = false
      hasPage = false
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
        if (!isBlank(frame.url)) address = frame.url + (frame.urlFragment ?? '')
        if (hasPage || isBlank(frame.url)) return
        hasPage = true
        forgetBlankPage(session).catch(complain)
      })
      session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
        if (frameId === mainFrameId) address = url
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

/**
 * What the window has shown before its first page is no place to go back to. The engine tells of that page a moment
 * before it lets anybody change its history.
 */
async function forgetBlankPage(session: DevtoolsSession): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await session.send('Page.resetNavigationHistory')
      return
    } catch (error) {
      const isGone = error instanceof DevtoolsError && error.code === 'CLOSED'
      if (isGone || attempt === MAX_ATTEMPTS) throw error
    }
    await delay(PAUSE_MS)
  }
}

/** What a new window shows, and the engine's own error page. */
function isBlank(url: string): boolean {
  return /^(data|about|chrome-error):/.test(url)
}
