import { randomUUID } from 'node:crypto'
import type { Application } from '../application/application.ts'
import type { Workplaces } from '../tool-contract/workplaces.ts'

/** Answers under which path a file lies now that the user has given another name. Nothing if nobody knows. */
export type FindRenamed = (workspaceId: string, formerPath: string) => Promise<string | undefined>

/** The application keeps in mind what its user renames. */
export function createRenamedFileFinder(
  application: Pick<Application, 'call'>,
  workplaces: Pick<Workplaces, 'pathOf'>,
): FindRenamed {
  return async (workspaceId, formerPath) => {
    // No run of the agent, which the user could stop.
    const call = { runId: randomUUID(), signal: new AbortController().signal }
    const payload = { path: formerPath, workspace_path: workplaces.pathOf(workspaceId) }
    // Without the application the file counts as gone.
    const found = await application.call<FoundNode>('workspace_get_file_node', payload, call).catch(() => undefined)
    const { missing, relativePath } = found?.node ?? {}
    return missing || relativePath === formerPath ? undefined : relativePath
  }
}

interface FoundNode {
  node?: { missing?: boolean; relativePath?: string }
}
