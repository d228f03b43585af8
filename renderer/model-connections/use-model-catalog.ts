/*
 * Hands the calling component the model catalog from the conversation context, with a read-only
 * ref that follows the snapshots it publishes; the subscription ends with the scope.
 */
import { onScopeDispose, shallowReadonly, shallowRef, type Ref } from 'vue'
import { useConversationUiContext } from '../shell/state/conversation-ui-context.ts'
import type { ModelCatalog } from './model-catalog.ts'
import type { ModelCatalogSnapshot } from './model-records.ts'

/** The models that the application offers here, for as long as the component lives. */
export function useModelCatalog(): { catalog: ModelCatalog; snapshot: Readonly<Ref<ModelCatalogSnapshot>> } {
  const { modelCatalog: catalog } = useConversationUiContext()
  // The capability is optional in the context, so its absence stops setup here.
  if (!catalog) throw new Error('Conversation model catalog capability is unavailable')
  const snapshot = shallowRef(catalog.snapshot())
  onScopeDispose(catalog.subscribe((next) => (snapshot.value = next)))
  return { catalog, snapshot: shallowReadonly(snapshot) }
}
