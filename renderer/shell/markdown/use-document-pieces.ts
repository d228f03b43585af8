import { computed, onScopeDispose, ref, watch, type ComputedRef } from 'vue'
import { createPieceCutter, type DocumentPiece } from './document-pieces.ts'

/** The pieces of a text that are on the screen: of a long one that comes at once, one more with every picture. */
export function useDocumentPieces(content: () => string): ComputedRef<DocumentPiece[]> {
  const cut = createPieceCutter()
  const pieces = computed(() => cut(content()))
  const shown = ref(1)
  let frame: number | undefined

  watch(
    () => shown.value < pieces.value.length,
    (hasMore) => {
      if (hasMore && frame === undefined) frame = requestAnimationFrame(showMore)
    },
    { immediate: true },
  )
  onScopeDispose(() => cancelAnimationFrame(frame ?? 0))

  function showMore() {
    shown.value += 1
    frame = shown.value < pieces.value.length ? requestAnimationFrame(showMore) : undefined
  }

  return computed(() => pieces.value.slice(0, shown.value))
}
