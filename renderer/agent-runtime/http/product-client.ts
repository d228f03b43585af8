/*
 * Builds the client for the cloud runtime out of smaller parts that share one command sender, one
 * data access and one content store. Commands go out as posts, while projections and records are
 * fetched through the data access, which also tells under which access they came. These reads
 * decode the bytes and check the result against that access before they return it. Submitted texts
 * and the contents that a bootstrap brings along are put into the content store, from which
 * contents are later read.
 */
import {
  decodeConversationReadBootstrapWithChecksum,
  decodeProjectionWindowWithChecksum,
  decodeProjectionWithChecksum,
  decodeRecordPage,
  validateWorkspaceActivity,
} from '@quillstead/agent-runtime-product-client/page'
import type {
  AgentRuntimeProductPort,
  ContentPort,
  ConversationPort,
  ReadOptions,
  RecordPort,
} from '@quillstead/types/product-port'
import type { ContentRef, ProductRecord } from '@quillstead/types/product-record'
import type { WorkspaceActivityPage } from '@quillstead/types/workspace-activity'
import {
  assertAuthority,
  assertBootstrapAuthority,
  assertRecordAuthority,
  assertSnapshotAuthority,
} from './authority-checks.ts'
import { type BrowserProviderAccess, issueBrowserProviderAccess } from './browser-provider.ts'
import { createProductCommands, type ProductCommandTransport } from './command-transport.ts'
import { ContentStore, type HttpContentAuthority } from './content-store.ts'
import { type ContentReply, uploadContentBytes } from './content-upload.ts'
import { verifyContentResponse } from './content-verification.ts'
import { type ConversationCommands, createConversationCommands } from './conversation-commands.ts'
import { RuntimeDataAccess } from './data-access.ts'
import { throwRuntimeHttpError } from './error-replies.ts'
import type { SubscriptionLifecycle } from './host-lifecycle.ts'
import { readWithIdleDeadline } from './idle-deadline.ts'
import { createLiveStreams, type LiveStreams } from './live-streams.ts'
import { createProductFilePort, type HttpFilePort, type ServiceFetch } from './product-file-port.ts'
import { addressOf, queryOf } from './service-paths.ts'
import type { StreamLogger } from './sse-reader.ts'
import {
  createWorkspaceFileEdits,
  fetchWorkspaceFileVersionContent,
  type ResolveDataEdgeUrl,
  withKey,
  type WorkspaceFileEdits,
} from './workspace-files.ts'
import { createWorkspaceResources, type WorkspaceResources } from './workspace-resources.ts'

export interface ProductClientOptions {
  /** For JSON below the root of the product's API. */
  commandTransport: ProductCommandTransport
  /** For addresses of the data edge. */
  dataFetch: ServiceFetch
  /** For paths below the root, on behalf of the user: the catalog's streams and files need it. */
  catalogFetch?: ServiceFetch
  /** Where the data edge is reached that a ticket names; there, without it. */
  resolveDataEdgeUrl?: ResolveDataEdgeUrl
  /** Without it, streams always run. */
  subscriptionLifecycle?: SubscriptionLifecycle
  logger?: StreamLogger
}

/** The agent runtime of the product's cloud. Takes the place of the one on this device wherever a page has none. */
export interface AgentRuntimeProductClient
  extends
    Omit<AgentRuntimeProductPort, keyof (ConversationCommands & LiveStreams & CloudContent) | 'files'>,
    ConversationCommands,
    LiveStreams,
    WorkspaceResources,
    CloudContent {
  /**
   * The port's own `files` is omitted above, so that this wider type, which can also prepare
   * archived files, takes its place.
   */
  readonly files: HttpFilePort
  readonly workspaceFileEdits: WorkspaceFileEdits
  workspaceActivity(workspaceIds: Iterable<string>): Promise<WorkspaceActivityPage>
  issueBrowserProviderAccess(browserSessionId?: string): Promise<BrowserProviderAccess>
  /** Gets the conversation's data ticket, so that the first read doesn't have to wait for it. */
  prepareConversationReadAccess(conversationId: string, options?: ReadOptions): Promise<void>
  /** Gets another one for whoever goes on from an older place in the ledger. */
  prepareCursorRecoveryTransport(authority: CursorRecoveryAuthority): Promise<void>
}

interface CloudContent {
  putContentBytes(bytes: Uint8Array, mediaType: string, uploadKey: string, signal?: AbortSignal): Promise<ContentReply>
  /** Makes contents of files that the service has for other reasons. */
  importContent(conversationId: string, fileIds: readonly string[], idempotencyKey: string): Promise<unknown>
  attachContent(conversationId: string, contents: readonly unknown[], idempotencyKey: string): Promise<unknown>
  bindContent(request: ProductRecord & object, idempotencyKey: string): Promise<unknown>
  readContent(
    reference: ContentRef,
    signal: AbortSignal | undefined,
    conversationId: string,
    authority?: HttpContentAuthority,
  ): Promise<Uint8Array>
  /**
   * These two types are taken from the store, so that a change of its signatures shows up here
   * when compiling.
   */
  retainContent: ContentStore['retainContent']
  warmContent: ContentStore['warmContent']
  readWorkspaceFileContent(
    workspaceId: string,
    artifactId: string,
    versionId: string,
    content: ContentRef,
    signal?: AbortSignal,
  ): Promise<Uint8Array>
}

