import type { PrincipalKind } from '@quillstead/agent-protocol/common'
import type { RuntimeServiceClient, StreamOptions } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type {
  FileIdentity,
  FileListQuery,
  FileQueryTarget,
  FileReadQuery,
  FileReference,
} from '@quillstead/types/file-reference'
import { wireActor } from './contract/authority.ts'
import { decodeCursor } from './contract/cursors.ts'
import { canonicalUuid, wireId } from './contract/primitives.ts'
import { inspectRuntimeProductReadiness, type ProductMapping, validateProductProtocol } from './contract/readiness.ts'
import type { ConversationWriteMethod, WriteIds } from './conversation-writes.ts'
import { RuntimeProductPortError } from './port-error.ts'
import type { CommandControlPlane, PortParts, ReadOptions } from './port-parts.ts'

export { inspectRuntimeProductReadiness, RuntimeProductPortError }

export interface RuntimeProductPortOptions {
  runtimeClient?: RuntimeServiceClient | null
  productContext?: ProductContext | null
  /** These two stand in for what the product context lacks. */
  actor?: unknown
  authority?: { executionGrantTrustRoot?: unknown; modelCredentialBinding?: unknown } | null
  controlPlane?: CommandControlPlane | null
  /** Loaded by the port itself unless given. */
  productProtocol?: ProductMapping
  /** Told of each private conversation that the device has created. */
  onPrivateConversationCommitted?: (conversationId: string) => void
}

/** For whom the device works, and what it may do. */
interface ProductContext {
  deviceId: string
  actor?: { tenantId: string; principalId: string; principalKind?: PrincipalKind }
  executionGrantTrustRoot?: object
  osVaultModelCredentialBinding?: object
}

/**
 * The shell's one road to conversations, their content and their resources on the agent device. It speaks product
 * records. Each write is prepared by the control plane as a signed command, compared with the request, and only then
 * carried out. Arguments that come from pages are tested here, whatever their type.
 *
 * A port is cheap and made anew for each command. The protocol's code is large, so it's loaded by the first operation.
 */
export class RuntimeProductPort {
  readonly #parts: PortParts

