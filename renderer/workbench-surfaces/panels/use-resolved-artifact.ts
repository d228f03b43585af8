import { onScopeDispose, readonly, ref, shallowReadonly, shallowRef, watch } from 'vue'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ArtifactResolver, ResolvedArtifact } from '../../workspace-files/file-preview.ts'

export interface ResolvedArtifactInputs {
  conversationId: () => string
  artifactId: () => string | undefined
  /** Changes with every change of an artifact of the conversation. */
  revision: () => unknown
  resolve: ArtifactResolver
}

/** What the agent holds by that id, for as long as the calling component lives. */
export function useResolvedArtifact({ conversationId, artifactId, revision, resolve }: ResolvedArtifactInputs) {
  const shown = shallowRef<ResolvedArtifact>()
  const isLoading = ref(false)
  const failure = ref('')
  /** Only what the latest load finds counts. */
  let latest: object | undefined

  /** Of an artifact that shows already, the former version stays until the newer one is there. Never rejects. */
  async function load(): Promise<void> {
    const id = artifactId()?.trim() ?? ''
    const attempt = (latest = {})
    if (shown.value?.artifact.id !== id) shown.value = undefined
    failure.value = id ? '' : translate('desktop.vnext.surface.artifactPreviewOpenFailed')
    isLoading.value = id !== ''
    if (!id) return
    try {
      const found = await resolve(id)
      if (attempt === latest) shown.value = found
    } catch (error) {
      if (attempt !== latest) return
      shown.value = undefined
      failure.value = messageOf(error) || translate('desktop.vnext.surface.artifactPreviewOpenFailed')
    } finally {
      if (attempt === latest) isLoading.value = false
    }
  }

  watch([conversationId, artifactId, revision], load, { immediate: true })
  onScopeDispose(() => (latest = undefined))

  return { shown: shallowReadonly(shown), isLoading: readonly(isLoading), failure: readonly(failure), load }
}
