import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { readStoredSignIn } from '../../shell/session/stored-sign-in.ts'
import { accountRecord } from '../../workspace-files/account-record.ts'
import { normalizeWorkspacePath } from '../../workspace-files/hidden-workspace-paths.ts'
import { desktopAgentRuntimeClient, desktopSessionRuntime } from '../runtime.ts'

type Listed = Pick<WorkspaceRecord, 'id' | 'kind' | 'path' | 'runtimeScopeId'>

/**
 * Folders are registered for the whole computer, since its agent works from one list. A page offers an account its own
 * ones: whatever nobody had when it signed in or added it, and where it has conversations.
 */
export const ownWorkspaces = {
  /** Always with the default one. Of several entries for one folder the first. */
  async of<Workspace extends Listed>(
    registered: readonly Workspace[],
    hasConversations: HasConversations = askForConversations,
  ): Promise<Workspace[]> {
    const own = new Set(await share(registered, hasConversations))
    const paths = new Set<string>()
    return registered.filter(({ id, kind, path }) => {
      const place = normalizeWorkspacePath(path)
      const isOffered = (kind === 'default' || own.has(id)) && !paths.has(place)
      if (isOffered) paths.add(place)
      return isOffered
    })
  },

  /** The user has chosen it, whoever had it before. */
  add({ id }: Pick<WorkspaceRecord, 'id'>): void {
    const own = readOwn(accountRecord.read()) ?? []
    if (!own.includes(id)) accountRecord.change({ own: [...own, id] })
  },
}

export type HasConversations = (runtimeScopeId: string) => Promise<boolean>

async function share(registered: readonly Listed[], hasConversations: HasConversations): Promise<readonly string[]> {
  const account = accountId()
  const known = readOwn(accountRecord.read())
  const others = new Set(accountRecord.ofOthers().flatMap((record) => readOwn(record) ?? []))
  const free = registered.filter(({ id }) => !others.has(id) && !known?.includes(id))
  const own = [...(known ?? []), ...free.map(({ id }) => id)]
  if (known && free.length === 0) return own
  try {
    // Only once: from now on it is written down.
    if (!known) own.push(...(await findThoseWith(hasConversations, registered, others)))
    // Meanwhile another account may have signed in, or this one have added a folder.
    if (accountId() === account) {
      accountRecord.change({ own: [...new Set([...own, ...(readOwn(accountRecord.read()) ?? [])])] })
    }
  } catch (error) {
    getLogger('OwnWorkspaces').warn('The folders of this account’s conversations are not known yet', { error })
  }
  return own
}

async function findThoseWith(
  hasConversations: HasConversations,
  registered: readonly Listed[],
  others: ReadonlySet<string>,
): Promise<string[]> {
  const ofOthers = registered.filter(({ id }) => others.has(id))
  const answers = await Promise.all(ofOthers.map(({ runtimeScopeId }) => hasConversations(runtimeScopeId)))
  return ofOthers.filter((_workspace, index) => answers[index]).map(({ id }) => id)
}

async function askForConversations(runtimeScopeId: string): Promise<boolean> {
  await desktopSessionRuntime.ensureControlPlaneReadyForRead('workspaces:own')
  const pages = await Promise.all(
    (['active', 'archived'] as const).map((lifecycle) =>
      desktopAgentRuntimeClient.listConversationCatalogV2({ lifecycle, workspace_id: runtimeScopeId, page_size: 1 }),
    ),
  )
  return pages.some(({ conversations }) => conversations.length > 0)
}

const accountId = () => readStoredSignIn().user?.id

function readOwn({ own }: { own?: unknown }): string[] | undefined {
  return Array.isArray(own) ? own.filter((id) => typeof id === 'string') : undefined
}
