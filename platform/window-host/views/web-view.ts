import type { HostPage, Rect, WebView, WebViewEvents } from '../../../shell/host/desktop-host.ts'
import surfaceScript from '../in-page/views/view-surface.ts?script'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { Page } from '../pages/page.ts'
import { WITHOUT_PEERS } from '../pages/without-peers.ts'
import type { BodyServer } from '../schemes/body-server.ts'
import { createNotices, raiseCancelable } from '../services/notices.ts'
import type { ViewTarget } from './view-engine.ts'
import { guardLocalNetwork } from './local-network.ts'
import { readPageFaults } from './page-faults.ts'
import { TELL_COPIES, watchSiteCopies } from './site-copies.ts'
import { createViewDialogs } from './view-dialogs.ts'
import { devtoolsOf, followFrames } from './view-frames.ts'
import { createViewInput } from './view-input.ts'
import { createViewPictures, type Viewer } from './view-pictures.ts'
import { watchViewState } from './view-state.ts'

export interface WebViewDependencies {
  bodyServer: BodyServer
  /** What tabs have found out about where sites lie. */
  insideHosts: Map<string, boolean>
  pageOf(page: HostPage): Page
  /** The user in a file dialog of this page. */
  chooseFiles(page: HostPage, many: boolean): Promise<string[]>
  writeClipboardText(text: string): Promise<void>
  /** Sites of the agent have addresses of the shell's own. */
  toEngineUrl(url: string): string
  complain(error: unknown): void
}

/** One tab, and the places where pages show it. The engine has been told all about it when `ready` settles. */
export function createWebView(
  target: ViewTarget,
  dependencies: WebViewDependencies,
  opened?: { url: string; by: string },
): { view: WebView; ready: Promise<unknown> } {
  const { session, targetId } = target
  const { complain } = dependencies
  const notices = createNotices<WebViewEvents>()
  const shown = new Map<HostPage, Promise<Surface>>()
  const viewers = new Set<Viewer>()
  const pictures = createViewPictures(session, complain)
  const watch = watchViewState({
    session,
    mainFrameId: targetId,
    changed,
    complain,
  })
  const input = createViewInput({
    session,
    cursorChanged: (cursor) => tellViewers({ cursor }),
    writeClipboardText: dependencies.writeClipboardText,
    complain,
  })
  const copies = watchSiteCopies(dependencies.writeClipboardText, complain)
  const dialogs = createViewDialogs({
    session,
    mainFrameId: targetId,
    watch,
    show(dialog) {
      tellViewers({ dialog })
      return viewers.size > 0
    },
    complain,
  })
  /** The address of the latest window that a site here has opened. */
  let wantedWindow = 'about:blank'
  let lastPage: HostPage | null = null
  let size = ''
  let title = ''
  /** Called when a step through the history has ended. */
  let stepped = () => {}

  function changed(): void {
    const state = watch.state()
    if (state.title !== title) tellViewers({ title: state.title })
    title = state.title
    notices.raise('changed')
  }

  function tellViewers(change: Parameters<Viewer['tell']>[0]): void {
    for (const viewer of viewers) viewer.tell(change)
  }

  async function resize({ width, height }: Rect): Promise<void> {
    if (size === `${width}×${height}`) return
    size = `${width}×${height}`
    await session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false })
  }

  /** Settles once the page reads the pictures. */
  async function openSurface(page: HostPage, place: Rect): Promise<Surface> {
    const id = ++lastSurfaceId
    const target = dependencies.pageOf(page)
    const { promise: surface, resolve } = Promise.withResolvers<Surface>()
    const url = dependencies.bodyServer.stream((response) => {
      const off = target.watchViews((surfaceId, done) => {
        if (surfaceId !== id) return
        lastPage = page
        copies.used(done)
        if (done.kind === 'dialog') dialogs.answer(done)
        else input(done)
      })
      const viewer = pictures.add(response, () => {
        off()
        viewers.delete(viewer)
        if (shown.get(page) === opening) shown.delete(page)
        // Nobody is left who could answer.
        if (viewers.size === 0) dialogs.answer({ accept: false, text: '', password: '' })
      })
      viewers.add(viewer)
      const dialog = dialogs.current()
      viewer.tell({ title, ...(dialog && { dialog }) })
      resolve({ viewer })
    })
    const opening = shown.get(page)
    const settings = [id, url, place].map((value) => JSON.stringify(value)).join(', ')
    await target.evaluateAside(`(() => { ${surfaceScript}\nexported.openViewSurface(${settings}) })()`)
    return surface
  }

  /** Each process of the tab has to be told. */
  async function prepare(part: DevtoolsSession): Promise<void> {
    part.on('Page.windowOpen', ({ url }) => void (wantedWindow = url))
    part.on('Page.downloadWillBegin', ({ guid, suggestedFilename }) => {
      notices.raise('download', { name: suggestedFilename, saved: target.download(guid) })
    })
    part.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
      if (backendNodeId === undefined) return
      const many = mode === 'selectMultiple'
      const choose = async (files: string[]) => {
        if (files.length > 0) await part.send('DOM.setFileInputFiles', { files, backendNodeId })
      }
      const isTaken = raiseCancelable((wish) => notices.raise('files-wanted', { ...wish, many, choose }))
      if (!isTaken && lastPage) dependencies.chooseFiles(lastPage, many).then(choose).catch(complain)
    })
    await Promise.all([
      part.send('Page.enable'),
      part.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      part.send('Page.addScriptToEvaluateOnNewDocument', { source: WITHOUT_PEERS, runImmediately: true }),
      copies.watch(part),
      part.send('Page.addScriptToEvaluateOnNewDocument', { source: TELL_COPIES, runImmediately: true }),
      part.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `${SELECTION_LISTS}; ${LINKS_IN_TABS}`,
        worldName: 'view',
        runImmediately: true,
      }),
    ])
  }

  const frames = followFrames(target, prepare, complain)
  target.onOpened((window) => {
    const { view, ready } = createWebView(window, dependencies, { url: wantedWindow, by: watch.state().url })
    ready.catch(complain)
    notices.raise('new-window', view)
  })

  session.on('Inspector.targetCrashed', () => {
    watch.failed(watch.state().url, 'ERR_PAGE_CRASHED')
    notices.raise('crashed')
  })
  void target.closed.then(({ isAlone }) => {
    for (const viewer of viewers) viewer.end()
    notices.raise('closed', isAlone)
  })

  const localNetwork = guardLocalNetwork({
    session,
    mainFrameId: targetId,
    openedBy: opened?.by,
    insideHosts: dependencies.insideHosts,
    askToSignIn: dialogs.askToSignIn,
    refused: (url) => watch.failed(url, REFUSED),
    isHeldBack: (url) => raiseCancelable((step) => notices.raise('leads-on', { ...step, url })),
    complain,
  })

  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === targetId) stepped()
  })

  // The tab's process keeps these, and hands them on to that of its first page only once it has answered.
  const ready = Promise.all([
    frames.started,
    localNetwork.started,
    session.send('Inspector.enable'),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    resize({ x: 0, y: 0, width: 1280, height: 800 }),
  ])

  if (opened) watch.expectFirst(opened.url, ready).catch(complain)

  const view: WebView = {
    state: watch.state,
    async navigate(address) {
      const url = dependencies.toEngineUrl(address)
      watch.expect(url)
      if (!isWebAddress(url)) {
        await session.send('Page.stopLoading')
        return watch.failed(url, 'net::ERR_UNKNOWN_URL_SCHEME')
      }
      const arrived = localNetwork.expect(url)
      const { errorText, isDownload } = await session.send('Page.navigate', { url }).finally(arrived)
      // Another navigation has taken its place, or a file has come instead of a page.
      if (errorText === 'net::ERR_ABORTED' || isDownload) watch.gaveWay()
      else if (errorText && watch.state().error?.message !== REFUSED) watch.failed(url, errorText)
    },
    async go(step) {
      const entry = await watch.entryAt(step)
      if (!entry) return
      stepped()
      stepped = localNetwork.expectStep(entry.url)
      await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
    },
    stop: async () => void (await session.send('Page.stopLoading')),
    close: target.close,
    faults: () => readPageFaults(session).finally(() => copies.watchOn(session)),
    async show(page, place) {
      const open = shown.get(page)
      if (open) (await open).viewer.tell({ place })
      else {
        const opening = openSurface(page, place)
        shown.set(page, opening)
        await opening.catch((error: unknown) => {
          shown.delete(page)
          throw error
        })
      }
      await resize(place)
    },
    async hide(page) {
      const open = shown.get(page)
      shown.delete(page)
      const surface = await open?.catch(() => null)
      surface?.viewer.end()
    },
    devtools: devtoolsOf(session),
    frames: frames.all,
    on: notices.on,
  }
  return { view, ready }
}

