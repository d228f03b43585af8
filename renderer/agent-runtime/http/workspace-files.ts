import { AgentRuntimeProductProtocolError } from '@quillstead/agent-runtime-product-client/page-scalars'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ResourceRequest } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import type {
  ProductEditCheckpointReceipt,
  ProductEditTerminalReceipt,
  ProductFileEditSession,
  ProductResourcePage,
} from '@quillstead/types/resources'
import { throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import { PRODUCT_AGENT_SCHEMA_VERSION } from '../port/product-constants.ts'
import type { ProductCommands } from './command-transport.ts'
import type { ServiceFetch } from './product-file-port.ts'

/** Where the data edge is reached that a ticket names. */
export type ResolveDataEdgeUrl = (url: string) => string | undefined

export function workspaceResourcesPath(workspaceId: string): string {
  return `/workspaces/${encodeURIComponent(workspaceId)}/resources`
}

export function withKey(idempotencyKey: string): { headers: Record<string, string> } {
  return { headers: { 'Idempotency-Key': idempotencyKey } }
}

type FileEditWrite<Receipt> = (
  workspaceId: string,
  sessionId: string,
  request: ResourceRequest,
  idempotencyKey: string,
) => Promise<Receipt>

export interface WorkspaceFileEdits {
  beginFileEdit(workspaceId: string, request: ResourceRequest, idempotencyKey: string): Promise<ProductFileEditSession>
  resumeFileEdit(workspaceId: string, sessionId: string): Promise<ProductFileEditSession>
  applyFileEdits: FileEditWrite<ProductEditCheckpointReceipt>
  finalizeFileEdit: FileEditWrite<ProductEditTerminalReceipt>
  abortFileEdit: FileEditWrite<ProductEditTerminalReceipt>
}

/** Changes files of a workspace in sessions, whose state the service keeps. */
export function createWorkspaceFileEdits({ get, post }: Pick<ProductCommands, 'get' | 'post'>): WorkspaceFileEdits {
  const base = (workspaceId: string) => `${workspaceResourcesPath(workspaceId)}/file-edits`
  const session = (workspaceId: string, id: string) => `${base(workspaceId)}/${encodeURIComponent(id)}`
  const write =
    <Receipt>(action: string): FileEditWrite<Receipt> =>
    (workspaceId, sessionId, request, key) =>
      post(`${session(workspaceId, sessionId)}/${action}`, request, withKey(key))

  return {
    beginFileEdit: (workspaceId, request, key) => post(base(workspaceId), request, withKey(key)),
    resumeFileEdit: (workspaceId, sessionId) => get(session(workspaceId, sessionId)),
    applyFileEdits: write('apply'),
    finalizeFileEdit: write('finalize'),
    abortFileEdit: write('abort'),
  }
}

export interface WorkspaceFileVersion {
  workspaceId: string
  artifactId: string
  versionId: string
  content: ContentRef
}

/** Entitles to read one version of a file for a short while. */
interface WorkspaceFileDataTicket {
  schema_version: typeof PRODUCT_AGENT_SCHEMA_VERSION
  tenant_id: string
  workspace_id: string
  artifact_id: string
  artifact_version_id: string
  access_ticket: string
  data_edge_url: string
  expires_at: string
}

/** Answers the reply unread and untested. */
export async function fetchWorkspaceFileVersionContent(
  { post }: Pick<ProductCommands, 'post'>,
  dataFetch: ServiceFetch,
  resolveDataEdgeUrl: ResolveDataEdgeUrl,
  { workspaceId, artifactId, versionId, content }: WorkspaceFileVersion,
  signal?: AbortSignal,
): Promise<Response> {
  const [workspace, artifact, version, contentId] = [workspaceId, artifactId, versionId, content.content_id].map(
    encodeURIComponent,
  )
  const ticketPath = `${workspaceResourcesPath(workspaceId)}/files/${artifact}/versions/${version}/data-ticket`
  const ticket = await post<WorkspaceFileDataTicket>(ticketPath, {}, { signal })
  if (!isTicketFor(ticket, { workspaceId, artifactId, versionId })) {
    throw new AgentRuntimeProductProtocolError('Workspace File ticket authority')
  }
  throwIfReadAborted(signal)
  const edge = resolveDataEdgeUrl(ticket.data_edge_url)
  if (!edge) throw new AgentRuntimeProductProtocolError('Workspace File Data Edge URL')
  const { media_type, byte_length, sha256 } = content
  const query = new URLSearchParams({ media_type, byte_length, sha256 })
  const path = `/workspaces/${workspace}/files/${artifact}/versions/${version}/content/${contentId}?${query}`
  return dataFetch(edge + path, {
    headers: { Authorization: `Bearer ${ticket.access_ticket}`, Accept: 'application/octet-stream' },
    cache: 'no-store',
    signal,
  })
}

function isTicketFor(ticket: unknown, asked: Omit<WorkspaceFileVersion, 'content'>): boolean {
  if (!isJsonObject(ticket)) return false
  const { tenant_id, access_ticket, data_edge_url, expires_at } = ticket
  return (
    ticket.schema_version === PRODUCT_AGENT_SCHEMA_VERSION &&
    ticket.workspace_id === asked.workspaceId &&
    ticket.artifact_id === asked.artifactId &&
    ticket.artifact_version_id === asked.versionId &&
    [tenant_id, access_ticket, data_edge_url].every((text) => typeof text === 'string' && text) &&
    Date.parse(String(expires_at)) > Date.now()
  )
}

/** Brings a page of the service into the form of a product record, which has no members without a value. */
export function normalizeResourcePage(page: unknown): ProductResourcePage {
  const { nodes, next_offset, project_id, conversation_scope_id, ...rest } = isJsonObject(page) ? page : {}
  if (!Array.isArray(nodes)) throw new AgentRuntimeProductProtocolError('Resource page nodes')
  if (next_offset != null && !(Number.isSafeInteger(next_offset) && Number(next_offset) >= 0)) {
    throw new AgentRuntimeProductProtocolError('Resource page next_offset')
  }
  const known = { next_offset, project_id, conversation_scope_id }
  return {
    ...rest,
    ...withoutNull(known, Object.keys(known)),
    nodes: nodes.map((node: Record<string, unknown>) => withoutNull(node, OPTIONAL_NODE_MEMBERS)),
  } as unknown as ProductResourcePage
}

const OPTIONAL_NODE_MEMBERS = [
  'parent_node_id',
  'original_parent_node_id',
  'file_artifact_id',
  'source_conversation_id',
  'source_invocation_id',
  'source_tool_key',
]

function withoutNull(record: Record<string, unknown>, optional: readonly string[]): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([name, value]) => value != null || !optional.includes(name)))
}
