import { setTimeout as delay } from 'node:timers/promises'
import type { BrowserActionRequest, BrowserActionResult } from '@quillstead/types/device-surfaces'
import type { Protocol } from 'devtools-protocol'
import type { WebView } from '../../../shell/host/desktop-host.ts'
import { DeviceHostError } from '../errors.ts'
import { middleOf, normalizeComputerUseUrl } from './geometry.ts'
import type { PageObservations, SeenElement } from './page-observation.ts'

/** Does one thing on a page as a user would, and waits until the page has taken it in. */
export async function actOnPage(
  view: WebView,
  request: BrowserActionRequest,
  observations: PageObservations,
): Promise<BrowserActionResult> {
  const { action, ref, generation, site } = request
  if (site !== undefined && URL.parse(view.state().url)?.host !== site) {
    throw new DeviceHostError('ELEMENT_GONE', 'The browser shows another site by now: observe it again')
  }
  const point = request.point && observations.onPage(view, request.point)
  const notes: string[] = []
  // The page stands still while it asks, and the agent has no answer to give.
  const dismiss = () => {
    const { dialog } = view.state()
    if (!dialog) return
    notes.push(`The page asked "${dialog.message}" (${dialog.kind}); this was dismissed.`)
    view.devtools('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
  }
  const offs = [
    view.on('changed', dismiss),
    view.on('new-window', (url) => void notes.push(`The page opened ${url} in a new tab.`)),
  ]
  try {
    const element = ref ? await observations.resolve(view, ref, generation) : null
    await perform(view, { ...request, point }, element)
    await settle(view)
    const { url, title, error } = view.state()
    if (error) notes.push(`The page could not be loaded: ${error.code}`)
    const target = element?.label ?? (request.point ? `${request.point.x}, ${request.point.y}` : '')
    return { status: 'ok', action, target, url, title, output: [...new Set(notes)].join('\n') }
  } finally {
    for (const off of offs) off()
  }
}

async function perform(view: WebView, request: BrowserActionRequest, element: SeenElement | null): Promise<void> {
  switch (request.action) {
    case 'navigate':
      return void (await orLater(view.navigate(normalizeComputerUseUrl(request.url))))
    case 'back':
    case 'forward':
      return view.go(request.action === 'back' ? -1 : 1)
    case 'click':
      return click(view, await pointOf(view, request, element))
    case 'type':
      if (element || request.point) await click(view, await pointOf(view, request, element))
      if (element) await selectAll(view, element)
      return void (await view.devtools('Input.insertText', { text: request.text ?? '' }))
    case 'press':
      return press(view, request.keys ?? '')
    case 'select':
      if (!element) throw invalid('an element')
      return select(view, element, request.text ?? '')
    case 'scroll': {
      const point = element || request.point ? await pointOf(view, request, element) : await middleOfView(view)
      const { deltaY = 600 } = request
      return void (await view.devtools('Input.dispatchMouseEvent', { type: 'mouseWheel', ...point, deltaX: 0, deltaY }))
    }
  }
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
  const { backendNodeId } = element
  try {
    await view.devtools('DOM.scrollIntoViewIfNeeded', { backendNodeId })
    const { quads } = await view.devtools<Protocol.DOM.GetContentQuadsResponse>('DOM.getContentQuads', {
      backendNodeId,
    })
    if (quads[0]) return middleOf(quads[0])
  } catch {
    // The engine knows it no more, or draws it nowhere.
  }
  throw new DeviceHostError('ELEMENT_GONE', `${element.label} is no longer on the page: observe it again`)
}

async function click(view: WebView, point: { x: number; y: number }): Promise<void> {
  const at = { ...point, button: 'left', clickCount: 1 }
  await view.devtools('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point })
  await view.devtools('Input.dispatchMouseEvent', { type: 'mousePressed', buttons: 1, ...at })
  // Unanswered as long as the page asks something.
  await orLater(view.devtools('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at }))
}

async function selectAll(view: WebView, { backendNodeId }: SeenElement): Promise<void> {
  await callOn(view, backendNodeId, 'function () { this.select?.() }')
}

async function select(view: WebView, { backendNodeId, label }: SeenElement, wanted: string): Promise<void> {
  const isDone = await callOn(view, backendNodeId, SELECT_OPTION, wanted)
  if (!isDone) throw new DeviceHostError('INVALID_BROWSER_ACTION', `${label} has no choice "${wanted}"`)
}

async function callOn(view: WebView, backendNodeId: number, functionDeclaration: string, ...values: string[]) {
  const { object } = await view.devtools<Protocol.DOM.ResolveNodeResponse>('DOM.resolveNode', { backendNodeId })
  const { objectId } = object
  const { result } = await view.devtools<Protocol.Runtime.CallFunctionOnResponse>('Runtime.callFunctionOn', {
    functionDeclaration,
    objectId,
    arguments: values.map((value) => ({ value })),
    returnByValue: true,
  })
  return result.value as unknown
}

const SELECT_OPTION = `function (wanted) {
  const option = [...(this.options ?? [])].find((one) => one.label.trim() === wanted.trim() || one.value === wanted)
  if (!option) return false
  option.selected = true
  this.dispatchEvent(new Event('input', { bubbles: true }))
  this.dispatchEvent(new Event('change', { bubbles: true }))
  return true
}`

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

async function middleOfView(view: WebView): Promise<{ x: number; y: number }> {
  const { cssVisualViewport } = await view.devtools<Protocol.Page.GetLayoutMetricsResponse>('Page.getLayoutMetrics')
  return { x: cssVisualViewport.clientWidth / 2, y: cssVisualViewport.clientHeight / 2 }
}

const PATIENCE_MS = 5000
const MAX_LOADING_MS = 15_000
/** Within it a page begins to load what a click has asked for. */
const REACTION_MS = 150

/** Waits, but not for ever: the page may be asking something, or its server be slow. */
async function orLater(work: Promise<unknown>): Promise<void> {
  const stop = new AbortController()
  const late = delay(PATIENCE_MS, undefined, { signal: stop.signal }).catch(() => {})
  await Promise.race([work, late]).finally(() => stop.abort())
}

async function settle(view: WebView): Promise<void> {
  await delay(REACTION_MS)
  const deadline = Date.now() + MAX_LOADING_MS
  while (view.state().loading && Date.now() < deadline) await delay(50)
}

function invalid(missing: string): DeviceHostError {
  return new DeviceHostError('INVALID_BROWSER_ACTION', `This action needs ${missing}`)
}
