/*
 * Turns calls about cloud workspaces into HTTP requests below /workspaces. A method builds its
 * path, with the private helpers where several share a prefix, and hands it to the client or to
 * the resource helpers of the base class, whose promise it returns. Queries go through #withQuery,
 * apart from the legacy list, which writes its question mark itself. Names in camel case become
 * the snake case fields of the request on the way. Nothing is caught or cached here, so a failed
 * request reaches the caller as the client reports it.
 */
import { BaseApiService } from '../../shell/http/api-service.ts'
import type { HttpClient } from '../../shell/http/http-client.ts'

/**
 * Keys go into the address as they are, so callers write the names the server knows, such as
 * page_size.
 */
type Query = Readonly<Record<string, unknown>>
type Body = Readonly<Record<string, unknown>>

/**
 * Unlike a plain Query, its type is renamed on the way; see artifactQuery.
 */
interface ArtifactQuery {
  type?: string
  page?: number
  page_size?: number
}

/** The workspaces that the cloud keeps. Those of this computer are the shell's matter. Replies are unchecked. */
export class WorkspaceApiService extends BaseApiService {
  constructor(client?: HttpClient) {
    super('/workspaces', client)
  }

  // What is left of the time when everybody had one workspace.

  listLegacyMaterials(workspaceId: string, query: Query = {}, signal?: AbortSignal) {
    // The question mark stays even when the query is empty: 'a/b' gives /a%2Fb/legacy-materials?
    // and the test expects just that. Going through #withQuery would drop it.
    return this.client.get(`${this.#materials(workspaceId)}?${this.buildQuery(query)}`, { signal })
  }

  previewLegacyMaterial(workspaceId: string, materialId: string, signal?: AbortSignal) {
    // Encoding keeps an id with a slash within one segment of the path: 'b/c' becomes b%2Fc.
    return this.client.get(`${this.#materials(workspaceId)}/${encodeURIComponent(materialId)}`, { signal })
  }

  downloadLegacyMaterial(workspaceId: string, materialId: string, signal?: AbortSignal): Promise<Blob> {
    // The reply is a file, so it is taken as a blob and not through get.
    return this.client.getBlob(`${this.#materials(workspaceId)}/${encodeURIComponent(materialId)}/download`, { signal })
  }

  getMigrationStatus(signal?: AbortSignal) {
    return this.client.get(this.buildPath('/default:migration-status'), { signal })
  }

  prepareDefault(retryFailed = false, signal?: AbortSignal) {
    // The flag is sent even when it is false.
    return this.client.post(this.buildPath('/default:prepare'), { retry_failed: retryFailed }, { signal })
  }

  // Workspaces

