/*
 * Checks once that a port can be made, packs the client, actor, device id, control plane and
 * protocol loader into one frozen object, and passes that to each operation. The methods hold
 * hardly any logic: they import the module that does the work and forward the parts with their
 * arguments. Most conversation writes are generated from the shared call table instead of being
 * written out. Streams are wrapped in a generator that waits for its reader. Besides the parts, a
 * port keeps only the promise of its protocol mapping.
 */
import type { PrincipalKind } from '@quillstead/agent-protocol/common'
import type { RuntimeServiceClient, StreamOptions } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ProductCommandAck } from '@quillstead/types/conversations'
import type {
  FileIdentity,
  FileListQuery,
  FileQueryTarget,
  FileReadQuery,
  FileReference,
} from '@quillstead/types/file-reference'
import { PRODUCT_CALLS } from '@quillstead/types/product-calls'
import { wireActor } from './contract/authority.ts'
import { decodeCursor } from './contract/cursors.ts'
import { canonicalUuid, wireId } from './contract/primitives.ts'
import { inspectRuntimeProductReadiness, type ProductMapping, validateProductProtocol } from './contract/readiness.ts'
import type { ConversationWriteMethod } from './conversation-writes.ts'
import { RuntimeProductPortError } from './port-error.ts'
import type { CommandControlPlane, PortParts, ReadOptions } from './port-parts.ts'

export { inspectRuntimeProductReadiness, RuntimeProductPortError }

