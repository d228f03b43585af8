import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { WebViewState } from '../../../shell/host/desktop-host.ts'
import { DevtoolsError, type DevtoolsSession } from '../devtools/session.ts'
import { readIcon } from './view-icon.ts'

/** What a tab shows, followed from the engine's own words. */
export interface ViewStateWatch {
  state(): WebViewState
  /** Until the engine tells of it: this address was asked for. */
  expect(url: string): void
  /** It has given way to something else: the tab keeps its page. */
  gaveWay(): void
  failed(url: string, error: string): void
  /** The same in a tab that a site has opened with it. The engine tells of all that happens there once it is `ready`. */
  expectFirst(url: string, ready: Promise<unknown>): Promise<void>
  change(changes: Partial<WebViewState>): void
  /** Steps from here; null where there is nothing. */
  entryAt(step: -1 | 1): Promise<{ id: number; url: string } | null>
}

export interface ViewStateOptions {
  session: DevtoolsSession
  mainFrameId: string
  changed(): void
  complain(error: unknown): void
}

export function watchViewState({ session, mainFrameId, changed, complain }: ViewStateOptions): ViewStateWatch {
  let state: WebViewState = {
    url: 'about:blank',
    title: '',
    icon: '',
    loading: false,
    canGoBack: false,
    canGoForward: false,
    error: null,
    dialog: null,
  }
  /** Raised with each document: what belongs to an earlier one comes too late. */
  let generation = 0
  /** The address that is shown isn't the engine's yet. */
  let isExpected = false
  /** An answer has come of which neither a page nor a file has been made yet. */
  let isAnswered = false
  let reading: Promise<void> | null = null
  let readAgain = false
  let loads = 0
  let soon: NodeJS.Timeout | null = null

  function change(changes: Partial<WebViewState>): void {
    const next = { ...state, ...changes }
    if (JSON.stringify(next) === JSON.stringify(state)) return
    state = next
    changed()
  }

  async function readHistory() {
    const { currentIndex, entries } = await askForHistory()
    // What the tab has shown before its first page is no place to go back to.
    const first = entries[0]?.url === 'about:blank' ? 1 : 0
    return { currentIndex, entries, first }
  }

  /** While one page takes the place of another, the engine has none for a moment. */
  async function askForHistory(patience = 20): Promise<Protocol.Page.GetNavigationHistoryResponse> {
    try {
      return await session.send('Page.getNavigationHistory')
    } catch (error) {
      if (patience === 0 || !isBetweenPages(error)) throw error
      await delay(50)
      return askForHistory(patience - 1)
    }
  }

  /** Settles when all is known that could be known at this moment. */
  function read(): Promise<void> {
    readAgain = true
    reading ??= readAll().finally(() => void (reading = null))
    return reading
  }

  async function readAll(): Promise<void> {
    while (readAgain) {
      readAgain = false
      const { currentIndex, entries, first } = await readHistory()
      const { url = 'about:blank', title = '' } = entries[currentIndex] ?? {}
      const canGoBack = currentIndex > first
      const canGoForward = currentIndex < entries.length - 1
      // The engine takes the address for a title as long as there is none.
      const ownTitle = title === url || url.endsWith(`//${title}`) ? '' : title
      change({ ...(!isExpected && { url, title: ownTitle }), canGoBack, canGoForward })
    }
  }
  const readSoon = () => void read().catch(complain)

  /** The engine tells of a file a moment after it has stopped loading. */
  async function fileHasBegun(): Promise<void> {
    for (let attempt = 0; attempt < 100 && isAnswered; attempt += 1) await delay(20)
    isAnswered = false
  }

  /** A page counts as loaded only when its title is known, too, and a file only when it has been announced. */
  async function finishLoading(): Promise<void> {
    const mine = ++loads
    try {
      if (isAnswered) await fileHasBegun()
      await read()
    } finally {
      if (mine === loads) change({ loading: false })
    }
    if (mine === loads && !state.error) await findIcon()
  }

  async function readError(url: string): Promise<void> {
    const mine = generation
    // The engine's own page tells the reason, a moment after it has begun.
    for (let attempt = 0; attempt < 20 && mine === generation; attempt += 1) {
      const { result } = await session.send('Runtime.evaluate', { expression: ERROR_CODE, returnByValue: true })
      if (result.value) return failed(url, result.value as string)
      await delay(50)
    }
    if (mine === generation && !state.error) failed(url, 'ERR_FAILED')
  }

  async function findIcon(): Promise<void> {
    const mine = generation
    const icon = await readIcon(session, mainFrameId)
    if (mine === generation) change({ icon })
  }

  function expect(url: string): void {
    isExpected = true
    change({ url, title: '', icon: '', loading: true, error: null })
  }

  function gaveWay(): void {
    isExpected = false
    finishLoading().catch(complain)
  }

  function failed(url: string, error: string): void {
    isExpected = false
    const code = error.replace(/^net::/, '')
    change({ url, loading: false, error: { code, message: error } })
  }

  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== mainFrameId) return
    generation += 1
    isExpected = false
    isAnswered = false
    if (frame.unreachableUrl) {
      if (state.error === null) readError(frame.unreachableUrl).catch(complain)
    } else {
      change({ url: frame.url + (frame.urlFragment ?? ''), title: '', icon: '', error: null })
    }
    readSoon()
  })
  session.on('Fetch.requestPaused', ({ frameId, responseStatusCode: status = 0 }) => {
    if (frameId === mainFrameId) isAnswered = status >= 200 && status < 300 && !EMPTY_ANSWERS.has(status)
  })
  session.on('Page.downloadWillBegin', ({ frameId }) => {
    if (frameId === mainFrameId) isAnswered = false
  })
  session.on('Page.navigatedWithinDocument', ({ frameId }) => {
    if (frameId === mainFrameId) readSoon()
  })
  session.on('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId !== mainFrameId) return
    loads += 1
    change({ loading: true })
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === mainFrameId) finishLoading().catch(complain)
  })
  session.on('Page.domContentEventFired', readSoon)
  // Nothing tells that a script has changed the title, but seldom is that all that it changes.
  session.on('Page.screencastFrame', () => {
    soon ??= setTimeout(() => {
      soon = null
      readSoon()
    }, TITLE_PAUSE_MS).unref()
  })

  return {
    state: () => state,
    expect,
    gaveWay,
    failed,
    async expectFirst(url, ready) {
      expect(url)
      await ready
      const { result } = await session.send('Runtime.evaluate', { expression: COMPLETE_PAGE })
      const isThere = result.value !== '' && (result.value !== 'about:blank' || result.value === url)
      // The document was there before anybody listened.
      if (loads === 0 && isThere) gaveWay()
    },
    change,
    async entryAt(step) {
      const { currentIndex, entries, first } = await readHistory()
      const index = currentIndex + step
      return index < first ? null : (entries[index] ?? null)
    },
  }
}

const TITLE_PAUSE_MS = 500
/** The tab keeps its page. */
const EMPTY_ANSWERS = new Set([204, 205])
const COMPLETE_PAGE = `document.readyState === 'complete' ? location.href : ''`
/** In the engine's own page. Its scripts name other codes, too. */
const ERROR_CODE = String.raw`
  /\bERR_[A-Z_\d]+/.exec((document.querySelector('.error-code') ?? document.body)?.innerText ?? '')?.[0] ?? ''`

function isBetweenPages(error: unknown): boolean {
  return error instanceof DevtoolsError && error.message.endsWith('Not attached to an active page')
}
