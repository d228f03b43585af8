import { tabbable, type FocusableElement } from 'tabbable'
import {
  nextTick,
  onScopeDispose,
  readonly,
  ref,
  toValue,
  watch,
  type InjectionKey,
  type MaybeRefOrGetter,
  type Ref,
} from 'vue'

export interface OverlayLayerOptions {
  open: MaybeRefOrGetter<boolean>
  container: MaybeRefOrGetter<HTMLElement | null | undefined>
  close(reason: 'escape'): void
  /** Keeps the focus inside, and `modalLayerOpen` true. */
  modal?: boolean
  /** Moves the focus into the container when the layer opens. On unless false. */
  autoFocus?: boolean
  /**
   * Gives the focus back when the layer closes. On unless false. What closes by itself takes "from-inside": when it does,
   * the focus can be nowhere for a moment, on its way from one thing to the next.
   */
  restoreFocus?: boolean | 'from-inside'
  /** The element after which the container comes in the tab order, wherever it stands in the document. */
  follows?: MaybeRefOrGetter<HTMLElement | null | undefined>
}

/** The modal layer that a component stands in: what it opens belongs there, or assistive technology won't find it. */
export const ENCLOSING_LAYER: InjectionKey<Readonly<Ref<HTMLElement | null>>> = Symbol('enclosing layer')

interface Layer extends OverlayLayerOptions {
  returnTo: HTMLElement | null
}

/** The open layers of the page. The last one is on top. */
const stack: Layer[] = []
const holdsFocus = ref(false)

/** True while something covers the page and keeps the focus to itself. */
export const modalLayerOpen = readonly(holdsFocus)

/** Makes something that floats above the page a layer: Escape closes the top one only, and the focus finds its way. */
export function useOverlayLayer(options: OverlayLayerOptions): void {
  const layer: Layer = { ...options, returnTo: null }
  const isActive = () => stack.includes(layer)

  watch(
    () => toValue(options.open),
    async (open) => {
      if (!open) return deactivate(layer, options.restoreFocus ?? true)
      if (isActive()) return
      activate(layer)
      if (options.autoFocus === false) return
      await nextTick()
      if (isActive()) focusInside(toValue(options.container))
    },
    { immediate: true },
  )
  // Whoever goes elsewhere from a dialog would otherwise be nowhere.
  onScopeDispose(() => deactivate(layer, options.modal ?? false))
}

/** Focuses something on the page. While a modal layer covers it, it gets the focus when that closes. */
export function focusBelowLayers(element: HTMLElement): void {
  const cover = stack.find((layer) => layer.modal && !toValue(layer.container)?.contains(element))
  if (cover) cover.returnTo = element
  else element.focus()
}

/** Calls `onPress` when the user presses outside all `elements`, the first of which is the surface of a layer. */
export function useOutsidePress(
  open: MaybeRefOrGetter<boolean>,
  elements: () => (Element | null | undefined)[],
  onPress: () => void,
): void {
  let stop: AbortController | undefined
  watch(
    () => toValue(open),
    (isOpen) => {
      stop?.abort()
      if (!isOpen) return
      stop = new AbortController()
      document.addEventListener('pointerdown', handlePress, { capture: true, signal: stop.signal })
    },
    { immediate: true },
  )
  onScopeDispose(() => stop?.abort())

  function handlePress({ target }: Event) {
    if (!(target instanceof Node)) return
    const [surface, ...others] = elements()
    const isInside = [surface, ...others].some((element) => element?.contains(target))
    if (!isInside && !isInLayerAbove(surface, target)) onPress()
  }
}

function activate(layer: Layer) {
  const { activeElement } = document
  layer.returnTo = activeElement instanceof HTMLElement ? activeElement : null
  stack.push(layer)
  stackChanged()
}