  constructor(options: RuntimeProductPortOptions) {
    const { runtimeClient, productContext, controlPlane, productProtocol } = options
    const { ready, blockers } = inspectRuntimeProductReadiness(options)
    if (!ready || !runtimeClient || !productContext || !controlPlane) {
      throw new RuntimeProductPortError(blockers[0] ?? 'PRODUCT_AUTHORITY_INCOMPLETE')
    }
    this.#parts = Object.freeze({
      runtime: runtimeClient,
      committed: options.onPrivateConversationCommitted ?? (() => {}),
      actor: wireActor(productContext.actor ?? options.actor),
      deviceId: canonicalUuid(productContext.deviceId, 'INVALID_DEVICE_ID'),
      controlPlane,
      mapping: lazyMapping(productProtocol && validateProductProtocol(productProtocol)),
    })
  }

  async createConversation(request: unknown, idempotencyKey: unknown) {
    return (await conversationWrites()).createConversation(this.#parts, request, idempotencyKey)
  }

  async reconcileDesktopConversationProvisioning(conversationId: unknown) {
    return (await conversationWrites()).reconcileDesktopConversationProvisioning(this.#parts, conversationId)
  }

  async getConversation(conversationId: unknown, options?: ReadOptions) {
    return (await reads()).getConversation(this.#parts, conversationId, options)
  }

  async listConversations(options: unknown) {
    return (await catalogReads()).listConversations(this.#parts, options)
  }

  async workspaceActivity(workspaceIds: unknown) {
    return (await catalogReads()).workspaceActivity(this.#parts, workspaceIds)
  }

  async listConversationCatalogV2(options: unknown) {
    return (await catalogReads()).listConversationCatalogV2(this.#parts, options)
  }

  async acknowledgeConversationSeenThrough(conversationId: unknown, request: unknown) {
    return (await catalogReads()).acknowledgeConversationSeenThrough(this.#parts, conversationId, request)
  }

  async listProjectTasks(projectId: unknown, conversationId: unknown, options: unknown) {
    return (await catalogReads()).listProjectTasks(this.#parts, projectId, conversationId, options)
  }

  async listCoordinationProjects(options: unknown) {
    return (await catalogReads()).listCoordinationProjects(this.#parts, options)
  }

  submitMessage(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('submitMessage', { conversationId }, request, idempotencyKey)
  }

  editAndResubmitMessage(conversationId: unknown, targetMessageId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('editAndResubmitMessage', { conversationId, targetMessageId }, request, idempotencyKey)
  }

  retryRun(conversationId: unknown, sourceRunId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('retryRun', { conversationId, sourceRunId }, request, idempotencyKey)
  }

  forkConversationContext(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('forkConversationContext', { conversationId }, request, idempotencyKey)
  }

  activateContextBranch(conversationId: unknown, branchId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('activateContextBranch', { conversationId, branchId }, request, idempotencyKey)
  }

  retractMessage(conversationId: unknown, messageId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('retractMessage', { conversationId, messageId }, request, idempotencyKey)
  }

  respondInteraction(interactionId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('respondInteraction', { interactionId }, request, idempotencyKey)
  }

  cancelInteraction(interactionId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('cancelInteraction', { interactionId }, request, idempotencyKey)
  }

  async getInteraction(interactionId: unknown) {
    return (await reads()).getInteraction(this.#parts, interactionId)
  }

  async getArtifact(artifactId: unknown) {
    return (await reads()).getArtifact(this.#parts, artifactId)
  }

  async listFiles(target: FileQueryTarget, query: FileListQuery, options?: ReadOptions) {
    return (await fileReads()).listFiles(this.#parts, target, query, options)
  }

  async inspectFile(
    target: FileQueryTarget,
    file: FileReference | FileIdentity,
    options?: ReadOptions & { refreshReference?: boolean },
  ) {
    return (await fileReads()).inspectFile(this.#parts, target, file, options)
  }

  async readFile(target: FileQueryTarget, query: FileReadQuery, options?: ReadOptions) {
    return (await fileReads()).readFile(this.#parts, target, query, options)
  }

  async openFile(target: FileQueryTarget, file: FileReference, options?: ReadOptions & { includePreview?: boolean }) {
    return (await fileReads()).openFile(this.#parts, target, file, options)
  }

  async readFileContent(target: FileQueryTarget, file: FileReference, reference: unknown, options?: ReadOptions) {
    return (await fileReads()).readFileContent(this.#parts, target, file, reference, options)
  }

  async listArtifacts(conversationId: unknown, options?: { limit?: unknown; beforeArtifactId?: unknown }) {
    return (await reads()).listArtifacts(this.#parts, conversationId, options)
  }

  async listResourceChildren(
    conversationId: unknown,
    options?: { parentNodeId?: unknown; includeTrashed?: unknown; offset?: unknown; limit?: unknown },
  ) {
    return (await resources()).listResourceChildren(this.#parts, conversationId, options)
  }

  async mutateResourceNode(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return (await resources()).mutateResourceNode(this.#parts, conversationId, request, idempotencyKey)
  }

  async createResourceFile(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return (await resources()).createResourceFile(this.#parts, conversationId, request, idempotencyKey)
  }

  async commitResourceChangeSet(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return (await resources()).commitResourceChangeSet(this.#parts, conversationId, request, idempotencyKey)
  }

  async beginFileEdit(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return (await resources()).beginFileEdit(this.#parts, conversationId, request, idempotencyKey)
  }

  async resumeFileEdit(conversationId: unknown, sessionId: unknown) {
    return (await resources()).resumeFileEdit(this.#parts, conversationId, sessionId)
  }

  async applyFileEdits(conversationId: unknown, sessionId: unknown, request: unknown, idempotencyKey: unknown) {
    return (await resources()).applyFileEdits(this.#parts, conversationId, sessionId, request, idempotencyKey)
  }

  async finalizeFileEdit(conversationId: unknown, sessionId: unknown, request: unknown, idempotencyKey: unknown) {
    return (await resources()).finalizeFileEdit(this.#parts, conversationId, sessionId, request, idempotencyKey)
  }

  async abortFileEdit(conversationId: unknown, sessionId: unknown, request: unknown, idempotencyKey: unknown) {
    return (await resources()).abortFileEdit(this.#parts, conversationId, sessionId, request, idempotencyKey)
  }

  enqueueRunControl(runId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('enqueueRunControl', { runId }, request, idempotencyKey)
  }

  resumeRun(runId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('resumeRun', { runId }, request, idempotencyKey)
  }

  cancelRun(runId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('cancelRun', { runId }, request, idempotencyKey)
  }

  archiveConversation(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('archiveConversation', { conversationId }, request, idempotencyKey)
  }

  setConversationTitle(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
    return this.#write('setConversationTitle', { conversationId }, request, idempotencyKey)
  }

  async getConversationProjection(conversationId: unknown, preferredSnapshotId?: unknown, options?: ReadOptions) {
    return (await reads()).getConversationProjection(this.#parts, conversationId, preferredSnapshotId, options)
  }

  async getConversationProjectionWindow(
    conversationId: unknown,
    options?: ReadOptions & { limit?: unknown; before?: unknown },
  ) {
    return (await reads()).getConversationProjectionWindow(this.#parts, conversationId, options)
  }

  async getConversationReadBootstrap(
    conversationId: unknown,
    options?: ReadOptions & { limit?: unknown; preferredSnapshotId?: unknown },
  ) {
    return (await reads()).getConversationReadBootstrap(this.#parts, conversationId, options)
  }

  async listRecords(conversationId: unknown, cursor: unknown, limit?: unknown, options?: ReadOptions) {
    return (await reads()).listRecords(this.#parts, conversationId, cursor, limit, options)
  }

  /** Throws at once for a bad cursor. */
  subscribeRecords(
    conversationId: unknown,
    cursor: unknown,
    signal?: AbortSignal,
    { onConnected }: Pick<StreamOptions, 'onConnected'> = {},
  ) {
    const id = wireId(conversationId, 'conversation id')
    const request = { actor: this.#parts.actor, conversationId: id, cursor: decodeCursor(cursor, id.value) }
    return this.#stream(async () => (await streams()).subscribeRecords(this.#parts, request, { signal, onConnected }))
  }

  subscribeConversationCatalog(signal?: AbortSignal) {
    return this.#stream(async () => (await streams()).subscribeConversationCatalog(this.#parts, signal))
  }

  subscribeConversationCatalogV2(lifecycle: unknown, signal?: AbortSignal) {
    return this.#stream(async () => (await streams()).subscribeConversationCatalogV2(this.#parts, lifecycle, signal))
  }

  async readContent(reference: unknown, signal?: AbortSignal, conversationId?: unknown) {
    return (await content()).readContent(this.#parts, reference, signal, conversationId)
  }

  async putContent(request: unknown, idempotencyKey: unknown) {
    return (await content()).putContent(this.#parts, request, idempotencyKey)
  }

  async #write(method: ConversationWriteMethod, ids: WriteIds, request: unknown, idempotencyKey: unknown) {
    return (await conversationWrites()).writeConversation(this.#parts, method, ids, request, idempotencyKey)
  }

  /** Nothing is opened before the first item is asked for. */
  async *#stream<Item>(open: () => Promise<AsyncIterable<Item>>): AsyncGenerator<Item> {
    yield* await open()
  }
}

const conversationWrites = () => import('./conversation-writes.ts')
const reads = () => import('./reads.ts')
const catalogReads = () => import('./catalog-reads.ts')
const fileReads = () => import('./file-reads.ts')
const resources = () => import('./resources.ts')
const streams = () => import('./streams.ts')
const content = () => import('./content.ts')

/** A mapping that couldn't be loaded stays so for this port. */
function lazyMapping(given: ProductMapping | undefined): () => Promise<ProductMapping> {
  let mapping = given && Promise.resolve(given)
  return () => (mapping ??= import('@quillstead/agent-runtime-product-client/shell').then(validateProductProtocol))
}