  getProjectDirectory({ after, workspaceId }: { after?: string; workspaceId?: string } = {}, signal?: AbortSignal) {
    // Members left undefined drop out of the query, so a call with workspaceId 'a' alone asks for
    // ?workspace_id=a, and one without arguments asks for the bare path.
    const query = { after, workspace_id: workspaceId }
    return this.client.get(this.#withQuery(this.buildPath('/project-directory'), query), { signal })
  }

  getWorkspaces(query?: Query) {
    // The path is the endpoint itself. Without a query, nothing follows it.
    return this.client.get(this.#withQuery(this.baseEndpoint, query))
  }

  getWorkspace(id: string) {
    return this.getResource(this.baseEndpoint, id)
  }

  createWorkspace(body: Body) {
    return this.createResource(this.baseEndpoint, body)
  }

  updateWorkspace(id: string, body: Body) {
    return this.updateResource(this.baseEndpoint, id, body)
  }

  deleteWorkspace(id: string) {
    return this.deleteResource(this.baseEndpoint, id)
  }

  updateSettings(id: string, body: Body) {
    return this.client.put(this.buildPath(`/${id}/settings`), body)
  }

  generateWorkspaceSummary(id: string) {
    // Posts an empty object, whereas addConversation posts no body.
    return this.client.post(this.buildPath(`/${id}/summary/generate`), {})
  }

  // Documents

  getDocuments(id: string, query?: Query) {
    return this.client.get(this.#withQuery(this.#documents(id), query))
  }

  uploadDocument(id: string, file: Blob, content?: string) {
    // An empty text counts like a missing one: no content field is sent.
    return this.uploadFile(this.#documents(id), file, content ? { content } : {})
  }

  batchUploadDocuments(id: string, files: readonly Blob[], autoActivate = false) {
    const form = new FormData()
    // Files are appended under one name. With set, each would replace the one before, and just the
    // last would go up.
    for (const file of files) form.append('files', file)
    form.append('auto_activate', String(autoActivate))
    return this.client.upload(`${this.#documents(id)}/batch`, form)
  }

  getDocumentTaskList(id: string) {
    return this.client.get(`${this.#documents(id)}/tasks`)
  }

  getDocumentTaskDetail(id: string, batchId: string) {
    // Same path as the whole task list, narrowed to one batch by the query. A single file's task
    // has its id in the path instead, as getFileTaskStatus shows.
    return this.client.get(this.#withQuery(`${this.#documents(id)}/tasks`, { batch_id: batchId }))
  }

  getFileTaskStatus(id: string, taskId: string) {
    return this.getTaskStatus(this.#documents(id), taskId)
  }

  deleteDocument(id: string, documentId: string) {
    return this.deleteResource(this.#documents(id), documentId)
  }

  updateDocument(id: string, documentId: string, body: Body) {
    return this.updateResource(this.#documents(id), documentId, body)
  }

  activateDocuments(id: string, body: Body) {
    return this.client.post(`${this.#documents(id)}/activate`, body)
  }

  getSchemes(id: string, forceRegenerate = false) {
    // When nothing is forced, the parameter is left out and not sent as false.
    const query = forceRegenerate ? { force_regenerate: true } : {}
    return this.client.get(this.#withQuery(`${this.#documents(id)}/schemes`, query))
  }

  attachFile(id: string, attachmentId: string) {
    // Sends no bytes, just the id of an attachment.
    return this.client.post(`${this.#documents(id)}/attachments`, { file_attachment_id: attachmentId })
  }

  // Agents

  getAgents(id: string) {
    return this.client.get(this.buildPath(`/${id}/agents`))
  }

  addAgent(id: string, agentId: string, isDefault = false) {
    // Unless the caller says otherwise, is_default goes out as false; the field is not left out.
    return this.client.post(this.buildPath(`/${id}/agents`), { agent_id: agentId, is_default: isDefault })
  }

  removeAgent(id: string, agentId: string) {
    return this.deleteResource(this.buildPath(`/${id}/agents`), agentId)
  }

  // Conversations, and what came of them

  getConversations(id: string, query?: Query) {
    return this.client.get(this.#withQuery(this.#conversations(id), query))
  }

  addConversation(id: string, conversationId: string) {
    // One conversation is named in the path. Several go in the body, through
    // batchAddConversations.
    return this.client.post(`${this.#conversations(id)}/${conversationId}/add`)
  }

  batchAddConversations(id: string, conversationIds: readonly string[]) {
    return this.client.post(`${this.#conversations(id)}/batch-add`, { conversation_ids: conversationIds })
  }

  removeConversation(id: string, conversationId: string) {
    return this.deleteResource(this.#conversations(id), conversationId)
  }

  getConversationNotes(id: string, conversationId: string, query?: Query) {
    return this.client.get(this.#withQuery(`${this.#conversations(id)}/${conversationId}/notes`, query))
  }

  getConversationArtifacts(id: string, conversationId: string, query?: ArtifactQuery) {
    const path = `${this.#conversations(id)}/${conversationId}/artifacts`
    return this.client.get(this.#withQuery(path, artifactQuery(query)))
  }

  getWorkspaceNotes(id: string, query?: Query) {
    return this.client.get(this.#withQuery(this.buildPath(`/${id}/notes`), query))
  }

  getArtifacts(id: string, query?: ArtifactQuery) {
    return this.client.get(this.#withQuery(this.buildPath(`/${id}/artifacts`), artifactQuery(query)))
  }

  getArtifactDetail(id: string, artifactId: string, type: string) {
    // The type is required here and goes into the query beside the id: 'b' and 'note' give
    // /artifacts/b?artifact_type=note.
    return this.client.get(this.#withQuery(this.buildPath(`/${id}/artifacts/${artifactId}`), { artifact_type: type }))
  }

  getToolCalls(id: string, query?: Query) {
    return this.client.get(this.#withQuery(this.buildPath(`/${id}/tool-calls`), query))
  }

  /**
   * Encodes the workspace id itself, so callers pass it raw. Encoding it beforehand would do so
   * twice.
   */
  #materials(id: string): string {
    return this.buildPath(`/${encodeURIComponent(id)}/legacy-materials`)
  }

  #documents(id: string): string {
    return this.buildPath(`/${id}/documents`)
  }

  #conversations(id: string): string {
    return this.buildPath(`/${id}/conversations`)
  }

  /**
   * Leaves the path bare when the query yields no text, be it missing, empty or made of undefined
   * members.
   */
  #withQuery(path: string, query: Query = {}): string {
    const text = this.buildQuery(query)
    return text ? `${path}?${text}` : path
  }
}

/**
 * Renames type to artifact_type and passes the paging on. Missing members become undefined and so
 * drop out: a type of 'note' with page_size 5 gives artifact_type=note&page_size=5. The default
 * lets callers hand on a query they never got.
 */
function artifactQuery({ type, page, page_size }: ArtifactQuery = {}): Query {
  return { artifact_type: type, page, page_size }
}
