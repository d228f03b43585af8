import { computed, onScopeDispose, ref, watch, type ComputedRef } from 'vue'
import { createPieceCutter, isHalfFull, type DocumentPiece } from './document-pieces.ts'

/**
 * The pieces of a text that are on the screen: of a long one that comes at once, one more with every frame. A text that
 * grows has an empty one behind it in time, so that beginning a piece doesn't cost a frame all that it takes.
 */
export function useDocumentPieces(content: () => string, isGrowing: () => boolean): ComputedRef<DocumentPiece[]> {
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

  return computed(() => {
    const visible = pieces.value.slice(0, shown.value)
    const endIsNear = visible.length === pieces.value.length && isHalfFull(visible.at(-1)!)
    return isGrowing() && endIsNear ? [...visible, SPARE] : visible
  })
}

const SPARE: DocumentPiece = { blocks: [] }
