import { AgentRuntimeProductProtocolError } from '@quillstead/agent-runtime-product-client/page-scalars'
import type { ProductArtifactDetail } from '@quillstead/types/artifacts'
import type { ResourceRequest } from '@quillstead/types/product-port'
import type { ProductResourceMutationReceipt, ProductResourcePage } from '@quillstead/types/resources'
import type { ProductCommands } from './command-transport.ts'
import { queryOf } from './service-paths.ts'
import { normalizeResourcePage, withKey, workspaceResourcesPath } from './workspace-files.ts'

/** The files that the service keeps for a workspace. */
export interface WorkspaceResources {
  prepareWorkspaceResources(workspaceId: string): Promise<void>
  listWorkspaceResourceChildren(
    workspaceId: string,
    options?: WorkspaceResourceListOptions,
  ): Promise<ProductResourcePage>
  mutateWorkspaceResourceNode: WorkspaceWrite
  createWorkspaceResourceFile: WorkspaceWrite
  getWorkspaceFileArtifact(workspaceId: string, artifactId: string): Promise<ProductArtifactDetail>
}

export interface WorkspaceResourceListOptions {
  include_trashed?: boolean
  offset?: number
  limit?: number
  parent_node_id?: string
  signal?: AbortSignal
}

type WorkspaceWrite = (
  workspaceId: string,
  request: ResourceRequest,
  idempotencyKey: string,
) => Promise<ProductResourceMutationReceipt>

export function createWorkspaceResources({ get, post }: Pick<ProductCommands, 'get' | 'post'>): WorkspaceResources {
  async function write(path: string, workspaceId: string, request: ResourceRequest, key: string, field: string) {
    const address = workspaceResourcesPath(workspaceId) + path
    const receipt = await post<ProductResourceMutationReceipt>(address, request, withKey(key))
    // The service writes null where a receipt has nothing.
    const isOwn = receipt.project_id === workspaceId && receipt.conversation_scope_id == null
    requireSame(isOwn && receipt.node.node_id === request.node_id, field)
    return receipt
  }

  return {
    async prepareWorkspaceResources(workspaceId) {
      const path = `${workspaceResourcesPath(workspaceId)}:prepare`
      const { workspace_id } = await post<{ workspace_id?: string }>(path, {})
      requireSame(workspace_id === workspaceId, 'Workspace resource root identity')
    },
    async listWorkspaceResourceChildren(workspaceId, options = {}) {
      const { include_trashed = false, offset = 0, limit = 100, parent_node_id, signal } = options
      const query = queryOf({ include_trashed, offset, limit, parent_node_id })
      const page = normalizeResourcePage(await get(workspaceResourcesPath(workspaceId) + query, { signal }))
      requireSame(page.project_id === workspaceId && !page.conversation_scope_id, 'Workspace resource page scope')
      return page
    },
    mutateWorkspaceResourceNode: (workspaceId, request, key) =>
      write(':mutate', workspaceId, request, key, 'Workspace resource mutation identity'),
    async createWorkspaceResourceFile(workspaceId, request, key) {
      const field = 'Workspace file mutation identity'
      const receipt = await write('/files', workspaceId, request, key, field)
      const { file_artifact_id, source_conversation_id } = receipt.node
      requireSame(file_artifact_id === request.artifact_id && source_conversation_id == null, field)
      return receipt
    },
    async getWorkspaceFileArtifact(workspaceId, artifactId) {
      const path = `${workspaceResourcesPath(workspaceId)}/files/${encodeURIComponent(artifactId)}`
      const detail = await get<ProductArtifactDetail>(path)
      const { artifact_id, kind } = detail.artifact
      requireSame(artifact_id === artifactId && kind === 'file', 'Workspace file identity')
      return detail
    },
  }
}

/** The service must answer for what was asked. */
function requireSame(isSame: boolean, field: string): void {
  if (!isSame) throw new AgentRuntimeProductProtocolError(field)
}
