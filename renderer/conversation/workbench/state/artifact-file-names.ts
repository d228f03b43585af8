import { computed, inject, type Ref, watch } from 'vue'
import { fileQueryContextKey } from '../../../workspace-files/file-query-context.ts'
import { useFileQuery } from '../../../workspace-files/use-file-query.ts'

const PAGE_SIZE = 100

/** How the files of the conversation's artifacts are called now. Where the page knows no files, it answers nothing. */
export function useConversationArtifactFileNames(
  /** Empty while there is nothing to ask about. */
  conversationId: Readonly<Ref<string>>,
): (artifactId: string) => string | undefined {
  const context = inject(fileQueryContextKey, undefined)
  if (!context) return () => undefined
  const { state, loadMore } = useFileQuery(context.controller, () => {
    const [partition, conversation_id] = [context.partition.value, conversationId.value]
    if (partition === null || !conversation_id) return null
    return { partition, target: { conversation_id }, query: { scope: 'conversation', limit: PAGE_SIZE } }
  })
  watch(state, ({ nextCursor, loading, error }) => {
    if (nextCursor && !loading && !error) void loadMore()
  })
  const names = computed(
    () =>
      new Map(
        state.value.entries.flatMap(({ file_ref: { source }, name }) =>
          source.kind === 'artifact' ? [[source.artifact_id, name] as const] : [],
        ),
      ),
  )
  return (artifactId) => names.value.get(artifactId)
}