interface Surface {
  viewer: Viewer
}

const REFUSED = 'net::ERR_BLOCKED_BY_CLIENT'

/** Counts for all tabs, since several may lie over one page. */
let lastSurfaceId = 0

/** Whatever else the engine opens would be this machine's own: its files, and the engine's own pages. */
function isWebAddress(url: string): boolean {
  return url === 'about:blank' || /^https?:\/\//i.test(url)
}

/**
 * The engine's own lists would open in a window that no picture shows. Drawn by the site's document, mouse and pictures
 * reach them.
 */
const SELECTION_LISTS = `(() => {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(
    'select:is(:active,:focus,:open):not([multiple]):not([size]){appearance:base-select}' +
    'select::picker(select){appearance:base-select}'
  )
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet]
})()`

/**
 * A link that the user wants in another tab, by a key or the middle button, opens as the site's own windows do. The
 * engine would make a tab of it that belongs to nobody.
 */
const LINKS_IN_TABS = `(() => {
  const isLink = (part) => part instanceof HTMLAnchorElement || part instanceof HTMLAreaElement
  const follow = (event) => {
    const isForTab = event.button === 1 || (event.button === 0 && (event.ctrlKey || event.metaKey || event.shiftKey))
    const link = event.composedPath().find(isLink)
    if (!isForTab || event.defaultPrevented || !event.isTrusted || !link?.href || link.hasAttribute('download')) return
    event.preventDefault()
    open(link.href, '_blank', 'noopener')
  }
  for (const type of ['click', 'auxclick']) addEventListener(type, follow)
})()`