export interface RuntimeProductPortOptions {
  /**
   * Null and undefined count alike for the client, the product context and the control plane:
   * either one keeps the port from being made.
   */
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
  /**
   * May be absent, as the actor of the port's options is then used. When both are given, this one
   * wins.
   */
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
export type RuntimeProductPort = ReturnType<typeof createRuntimeProductPort>

/**
 * Throws a RuntimeProductPortError when a part is missing. A malformed actor, device id or mapping
 * is also refused here, before any operation can run.
 */
export function createRuntimeProductPort(options: RuntimeProductPortOptions) {
  const { runtimeClient, productContext, controlPlane, productProtocol } = options
  const { ready, blockers } = inspectRuntimeProductReadiness(options)
  // The three extra tests repeat part of the readiness check so that the compiler knows these
  // values are present below. They also cover the case of a missing part that the check didn't
  // report, and the fallback code is for that.
  if (!ready || !runtimeClient || !productContext || !controlPlane) {
    throw new RuntimeProductPortError(blockers[0] ?? 'PRODUCT_AUTHORITY_INCOMPLETE')
  }
  // Every operation of this port shares this object, so it's frozen: no module can swap the actor
  // or the control plane for the others. The freeze is shallow and doesn't reach into the values.
  const parts: PortParts = Object.freeze({
    runtime: runtimeClient,
    committed: options.onPrivateConversationCommitted ?? (() => {}),
    actor: wireActor(productContext.actor ?? options.actor),
    deviceId: canonicalUuid(productContext.deviceId, 'INVALID_DEVICE_ID'),
    controlPlane,
    mapping: lazyMapping(productProtocol && validateProductProtocol(productProtocol)),
  })

  // The generated writes are spread first, so a method written out below would replace a generated
  // one of the same name.
  return {
    ...conversationWritesWith(parts),

    // As in the other async methods, the import is awaited inside, so a module that fails to load
    // and an argument that is refused both reach the caller as a rejected promise. Only
    // subscribeRecords can throw at the call itself.
    async createConversation(request: unknown, idempotencyKey: unknown) {
      return (await conversationWrites()).createConversation(parts, request, idempotencyKey)
    },

    async reconcileDesktopConversationProvisioning(conversationId: unknown) {
      return (await conversationWrites()).reconcileDesktopConversationProvisioning(parts, conversationId)
    },

    // These options belong to the single read and hide the port's options of the same name.
    async getConversation(conversationId: unknown, options?: ReadOptions) {
      return (await reads()).getConversation(parts, conversationId, options)
    },

    async listConversations(options: unknown) {
      return (await catalogReads()).listConversations(parts, options)
    },

    async workspaceActivity(workspaceIds: unknown) {
      return (await catalogReads()).workspaceActivity(parts, workspaceIds)
    },

    async listConversationCatalogV2(options: unknown) {
      return (await catalogReads()).listConversationCatalogV2(parts, options)
    },

    async acknowledgeConversationSeenThrough(conversationId: unknown, request: unknown) {
      return (await catalogReads()).acknowledgeConversationSeenThrough(parts, conversationId, request)
    },

    // The project id comes before the conversation id here, whereas the other methods that take a
    // conversation id beside another id put the conversation first. Both are unknown to the
    // compiler, so it won't notice a swap.
    async listProjectTasks(projectId: unknown, conversationId: unknown, options: unknown) {
      return (await catalogReads()).listProjectTasks(parts, projectId, conversationId, options)
    },

    async listCoordinationProjects(options: unknown) {
      return (await catalogReads()).listCoordinationProjects(parts, options)
    },

    async getInteraction(interactionId: unknown) {
      return (await reads()).getInteraction(parts, interactionId)
    },

    async getArtifact(artifactId: unknown) {
      return (await reads()).getArtifact(parts, artifactId)
    },

    // The types of the file methods help callers in TypeScript but are gone at run time, so they
    // prove nothing about a value that a page has sent.
    async listFiles(target: FileQueryTarget, query: FileListQuery, options?: ReadOptions) {
      return (await fileReads()).listFiles(parts, target, query, options)
    },

    async inspectFile(
      target: FileQueryTarget,
      file: FileReference | FileIdentity,
      options?: ReadOptions & { refreshReference?: boolean },
    ) {
      return (await fileReads()).inspectFile(parts, target, file, options)
    },

    async readFile(target: FileQueryTarget, query: FileReadQuery, options?: ReadOptions) {
      return (await fileReads()).readFile(parts, target, query, options)
    },

    async openFile(target: FileQueryTarget, file: FileReference, options?: ReadOptions & { includePreview?: boolean }) {
      return (await fileReads()).openFile(parts, target, file, options)
    },

    async readFileContent(target: FileQueryTarget, file: FileReference, reference: unknown, options?: ReadOptions) {
      return (await fileReads()).readFileContent(parts, target, file, reference, options)
    },

    async listArtifacts(conversationId: unknown, options?: { limit?: unknown; beforeArtifactId?: unknown }) {
      return (await reads()).listArtifacts(parts, conversationId, options)
    },

    async listResourceChildren(
      conversationId: unknown,
      options?: { parentNodeId?: unknown; includeTrashed?: unknown; offset?: unknown; limit?: unknown },
    ) {
      return (await resources()).listResourceChildren(parts, conversationId, options)
    },

    async mutateResourceNode(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
      return (await resources()).mutateResourceNode(parts, conversationId, request, idempotencyKey)
    },

    async createResourceFile(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
      return (await resources()).createResourceFile(parts, conversationId, request, idempotencyKey)
    },

    async commitResourceChangeSet(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
      return (await resources()).commitResourceChangeSet(parts, conversationId, request, idempotencyKey)
    },

    async beginFileEdit(conversationId: unknown, request: unknown, idempotencyKey: unknown) {
      return (await resources()).beginFileEdit(parts, conversationId, request, idempotencyKey)
    },

    // Takes neither a request nor an idempotency key, unlike the calls that apply, finalize or
    // abort an edit.
    async resumeFileEdit(conversationId: unknown, sessionId: unknown) {
      return (await resources()).resumeFileEdit(parts, conversationId, sessionId)
    },

    async applyFileEdits(conversationId: unknown, sessionId: unknown, request: unknown, idempotencyKey: unknown) {
      return (await resources()).applyFileEdits(parts, conversationId, sessionId, request, idempotencyKey)
    },

    async finalizeFileEdit(conversationId: unknown, sessionId: unknown, request: unknown, idempotencyKey: unknown) {
      return (await resources()).finalizeFileEdit(parts, conversationId, sessionId, request, idempotencyKey)
    },

    async abortFileEdit(conversationId: unknown, sessionId: unknown, request: unknown, idempotencyKey: unknown) {
      return (await resources()).abortFileEdit(parts, conversationId, sessionId, request, idempotencyKey)
    },

    async getConversationProjection(conversationId: unknown, preferredSnapshotId?: unknown, options?: ReadOptions) {
      return (await reads()).getConversationProjection(parts, conversationId, preferredSnapshotId, options)
    },

    async getConversationProjectionWindow(
      conversationId: unknown,
      options?: ReadOptions & { limit?: unknown; before?: unknown },
    ) {
      return (await reads()).getConversationProjectionWindow(parts, conversationId, options)
    },

    async getConversationReadBootstrap(
      conversationId: unknown,
      options?: ReadOptions & { limit?: unknown; preferredSnapshotId?: unknown },
    ) {
      return (await reads()).getConversationReadBootstrap(parts, conversationId, options)
    },

    async listRecords(conversationId: unknown, cursor: unknown, limit?: unknown, options?: ReadOptions) {
      return (await reads()).listRecords(parts, conversationId, cursor, limit, options)
    },

    /** Throws at once for a bad cursor. */
    subscribeRecords(
      conversationId: unknown,
      cursor: unknown,
      signal?: AbortSignal,
      { onConnected }: Pick<StreamOptions, 'onConnected'> = {},
    ) {
      // Runs outside any generator, and the method isn't async, so a bad id or cursor throws
      // before a stream object exists. The cursor is decoded against this id: one that was issued
      // for another conversation is refused as well.
      const id = wireId(conversationId, 'conversation id')
      const request = { actor: parts.actor, conversationId: id, cursor: decodeCursor(cursor, id.value) }
      // Only the import and the subscription are put off. The request is already in wire form by
      // then.
      return laterStream(async () => (await streams()).subscribeRecords(parts, request, { signal, onConnected }))
    },

    subscribeConversationCatalog(signal?: AbortSignal) {
      return laterStream(async () => (await streams()).subscribeConversationCatalog(parts, signal))
    },

    subscribeConversationCatalogV2(lifecycle: unknown, signal?: AbortSignal) {
      // The lifecycle is passed on untested. A wrong one therefore shows as an error with the
      // first item, not at the call as a bad cursor does.
      return laterStream(async () => (await streams()).subscribeConversationCatalogV2(parts, lifecycle, signal))
    },

    // The optional conversation id stands behind the signal, so a caller that has an id but no
    // signal must pass undefined in between.
    async readContent(reference: unknown, signal?: AbortSignal, conversationId?: unknown) {
      return (await content()).readContent(parts, reference, signal, conversationId)
    },

    async putContent(request: unknown, idempotencyKey: unknown) {
      return (await content()).putContent(parts, request, idempotencyKey)
    },
  }
}

/** What is done to a conversation takes the ids that the shared table names, then the request and its key. */
type ConversationWrites = {
  /**
   * The values are untyped and positional, so the compiler catches neither a wrong count nor
   * swapped ids.
   */
  [Operation in ConversationWriteMethod]: (...values: unknown[]) => Promise<ProductCommandAck>
}

/**
 * Makes one method for each listed command. The command's entry in PRODUCT_CALLS gives the
 * method's name first and then the names of its arguments, in the order in which callers pass
 * them.
 */
function conversationWritesWith(parts: PortParts): ConversationWrites {
  const writes = CONVERSATION_WRITES.map((command) => {
    const [operation, ...names] = PRODUCT_CALLS[command]
    return [
      operation,
      async (...values: unknown[]) => {
        // Pairs names with values by position, then takes out the request and the key by name, and
        // what is left are the ids. For retryRun(a, b, request, 'key') the ids object holds a and
        // b under the table's names. A value that wasn't passed becomes undefined, and one beyond
        // the named arguments is dropped. The table must therefore use exactly the names request
        // and idempotencyKey, or those values would end up among the ids.
        const { request, idempotencyKey, ...ids } = Object.fromEntries(
          names.map((name, index) => [name, values[index]]),
        )
        return (await conversationWrites()).writeConversation(parts, operation, ids, request, idempotencyKey)
      },
    ]
  })
  // The compiler can't follow the names through fromEntries, so the cast vouches for them. An
  // operation of ConversationWriteMethod that isn't in the list below would still type-check and
  // be undefined at run time.
  return Object.fromEntries(writes) as ConversationWrites
}

/**
 * A write gets its method on the port by being listed here. The satisfies clause turns a name that
 * PRODUCT_CALLS lacks into a compile error.
 */
const CONVERSATION_WRITES = [
  'agent_runtime_product_submit_message',
  'agent_runtime_product_edit_and_resubmit_message',
  'agent_runtime_product_retry_run',
  'agent_runtime_product_fork_conversation_context',
  'agent_runtime_product_activate_context_branch',
  'agent_runtime_product_retract_message',
  'agent_runtime_product_respond_interaction',
  'agent_runtime_product_cancel_interaction',
  'agent_runtime_product_enqueue_run_control',
  'agent_runtime_product_resume_run',
  'agent_runtime_product_cancel_run',
  'agent_runtime_product_archive_conversation',
  'agent_runtime_product_set_conversation_title',
] as const satisfies (keyof typeof PRODUCT_CALLS)[]

/** Nothing is opened before the first item is asked for. */
async function* laterStream<Item>(open: () => Promise<AsyncIterable<Item>>): AsyncGenerator<Item> {
  // Runs at the first next(), so a reader who leaves before that opens nothing. The yield* also
  // passes return() on to the inner stream, which is how breaking out of a loop reaches the
  // device.
  yield* await open()
}

/**
 * The runtime evaluates an imported module once and then hands out the same one, so ports made
 * anew for each command share the loaded code.
 */
const conversationWrites = () => import('./conversation-writes.ts')
const reads = () => import('./reads.ts')
const catalogReads = () => import('./catalog-reads.ts')
const fileReads = () => import('./file-reads.ts')
const resources = () => import('./resources.ts')
const streams = () => import('./streams.ts')
const content = () => import('./content.ts')

/** A mapping that couldn't be loaded stays so for this port. */
function lazyMapping(given: ProductMapping | undefined): () => Promise<ProductMapping> {
  // A given mapping was validated by the caller of this function, so it's only wrapped to look
  // like a loaded one.
  let mapping = given && Promise.resolve(given)
  // Stores the promise and not its result, so operations that start together wait for one load.
  // The imported module goes through the same validation as a given mapping.
  return () => (mapping ??= import('@quillstead/agent-runtime-product-client/shell').then(validateProductProtocol))
}
