import { onScopeDispose, readonly, ref, type Ref } from 'vue'

const REST_MS = 1000

/** Whether somebody is writing: until a moment after the last letter. Put `note` where texts change. */
export function useWritingHand(): { isWriting: Readonly<Ref<boolean>>; note: (event: Event) => void } {
  const isWriting = ref(false)
  let resting: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(resting))

  function note(event: Event): void {
    clearTimeout(resting)
    isWriting.value = true
    // Whoever looks through the words for what they have typed isn't done with it.
    if (event instanceof InputEvent && event.isComposing) return
    resting = setTimeout(() => (isWriting.value = false), REST_MS)
  }

  return { isWriting: readonly(isWriting), note }
}
