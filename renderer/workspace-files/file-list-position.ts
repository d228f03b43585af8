import { inject, nextTick, onScopeDispose, provide, toValue, watch } from 'vue'
import type { InjectionKey, MaybeRefOrGetter } from 'vue'

/** Where a list was left. */
export interface FileListPosition {
  scrollTop: number
  /** The row that had the focus. */
  focusKey: string
}

export function emptyFileListPosition(): FileListPosition {
  return { scrollTop: 0, focusKey: '' }
}

/** Brings a scrolling list back to where it was left, and notes where it is from then on. */
export function useFileListPosition(
  element: MaybeRefOrGetter<HTMLElement | null | undefined>,
  position: MaybeRefOrGetter<FileListPosition>,
  /** False until the list shows its rows. */
  ready: MaybeRefOrGetter<boolean>,
): { onScroll(event: Event): void; onFocusin(event: FocusEvent): void } {
  let tracked: { list: HTMLElement; position: FileListPosition } | undefined
  provide(ROW_TO_FOCUS, () => toValue(position).focusKey)

  /** A list that shows something else by now tells nothing about the old position. */
  function current(list: EventTarget | null | undefined) {
    const isCurrent = tracked?.list === list && list === toValue(element) && tracked?.position === toValue(position)
    return isCurrent ? tracked : undefined
  }

  watch(
    [() => toValue(element), () => toValue(position), () => toValue(ready)],
    ([list, newPosition, isReady]) => {
      if (current(list)) return
      tracked = undefined
      if (!list || !isReady) return
      list.scrollTop = newPosition.scrollTop
      // Whoever has the focus by now keeps it.
      if (newPosition.focusKey && document.activeElement === document.body) {
        findRow(list, newPosition.focusKey)?.focus({ preventScroll: true })
      }
      tracked = { list, position: newPosition }
    },
    { flush: 'post', immediate: true },
  )
  onScopeDispose(() => (tracked = undefined))

  return {
    onScroll({ currentTarget }) {
      const place = current(currentTarget)
      if (place) place.position.scrollTop = place.list.scrollTop
    },
    onFocusin({ currentTarget, target }) {
      const place = current(currentTarget)
      const row = target instanceof Element ? target.closest<HTMLElement>('[data-file-focus-key]') : null
      if (place && row && place.list.contains(row)) place.position.focusKey = row.dataset.fileFocusKey ?? ''
    },
  }
}

/** The key of the row that will get the focus back, for lists that draw far rows late. */
export function useRowToFocus(): () => string {
  return inject(ROW_TO_FOCUS, () => '')
}

/** Call it before the rows change: one that moves to another section is drawn anew, and would lose the focus. */
export function keepRowFocus(list: HTMLElement): void {
  // An open menu has the focus, but stands outside the list.
  const holder = list.querySelector('[aria-haspopup="menu"][aria-expanded="true"]') ?? document.activeElement
  const key = holder?.closest<HTMLElement>('[data-file-focus-key]')?.dataset.fileFocusKey
  if (!holder || !key || !list.contains(holder)) return
  void nextTick(() => {
    if (!holder.isConnected) findRow(list, key)?.focus({ preventScroll: true })
  })
}

const ROW_TO_FOCUS: InjectionKey<() => string> = Symbol('row to focus')

function findRow(list: HTMLElement, key: string): HTMLElement | undefined {
  return [...list.querySelectorAll<HTMLElement>('[data-file-focus-key]')].find(
    ({ dataset }) => dataset.fileFocusKey === key,
  )
}
