import { setTimeout as delay } from 'node:timers/promises'
import type { BrowserActionRequest, BrowserActionResult, BrowserUseDownload } from '@quillstead/types/device-surfaces'
import type { Protocol } from 'devtools-protocol'
import type { WebView, WebViewState } from '../../../shell/host/desktop-host.ts'
import { DeviceHostError } from '../errors.ts'
import { normalizeComputerUseUrl } from './geometry.ts'
import { prepareField, readField, select } from './page-fields.ts'
import { focusOf, framesOf, type PageNode, placeOf } from './page-frames.ts'
import type { PageObservations, SeenElement } from './page-observation.ts'
import { nodeAt, type TypedAddresses } from './typed-addresses.ts'

/** The tabs of which the agent uses the one in front. */
export interface BrowserTabs {
  /** Sites open tabs by themselves, and close them again. */
  front(): WebView | null
  /** Settles when those have ended of which the agent has heard nothing at all. */
  newDownloadsEnd(): Promise<unknown>
  /** Downloads of which there is something to tell the agent. */
  untoldDownloads(): readonly BrowserUseDownload[]
}

/** Does one thing on a page as a user would, and waits until the page has taken it in. */
export async function actOnPage(
  view: WebView,
  request: BrowserActionRequest,
  observations: PageObservations,
  tabs: BrowserTabs,
  typed: TypedAddresses,
): Promise<BrowserActionResult> {
  const { action, ref, generation, files = [] } = request
  const point = request.point && observations.onPage(view, request.point)
  const notes: string[] = []
  // The page stands still while it asks, and the agent has no answer to give.
  const dismiss = () => {
    const { dialog } = view.state()
    if (!dialog) return
    // Only the user can sign in, so the question stays.
    if (dialog.kind === 'sign-in') return void notes.push(`${dialog.message} wants the user to sign in.`)
    notes.push(`The page asked "${dialog.message}" (${dialog.kind}); this was dismissed.`)
    view.devtools('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
  }
  let isClosed = false
  let ledTo = ''
  const chosen = Promise.withResolvers<'chosen'>()
  chosen.promise.catch(() => {})
  const offs = [
    view.on('changed', dismiss),
    view.on('closed', () => void (isClosed = true)),
    view.on('leads-on', (step) => {
      if (!request.staysOnSite) return
      step.preventDefault()
      ledTo = step.url
    }),
    view.on('files-wanted', (wish) => {
      // The dialog would be the user's.
      wish.preventDefault()
      if (action === 'upload') wish.choose(files).then(() => chosen.resolve('chosen'), chosen.reject)
      else notes.push('The page asks for files: upload them with this ref.')
    }),
  ]
  try {
    const element = ref ? await observations.resolve(view, ref, generation) : null
    const refuseOwnLink: RefuseOwnLink = (findNodes) => typed.refuseOwnLink(tabs, findNodes)
    // Many a page repeats what its own address asks for.
    if (action === 'navigate') typed.note(tabs, request.url?.replace(/^https?:[\\/]+[^\\/?#]*/i, '') ?? '')
    if (action === 'type') typed.note(tabs, request.text ?? '')
    await perform(view, { ...request, point }, element, notes, refuseOwnLink).catch(async (error: unknown) => {
      // A click may have its tab closed, which then answers no more, and tells of its end a moment later.
      await delay(0)
      if (!isClosed) throw error
    })
    if (action === 'upload' && !(await orLater(chosen.promise))) {
      throw new DeviceHostError('INVALID_BROWSER_ACTION', `${element?.label ?? 'This place'} asks for no files`)
    }
    await settle(view, tabs)
    notes.push(...(await newDownloads(tabs)))
    const front = tabs.front() ?? view
    const { url, title, error } = front.state()
    if (front !== view) notes.push('Another tab is in front now.')
    if (error) notes.push(`The page could not be loaded: ${error.code}`)
    const target = element?.label ?? (request.point ? `${request.point.x}, ${request.point.y}` : '')
    const output = [...new Set(notes)].join('\n')
    return { status: 'ok', action, target, url, title, output, ...(ledTo && { ledTo }) }
  } finally {
    for (const off of offs) off()
  }
}

type RefuseOwnLink = (findNodes: () => Promise<(PageNode | null)[]>) => Promise<void>

async function perform(
  view: WebView,
  request: BrowserActionRequest,
  element: SeenElement | null,
  notes: string[],
  refuseOwnLink: RefuseOwnLink,
): Promise<void> {
  const { action, site, text = '' } = request
  const clickThere = async () => {
    if (!element && site !== undefined) await requireSite(view, request.point, site)
    const place = await pointOf(view, request, element)
    await refuseOwnLink(async () => [element, await nodeAt(view, place)])
    return click(view, place)
  }
  switch (action) {
    case 'navigate':
      return void (await orLater(view.navigate(normalizeComputerUseUrl(request.url))))
    case 'back':
    case 'forward':
      return view.go(action === 'back' ? -1 : 1)
    case 'click':
    case 'upload':
      return clickThere()
    case 'type': {
      const isAimed = element !== null || request.point !== undefined
      if (isAimed) await clickThere()
      const focused = await admit(view, site)
      const field = element ?? focused
      if (isAimed && field) return type(view, field, element?.label ?? 'This place', text, notes)
      return void (await view.devtools('Input.insertText', { text }))
    }
    case 'press': {
      if (element) await element.documents.devtools('DOM.focus', { backendNodeId: element.backendNodeId })
      const focused = await admit(view, site)
      await refuseOwnLink(async () => [focused])
      return press(view, request.keys ?? '')
    }
    case 'select':
      if (!element) throw invalid('an element')
      return select(element, text)
    case 'scroll': {
      if (!element && site !== undefined) await requireSite(view, request.point, site)
      const { x, y, height } = await middleOfView(view)
      const point = element || request.point ? await pointOf(view, request, element) : { x, y }
      // The page sees how far, and any other number could tell it something.
      const deltaY = Math.round(height * PART_OF_SCREEN) * ((request.deltaY ?? 1) < 0 ? -1 : 1)
      const turn = { type: 'mouseWheel', ...point, deltaX: 0, deltaY }
      return void (await orLater(view.devtools('Input.dispatchMouseEvent', turn)))
    }
  }
}

/**
 * Answers what has the keyboard. The page may have led elsewhere since leave was given, and each of its frames may belong
 * to another site.
 */
async function admit(view: WebView, site: string | undefined): Promise<PageNode | null> {
  const { frame, node } = await focusOf(view)
  if (site === undefined || (URL.parse(frame.url)?.host ?? '') === site) return node
  const message = `The keyboard is at ${frame.url} by now: observe the page again, and name a ref`
  throw new DeviceHostError('ELEMENT_GONE', message)
}

/** Whoever is clicked at a point learns which one it is. */
async function requireSite(view: WebView, point: { x: number; y: number } | undefined, site: string): Promise<void> {
  const node = point && (await nodeAt(view, point))
  const frames = await framesOf(view)
  const inner = frames.find(({ owner }) => owner && owner.backendNodeId === node?.backendNodeId)
  const { url } = inner ?? frames.find(({ id }) => id === node?.frameId) ?? frames[0]!
  if ((URL.parse(url)?.host ?? '') === site) return
  throw new DeviceHostError('ELEMENT_GONE', `This place belongs to ${url}: observe the page again, and name a ref`)
}

async function type(view: WebView, field: PageNode, label: string, text: string, notes: string[]): Promise<void> {
  const { way, format } = await prepareField(field, text)
  if (way === 'none') {
    const hint = format ? `takes only what looks like ${format}` : 'takes no text'
    throw new DeviceHostError('INVALID_BROWSER_ACTION', `${label} ${hint}`)
  }
  if (way === 'set') return
  await view.devtools('Input.insertText', { text })
  const held = await readField(field)
  const [wanted, found] = [text, held ?? text].map((value) => value.replace(/\s+/g, ' ').trim())
  if (wanted !== found) notes.push(`The field now holds ${JSON.stringify(held)}.`)
}

async function pointOf(
  view: WebView,
  { point }: BrowserActionRequest,
  element: SeenElement | null,
): Promise<{ x: number; y: number }> {
  if (!element) {
    if (!point) throw invalid('an element or a point')
    return point
  }
  // The engine may know it no more, or draw it nowhere.
  const place = await placeOf(element, element.around).catch(() => null)
  if (place) return place
  throw new DeviceHostError('ELEMENT_GONE', `${element.label} is no longer on the page: observe it again`)
}

async function click(view: WebView, point: { x: number; y: number }): Promise<void> {
  const at = { ...point, button: 'left', clickCount: 1 }
  // Unanswered as long as the page asks something, and for ever in a frame whose new document has yet to be drawn.
  await orLater(view.devtools('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point }))
  await orLater(view.devtools('Input.dispatchMouseEvent', { type: 'mousePressed', buttons: 1, ...at }))
  await orLater(view.devtools('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at }))
}

const MODIFIERS: Record<string, number> = { alt: 1, control: 2, ctrl: 2, meta: 4, command: 4, shift: 8 }
const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  Space: 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
}

async function press(view: WebView, keys: string): Promise<void> {
  const names = keys.split('+').map((name) => name.trim())
  const name = names.pop() || '+'
  const modifiers = names.reduce((sum, modifier) => sum | (MODIFIERS[modifier.toLowerCase()] ?? 0), 0)
  const known = Object.keys(KEY_CODES).find((key) => key.toLowerCase() === name.toLowerCase())
  const isLetter = /^.$/su.test(name)
  if (!known && !isLetter) throw invalid('a key')
  const key = known === 'Space' ? ' ' : (known ?? name)
  const code = known ? KEY_CODES[known] : name.toUpperCase().charCodeAt(0)
  const text = modifiers & ~MODIFIERS.shift! ? undefined : key === 'Enter' ? '\r' : key.length === 1 ? key : undefined
  const event = { key, modifiers, windowsVirtualKeyCode: code, nativeVirtualKeyCode: code }
  await orLater(view.devtools('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', text, ...event }))
  await orLater(view.devtools('Input.dispatchKeyEvent', { type: 'keyUp', ...event }))
}

/** What was last to be read stays in view. */
const PART_OF_SCREEN = 0.85

async function middleOfView(view: WebView): Promise<{ x: number; y: number; height: number }> {
  const { cssVisualViewport } = await view.devtools<Protocol.Page.GetLayoutMetricsResponse>('Page.getLayoutMetrics')
  const { clientWidth: width, clientHeight: height } = cssVisualViewport
  return { x: width / 2, y: height / 2, height }
}

const PATIENCE_MS = 5000
const MAX_LOADING_MS = 15_000
/** Within it a page begins to load what a click has asked for. */
const REACTION_MS = 150

/** Waits, but not for ever: the page may be asking something, or its server be slow. Then there is no answer. */
async function orLater<Answer>(work: Promise<Answer>): Promise<Answer | undefined> {
  const stop = new AbortController()
  const late = delay(PATIENCE_MS, undefined, { signal: stop.signal }).catch(() => undefined)
  return Promise.race([work, late]).finally(() => stop.abort())
}

async function settle(view: WebView, tabs: BrowserTabs): Promise<void> {
  // A busy page answers in its turn: after what was done, and after what that has set off.
  for (let turn = 0; turn < 2; turn++) {
    await orLater(view.devtools('Runtime.evaluate', { expression: '0' }).catch(() => {}))
  }
  await delay(REACTION_MS)
  const deadline = Date.now() + MAX_LOADING_MS
  const isBusy = ({ loading, dialog }: WebViewState) => loading && dialog?.kind !== 'sign-in'
  while (isBusy((tabs.front() ?? view).state()) && Date.now() < deadline) await delay(50)
}

/** Says of downloads what the agent doesn't know yet, and waits a while for those that have just begun. */
export async function newDownloads(tabs: BrowserTabs): Promise<string[]> {
  await orLater(tabs.newDownloadsEnd())
  return tabs.untoldDownloads().map(({ name, state, path }) => {
    if (state === 'saved') return `Downloaded ${JSON.stringify(name)} to ${path}`
    return `${JSON.stringify(name)} ${state === 'running' ? 'is still being downloaded' : 'could not be downloaded'}.`
  })
}

function invalid(missing: string): DeviceHostError {
  return new DeviceHostError('INVALID_BROWSER_ACTION', `This action needs ${missing}`)
}
