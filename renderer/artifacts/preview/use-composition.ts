import { onBeforeUnmount, onMounted } from 'vue'

/** Editors take up the last letters a moment later. */
const SETTLING_MS = 60
const LOOK_AGAIN_MS = 20

/** Whether somebody is writing by an input method: who changes the text under it breaks the word off, or doubles it. */
export function useComposition() {
  let field: EventTarget | null = null
  let endedAt = -Infinity
  const begin = ({ target }: Event) => (field = target)
  const end = () => {
    if (field) endedAt = performance.now()
    field = null
  }
  onMounted(() => {
    window.addEventListener('compositionstart', begin, true)
    window.addEventListener('compositionend', end, true)
  })
  onBeforeUnmount(() => {
    window.removeEventListener('compositionstart', begin, true)
    window.removeEventListener('compositionend', end, true)
    field = null
  })
  // A field that is gone, or that nobody is in any more, may tell of no end.
  const isComposing = () =>
    (field !== null && field === document.activeElement) || performance.now() - endedAt < SETTLING_MS

  return {
    isComposing,
    async ended(): Promise<void> {
      while (isComposing()) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))
    },
  }
}