function deactivate(layer: Layer, restoreFocus: boolean | 'from-inside') {
  const index = stack.indexOf(layer)
  if (index < 0) return
  stack.splice(index, 1)
  stackChanged()

  // A layer that was opened from inside this one would give the focus back to an element that is about to go.
  const above = stack.slice(index)
  const container = toValue(layer.container)
  for (const other of above) if (container?.contains(other.returnTo)) other.returnTo = layer.returnTo

  const { activeElement } = document
  const focusIsAbove = above.some((other) => other.modal || toValue(other.container)?.contains(activeElement))
  // What closes late must not fetch the user back from elsewhere.
  const hasFocus = container?.contains(activeElement)
  const hasMovedOn = restoreFocus === 'from-inside' ? !hasFocus : activeElement !== document.body && hasFocus === false
  if (restoreFocus && !focusIsAbove && !hasMovedOn && layer.returnTo?.isConnected) layer.returnTo.focus()
}

function stackChanged() {
  holdsFocus.value = stack.some((layer) => layer.modal)
  // Adding a listener that is there already changes nothing.
  if (stack.length > 0) document.addEventListener('keydown', handleKey, { capture: true })
  else document.removeEventListener('keydown', handleKey, { capture: true })
}

function handleKey(event: KeyboardEvent) {
  // Here Escape and Tab belong to the input method.
  if (event.isComposing) return
  if (event.key === 'Escape') {
    event.preventDefault()
    event.stopImmediatePropagation()
    stack.at(-1)?.close('escape')
  } else if (event.key === 'Tab' && !event.ctrlKey && !event.altKey && !event.metaKey) {
    const next = nextFocus(event)
    if (!next) return
    event.preventDefault()
    next.focus()
  }
}

/** Where Tab leads, unless the page's own order is right. */
function nextFocus({ target, shiftKey }: KeyboardEvent): FocusableElement | null {
  if (!(target instanceof HTMLElement)) return null
  for (const layer of stack.toReversed()) {
    const container = toValue(layer.container)
    if (!container) continue
    if (layer.modal) return isInLayerAbove(container, target) ? null : nextInCircle(container, target, shiftKey)
    const next = nextAroundSurface(container, toValue(layer.follows), target, shiftKey)
    if (next) return next
  }
  return null
}

function nextInCircle(container: HTMLElement, target: HTMLElement, backwards: boolean): FocusableElement | null {
  const stops = tabbable(container)
  const first = stops[0] ?? container
  const last = stops.at(-1) ?? container
  if (!container.contains(target)) return backwards ? last : first
  const isAtEnd = target === container ? backwards || stops.length === 0 : target === (backwards ? first : last)
  return isAtEnd ? (backwards ? last : first) : null
}

/** The surface stands elsewhere in the document, yet comes right after `before`. */
function nextAroundSurface(
  surface: HTMLElement,
  before: HTMLElement | null | undefined,
  target: HTMLElement,
  backwards: boolean,
): FocusableElement | null {
  if (!before) return null
  const stops = tabbable(surface)
  if (target === before) return backwards ? null : (stops[0] ?? null)
  if (!surface.contains(target) || (stops.length > 0 && target !== (backwards ? stops[0] : stops.at(-1)))) return null
  if (backwards) return before
  const around = before.closest<HTMLElement>('[aria-modal="true"]') ?? document.body
  const others = tabbable(around).filter((element) => !surface.contains(element))
  return others[(others.indexOf(before) + 1) % others.length] ?? null
}

function focusInside(container: HTMLElement | null | undefined) {
  if (!container) return
  const marked = container.querySelector<HTMLElement>('[data-autofocus]')
  // Content may have chosen for itself while it was mounted.
  if (!marked && container.contains(document.activeElement)) return
  const wanted = marked ?? tabbable(container)[0] ?? container
  wanted.focus()
}

function isInLayerAbove(container: Element | null | undefined, target: Node): boolean {
  const index = stack.findIndex((layer) => toValue(layer.container) === container)
  return index >= 0 && stack.slice(index + 1).some((layer) => toValue(layer.container)?.contains(target))
}
