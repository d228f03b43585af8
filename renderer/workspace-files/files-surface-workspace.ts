/*
 * Keeps the workspace of a conversation in step with its input. A watcher calls reload at once and
 * whenever one of the four input values changes; callers may also call it themselves. Attempts can
 * overlap, and the latest one decides what the three refs show.
 */
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { onScopeDispose, readonly, ref, shallowReadonly, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { getLogger } from '../shell/diagnostics/logger.ts'
import { messageOf } from '../shell/diagnostics/thrown-values.ts'
import { translate } from '../shell/text/translate.ts'
import { resolveSurfaceWorkspace, type SurfaceWorkspaceNames } from './surface-workspace.ts'

/** The conversation whose files are shown, and the workspace that it belongs to. */
export interface FilesSurfaceInput extends SurfaceWorkspaceNames {
  conversationId: string
}

/** Finds the workspace, and makes sure that all three names mean the same one. */
export function useFilesSurfaceWorkspace(input: MaybeRefOrGetter<FilesSurfaceInput>) {
  const workspace = shallowRef<WorkspaceRecord | null>(null)
  const loading = ref(false)
  const error = ref('')
  let latest: object | undefined

  /** Never rejects. */
  async function reload(): Promise<void> {
    const { conversationId, workspaceId, workspacePath } = toValue(input)
    const attempt = (latest = {})
    // The former workspace stays until this attempt ends; a success replaces it and a failure
    // empties it.
    loading.value = true
    error.value = ''
    try {
      const resolved = await resolveSurfaceWorkspace('Files', toValue(input))
      if (attempt === latest) workspace.value = resolved
    } catch (failure) {
      // An overtaken attempt is dropped without a log entry, as a newer one owns the state.
      if (attempt !== latest) return
      workspace.value = null
      const details = { conversationId, workspaceId, hasWorkspacePath: Boolean(workspacePath) }
      getLogger('WorkbenchSurfaceDiagnostics').error('Surface workspace resolution failed', failure, details)
      error.value = messageOf(failure) || translate('desktop.vnext.surface.workspaceUnavailable')
    } finally {
      if (attempt === latest) loading.value = false
    }
  }

  // One string of the values, so an input object rebuilt with the same ones starts no new search.
  const key = () => {
    const { conversationId, workspaceId = '', runtimeWorkspaceId = '', workspacePath = '' } = toValue(input)
    return [conversationId, workspaceId, runtimeWorkspaceId, workspacePath].join('::')
  }
  watch(key, reload, { immediate: true })
  // No attempt equals undefined, so one still running when the scope ends writes nothing more.
  onScopeDispose(() => (latest = undefined))

  return { workspace: shallowReadonly(workspace), loading: readonly(loading), error: readonly(error), reload }
}
