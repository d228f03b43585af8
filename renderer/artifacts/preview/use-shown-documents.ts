import { computed, onScopeDispose, shallowRef, watch } from 'vue'

/** While the next file loads the former one stays, but no longer than a moment. */
const FORMER_FILE_MS = 300

/** The document that shows, and the one before it as long as there is nothing else to see. */
export function useShownDocuments<Document extends { draftKey: string }>(describe: () => Document) {
  const current = computed(describe)
  const former = shallowRef<Document>()
  let removal: ReturnType<typeof setTimeout> | undefined

  function showCurrent() {
    clearTimeout(removal)
    former.value = undefined
  }

  watch(
    current,
    (now, before) => {
      if (now.draftKey === before.draftKey) return
      clearTimeout(removal)
      former.value = former.value?.draftKey === now.draftKey ? undefined : before
      removal = setTimeout(showCurrent, FORMER_FILE_MS)
    },
    // The host may take the file away at once, and what belongs to it with that.
    { flush: 'sync' },
  )
  onScopeDispose(() => clearTimeout(removal))

  return {
    current,
    documents: computed(() => (former.value ? [former.value, current.value] : [current.value])),
    showCurrent,
  }
}