/**
 * What the caller already knows about the ledger that it goes on reading; the renewed ticket is
 * compared with it.
 */
export interface CursorRecoveryAuthority {
  tenantId: string
  conversationId: string
  homeEpoch: string
}

const PROTOBUF = 'application/vnd.quillstead.agent.v1+protobuf'
/**
 * Neither type has a q value, so both versions are equally welcome and the decoder has to cope
 * with either.
 */
const BOOTSTRAP =
  'application/vnd.quillstead.agent.bootstrap.v2+protobuf, application/vnd.quillstead.agent.bootstrap.v1+protobuf'

export function createAgentRuntimeProductClient(options: ProductClientOptions): AgentRuntimeProductClient {
  const { dataFetch, catalogFetch, subscriptionLifecycle: lifecycle, logger = SILENT_LOGGER } = options
  const { resolveDataEdgeUrl = (url) => url } = options
  const commands = createProductCommands(options.commandTransport)
  const { post } = commands
  const conversations = createConversationCommands(commands)
  const dataAccess = new RuntimeDataAccess({
    commands,
    dataFetch,
    resolveDataEdgeUrl,
    // `contents` is declared only after this call, because the store needs the data access in
    // turn. The callback must therefore not run during construction: reading the constant before
    // it is set throws a ReferenceError.
    onUnavailable: (conversationId) => contents.clearConversation(conversationId),
  })
  const contents = new ContentStore(dataAccess, logger)

  // Shared by the three projection reads. It resolves to the bytes together with the access under
  // which they were fetched, and the label names the read when the reply is a failure.
  function readData(conversationId: string, path: string, { accept, label }: DataRead, signal?: AbortSignal) {
    // Only the id goes through the encoding of addressOf; the path is appended afterwards, because
    // its question mark and separators must survive. The id "a/b" with "/projection" gives
    // "/conversations/a%2Fb/projection".
    const address = addressOf('/conversations/{id}', conversationId) + path
    // The caller's signal goes to the helper, and the request listens to the one that the helper
    // hands in. With the caller's signal on the request, an abort by the helper wouldn't reach it.
    return readWithIdleDeadline(
      (ownSignal) => dataAccess.fetch(conversationId, address, { headers: { Accept: accept }, signal: ownSignal }),
      (response) => throwRuntimeHttpError(response, label),
      signal,
    )
  }

  const reads: Pick<ConversationPort, ProjectionRead> & Pick<RecordPort, 'listRecords'> = {
    async getConversationProjection(id, preferredSnapshotId, { signal } = {}) {
      // Without a preferred snapshot the query is empty and the path stays "/projection", with no
      // question mark.
      const path = `/projection${queryOf({ preferred_snapshot_id: preferredSnapshotId })}`
      const { bytes, access } = await readData(id, path, PROJECTION, signal)
      const projection = await decodeProjectionWithChecksum(bytes)
      // Compares with the access from this very fetch; a ticket asked for now might already be
      // another one.
      assertSnapshotAuthority(projection, access)
      return projection
    },
    async getConversationProjectionWindow(id, { signal, limit = 40, before } = {}) {
      // Called without options this gives "/projection-window?limit=40", since an undefined
      // `before` is left out of the query.
      const path = `/projection-window${queryOf({ limit, before })}`
      const { bytes, access } = await readData(id, path, WINDOW, signal)
      const window = await decodeProjectionWindowWithChecksum(bytes)
      assertSnapshotAuthority(window.projection, access)
      return window
    },
    async getConversationReadBootstrap(id, { signal, limit = 40, preferredSnapshotId } = {}) {
      const path = `/bootstrap${queryOf({ limit, preferred_snapshot_id: preferredSnapshotId })}`
      const { bytes, access } = await readData(id, path, OPENING, signal)
      const bootstrap = await decodeConversationReadBootstrapWithChecksum(bytes)
      assertSnapshotAuthority(bootstrap.projection, access)
      assertBootstrapAuthority(bootstrap.conversation, access)
      // Comes after both checks on purpose: a bootstrap that fails one of them throws before any
      // of its contents reach the store. A missing list counts as an empty one.
      contents.receive(id, bootstrap.hydrated_content ?? [])
      return bootstrap
    },
    async listRecords(id, cursor, limit = 1000, { signal } = {}) {
      const path = addressOf('/conversations/{id}/records', id) + queryOf({ cursor, limit })
      // Record pages don't go through readData, so the caller's signal is given to the fetch
      // itself, and the body is read as a whole below.
      const { response, access } = await dataAccess.fetch(id, path, { headers: { Accept: PROTOBUF }, signal })
      // Has to be awaited before the body is decoded, since a failure reply holds no record page.
      await throwRuntimeHttpError(response, 'Agent Runtime Record Tail')
      const page = decodeRecordPage(new Uint8Array(await response.arrayBuffer()))
      // One record that fails the check rejects the whole page; nothing is filtered out silently,
      // which would leave the caller with a gap in the ledger. A page without records passes.
      for (const record of page.records) assertRecordAuthority(record, access)
      return page
    },
  }

  const content: CloudContent & Pick<ContentPort, 'putContent'> = {
    putContent: (request, key) => post('/v1/chat/content', request, withKey(key)),
    putContentBytes: async (bytes, mediaType, uploadKey, signal) =>
      (await uploadContentBytes(commands, bytes, mediaType, uploadKey, signal)).response,
    importContent: (conversation_id, file_ids, key) =>
      post('/v1/chat/content:import', { conversation_id, file_ids }, withKey(key)),
    // The parameter is called `attached` because `contents` would hide the content store of the
    // enclosing function.
    attachContent: (conversation_id, attached, key) =>
      post('/v1/chat/content:attach', { conversation_id, contents: attached }, withKey(key)),
    bindContent: (request, key) => post('/v1/chat/content:bind', request, withKey(key)),
    readContent: (reference, signal, conversationId, authority) =>
      contents.readContent(reference, signal, conversationId, authority),
    retainContent: (references, conversationId) => contents.retainContent(references, conversationId),
    warmContent: (references, conversationId, authority) => contents.warmContent(references, conversationId, authority),
    // Goes past both the conversation's data access and the content store: a file version is
    // addressed by workspace, artifact and version. The response is therefore checked against the
    // reference right here.
    async readWorkspaceFileContent(workspaceId, artifactId, versionId, reference, signal) {
      const version = { workspaceId, artifactId, versionId, content: reference }
      const response = await fetchWorkspaceFileVersionContent(commands, dataFetch, resolveDataEdgeUrl, version, signal)
      return verifyContentResponse(response, reference)
    },
  }

  // The order matters. The two submitting methods below replace those that come with the
  // conversation commands; placed before that spread, they would be overwritten and no submitted
  // text would be remembered.
  return {
    ...conversations,
    ...reads,
    ...content,
    ...createWorkspaceResources(commands),
    ...createLiveStreams({ dataAccess, catalogFetch, lifecycle, logger }),
    files: createProductFilePort(commands, catalogFetch),
    workspaceFileEdits: createWorkspaceFileEdits(commands),
    submitMessage(conversationId, request, key) {
      // Stored before the request leaves, so that the text is already there if the conversation
      // refers to it before the reply has arrived.
      contents.rememberSubmittedText(conversationId, request)
      return conversations.submitMessage(conversationId, request, key)
    },
    editAndResubmitMessage(conversationId, messageId, request, key) {
      // The id of the edited message goes only to the command; the store gets the new request,
      // just as for a first submission.
      contents.rememberSubmittedText(conversationId, request)
      return conversations.editAndResubmitMessage(conversationId, messageId, request, key)
    },
    async workspaceActivity(workspaceIds) {
      // The ids are needed twice, for the request and for checking the reply, but an iterable such
      // as a generator can be run through only once.
      const ids = [...workspaceIds]
      return validateWorkspaceActivity(await post('/v1/chat/workspace-activity', { workspace_ids: ids }), ids)
    },
    issueBrowserProviderAccess: (sessionId) => issueBrowserProviderAccess(commands, sessionId),
    async prepareConversationReadAccess(conversationId, { signal } = {}) {
      await dataAccess.ticket(conversationId, signal)
    },
    async prepareCursorRecoveryTransport({ tenantId, conversationId, homeEpoch }) {
      const ticket = await dataAccess.renew(conversationId)
      // The tenant must match exactly, while a ticket that names no home epoch passes. With "e1"
      // expected, a ticket with "e1" or without any is accepted and one with "e2" is refused.
      assertAuthority(
        ticket.tenant_id === tenantId && (!ticket.home_epoch || ticket.home_epoch === homeEpoch),
        'Agent Runtime refreshed transport disagrees with cursor recovery authority',
      )
    },
  }
}

/**
 * Set when the module is evaluated, after the function that uses it as a default, so a client
 * can't be created before that.
 */
const SILENT_LOGGER: StreamLogger = { warn: () => {} }

/**
 * Cuts the reads out of the conversation port; a name added here must also be implemented in
 * `reads`, or it won't compile.
 */
type ProjectionRead = 'getConversationProjection' | 'getConversationProjectionWindow' | 'getConversationReadBootstrap'

interface DataRead {
  accept: string
  /** In the log. */
  label: string
}

const PROJECTION: DataRead = { accept: PROTOBUF, label: 'Agent Runtime Projection' }
const WINDOW: DataRead = { accept: PROTOBUF, label: 'Agent Runtime Projection Window' }
const OPENING: DataRead = { accept: BOOTSTRAP, label: 'Agent Runtime Conversation Bootstrap' }
