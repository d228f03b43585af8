import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { translate } from '../shell/text/translate.ts'
import { normalizeWorkspacePath } from './hidden-workspace-paths.ts'

/** What a folder is called wherever the user meets it. */
export function workspaceName(workspace: Named, defaultLabel = translate(DEFAULT_LABEL)): string {
  const { kind, name, path } = workspace
  // The default folder is called after its place on the disk, which the user hasn't chosen.
  const isChosen = kind !== 'default' || (name !== '' && !normalizeWorkspacePath(path).endsWith(`/${name}`))
  return isChosen ? name : defaultLabel
}

type Named = Pick<WorkspaceRecord, 'kind' | 'name' | 'path'>

const DEFAULT_LABEL = 'desktop.vnext.conversation.history.defaultWorkspace'
