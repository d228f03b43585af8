import { nextTick, onActivated, type Ref, watch } from 'vue'

/**
 * A list stands where it was when the user comes back to it, from one of its entries or from another page. What is shown
 * in its place begins at the top.
 */
export function useKeptScroll(
  scroller: Readonly<Ref<HTMLElement | null>>,
  isDetailOpen: Readonly<Ref<boolean>>,
): () => void {
  const tops = { list: 0, detail: 0 }
  const restore = async () => {
    const top = isDetailOpen.value ? tops.detail : tops.list
    await nextTick()
    if (scroller.value) scroller.value.scrollTop = top
  }
  watch(isDetailOpen, (isOpen) => {
    if (isOpen) tops.detail = 0
    void restore()
  })
  onActivated(restore)
  /** Has to be called whenever the user scrolls. */
  return () => void (tops[isDetailOpen.value ? 'detail' : 'list'] = scroller.value?.scrollTop ?? 0)
}
