import { onScopeDispose, readonly, ref, type Ref } from 'vue'

/** Something that is open while the pointer or the focus is on it. */
export interface OpenOnHover {
  isOpen: Readonly<Ref<boolean>>
  setOpen(open: boolean): void
  /** For when the pointer or the focus leaves: unless it comes back, it closes in a moment. */
  closeSoon(): void
  /** The pointer or the focus has come back, or gone into what belongs to it. */
  keepOpen(): void
}

/** Long enough to cut a corner with the pointer. */
const CLOSE_DELAY_MS = 250

export function useOpenOnHover(): OpenOnHover {
  const isOpen = ref(false)
  let closing: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(keepOpen)

  function keepOpen() {
    clearTimeout(closing)
  }

  function setOpen(open: boolean) {
    keepOpen()
    isOpen.value = open
  }

  function closeSoon() {
    keepOpen()
    closing = setTimeout(() => setOpen(false), CLOSE_DELAY_MS)
  }

  return { isOpen: readonly(isOpen), setOpen, closeSoon, keepOpen }
}
