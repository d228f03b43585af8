import { computed, onScopeDispose, ref, watch, type ComputedRef } from 'vue'
import { createPieceCutter, type DocumentPiece } from './document-pieces.ts'

/** The pieces of a text that are on the screen: of a long one that comes at once, one more with every frame. */
export function useDocumentPieces(content: () => string): ComputedRef<DocumentPiece[]> {
  const cut = createPieceCutter()
  const pieces = computed(() => cut(content()))
  const shown = ref(1)
  let frame: number | undefined

  watch(
    () => pieces.value.length,
    (count) => {
      // One more is the end of a text that grows, which mustn't vanish for even a moment.
      if (count <= shown.value + 1) shown.value = count
      else frame ??= requestAnimationFrame(showMore)
    },
    { immediate: true },
  )
  onScopeDispose(() => cancelAnimationFrame(frame ?? 0))

  function showMore() {
    shown.value = Math.min(shown.value + 1, pieces.value.length)
    frame = shown.value < pieces.value.length ? requestAnimationFrame(showMore) : undefined
  }

  return computed(() => pieces.value.slice(0, shown.value))
}
