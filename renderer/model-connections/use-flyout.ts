import { computed, nextTick, onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import { useOverlayLayer } from '../shell/kit/overlay-layer.ts'
import { MAX_FLYOUT_HEIGHT, placeFlyout, type FlyoutPlacement } from './flyout-placement.ts'

export interface FlyoutOptions {
  panel: Readonly<Ref<HTMLElement | null>>
  /** The list that is open. */
  list: () => HTMLElement | null | undefined
  /** Whether the list floats beside the panel. */
  floats: () => boolean
  /** Keeps what would cover a floating list away. Answers how to let go. */
  acquireSpace: () => (() => void) | undefined
}

/** Waits for a pointer that crosses the gap between panel and list. */
const CLOSE_DELAY_MS = 120

/**
 * Opens one list at a time beside a panel, as pointer and focus move over its rows. The focus follows only into a list
 * that was opened by key.
 */
export function useFlyout<Name extends string>({ panel, list, floats, acquireSpace }: FlyoutOptions) {
  const opened = shallowRef<{ name: Name; row: HTMLElement } | null>(null)
  const placement = shallowRef<FlyoutPlacement>({
    side: 'end',
    anchor: 'top',
    maxHeight: MAX_FLYOUT_HEIGHT,
    inlineOffset: 0,
  })
  const isOpen = () => opened.value !== null
  let closeTimer: ReturnType<typeof setTimeout> | undefined
  let releaseSpace: (() => void) | undefined
  let isAlone = false

  useOverlayLayer({ open: isOpen, container: list, close, autoFocus: false, restoreFocus: false })

  function open(name: Name, row: EventTarget | null) {
    keepOpen()
    if (isAlone || !(row instanceof HTMLElement)) return
    // The focus would go with the list that had it.
    if (opened.value?.name !== name) close()
    opened.value = { name, row }
    place()
  }

  /** For the row that has that list. */
  function rowListeners(name: Name) {
    const show = ({ currentTarget }: Event) => open(name, currentTarget)
    const enter = async (event: Event) => {
      show(event)
      event.preventDefault()
      await nextTick()
      list()?.focus()
    }
    return {
      pointerenter: show,
      focus: show,
      // A press of Enter or Space is a click without a pointer.
      click: (event: MouseEvent) => void (event.detail === 0 ? enter(event) : show(event)),
      // The list may stand on either side.
      keydown: (event: KeyboardEvent) => void (/^Arrow(Left|Right)$/.test(event.key) && enter(event)),
    }
  }

  function close() {
    keepOpen()
    const hasFocus = list()?.contains(document.activeElement)
    if (hasFocus && opened.value) focusAlone(opened.value.row)
    opened.value = null
  }

  /** The row's list stays closed. */
  function focusAlone(row: HTMLElement) {
    isAlone = true
    row.focus()
    isAlone = false
  }

  function keepOpen() {
    clearTimeout(closeTimer)
  }

  function closeSoon() {
    keepOpen()
    closeTimer = setTimeout(close, CLOSE_DELAY_MS)
  }

  function closeWithoutFocus({ relatedTarget }: FocusEvent) {
    if (!(relatedTarget instanceof Node && panel.value?.contains(relatedTarget))) close()
  }

  function place() {
    if (!panel.value || !isOpen() || !floats()) return
    const surroundings = panel.value.closest('.quillstead-popover') ?? panel.value
    placement.value = placeFlyout(
      panel.value.getBoundingClientRect(),
      surroundings.getBoundingClientRect(),
      { width: window.innerWidth, height: window.innerHeight },
      getComputedStyle(panel.value).direction === 'rtl',
    )
  }
  window.addEventListener('resize', place)

  watch(
    () => isOpen() && floats(),
    (isFloating) => {
      releaseSpace?.()
      releaseSpace = isFloating ? acquireSpace() : undefined
    },
  )

  onScopeDispose(() => {
    clearTimeout(closeTimer)
    window.removeEventListener('resize', place)
    releaseSpace?.()
  })

  return {
    opened: computed(() => opened.value?.name ?? null),
    placement,
    rowListeners,
    focusAlone,
    close,
    keepOpen,
    closeSoon,
    closeWithoutFocus,
  }
}
