/*
 * Declares, as types alone, the commands by which pages reach the agent: a member's name is the
 * command, its parameter the payload and its return type the answer. `AgentCommands` joins the
 * groups into one flat set of names, from which `PayloadOf` and `AnswerOf` read both sides.
 * Answers stand here without the promise through which they arrive. These commands aren't part of
 * `RegistryCommands`, so `ReplyTo` adds no `CommandErrorResult` to them. Payloads are put together
 * from the small shapes at the end, and many answers are derived from the ports, so changing a
 * port changes the command too.
 */
import type { AgentRuntimeDeviceStatus, DesktopAgentRuntimeSession, ProductReadiness } from '../agent-runtime-device.ts'
import type { ArtifactMaterialization, ArtifactPublicationDescriptor, ArtifactPublicationSource } from '../artifacts.ts'
import type { ConversationLifecycle } from '../conversations.ts'
import type { ProductCapabilitySelection, ProductSurfaceActivation, ProductSurfaceContext } from '../device-surfaces.ts'
import type { FileIdentity, FileListQuery, FileQueryTarget, FileReadQuery, FileReference } from '../file-reference.ts'
import type { AgentRuntimeProductPort } from '../product-port.ts'
import type { ProductFilePort } from '../product-file-port.ts'
import type { ContentRef } from '../product-record.ts'
import type { ProductCallCommands } from '../product-calls.ts'
import type { LocalOpenMethod } from '../workspace-files.ts'
import type { DeviceServiceCommands, RequestOf } from './device-services.ts'

/** Everything that concerns the agent. What goes wrong rejects. */
export interface AgentCommands
  extends
    DeviceCommands,
    ProductCallCommands,
    ProductReadCommands,
    SubscriptionCommands,
    ArtifactCommands,
    SurfaceCommands,
    HostedClientCommands,
    DeviceServiceCommands {}

/**
 * Starting, stopping, retiring and detaching all answer the status, so a page needn't ask for it
 * afterwards.
 */
interface DeviceCommands {
  /** Makes the device work for the session's account. */
  agent_runtime_device_start(session: DesktopAgentRuntimeSession): AgentRuntimeDeviceStatus
  /**
   * Without a parameter `PayloadOf` is the empty tuple, so a page sends the name alone.
   */
  agent_runtime_device_status(): AgentRuntimeDeviceStatus
  agent_runtime_device_stop(): AgentRuntimeDeviceStatus
  /** Ends it for good. */
  agent_runtime_device_retire(): AgentRuntimeDeviceStatus
  /** Lets go of the device, which goes on with what it does. */
  agent_runtime_device_detach(): AgentRuntimeDeviceStatus
  agent_runtime_device_diagnostics(): object
  /** Has the system ask the user whether the device may open its vault. */
  agent_runtime_device_authorize_vault(session: DesktopAgentRuntimeSession): void
  agent_runtime_device_cancel_vault_authorization(): void
  agent_runtime_product_readiness(): ProductReadiness
  /**
   * A page begins without `after` and then passes on the `nextAfter` of the page before. As
   * `after` takes no null, a null there has to end the loop.
   */
  agent_runtime_product_project_directory(payload: { after?: string; workspaceId?: string }): LocalProjectDirectoryPage
}

/** Who names a read can end it. */
export interface ProductReadCommands {
  /**
   * The answer is what the port's `getConversation` resolves to. The id from `Read` may be left
   * out, but then nothing names this read for `agent_runtime_product_cancel_read`.
   */
  agent_runtime_product_get_conversation(payload: Conversation & Read): Answer<'getConversation'>
  agent_runtime_product_get_projection(
    payload: Conversation & Read & { preferredSnapshotId?: string },
  ): Answer<'getConversationProjection'>
  agent_runtime_product_get_projection_window(
    payload: Conversation & Read & { options: object },
  ): Answer<'getConversationProjectionWindow'>
  agent_runtime_product_get_read_bootstrap(
    payload: Conversation & Read & { options: object },
  ): Answer<'getConversationReadBootstrap'>
  agent_runtime_product_list_records(
    payload: Conversation & Read & { cursor: string; limit?: number },
  ): Answer<'listRecords'>
  /**
   * Answers bare bytes and not a type taken from a port. The conversation is optional here, while
   * the reads above require it.
   */
  agent_runtime_product_read_content(payload: Read & { reference: ContentRef; conversationId?: string }): Uint8Array

  /**
   * File reads name a `target` where the reads above name a conversation.
   */
  agent_runtime_product_list_files(payload: Files & { query: FileListQuery }): FileAnswer<'listFiles'>
  agent_runtime_product_inspect_file(
    payload: Files & { file: FileReference | FileIdentity; refreshReference?: boolean },
  ): FileAnswer<'inspectFile'>
  agent_runtime_product_read_file(payload: Files & { query: FileReadQuery }): FileAnswer<'readFile'>
  agent_runtime_product_open_file(
    payload: Files & { file: FileReference; includePreview?: boolean },
  ): FileAnswer<'openFile'>
  agent_runtime_product_read_file_content(payload: Files & { file: FileReference; reference: ContentRef }): Uint8Array

  /**
   * Takes the `readRequestId` that the page itself sent along with the read. There it is optional,
   * here it is required.
   */
  agent_runtime_product_cancel_read(payload: { readRequestId: string }): void
}

/** A page first takes a subscription and then activates it, so that it knows the id before the first event comes. */
export interface SubscriptionCommands {
  /**
   * Answers just the id, which then goes to the activation and at last to the unsubscription of
   * the same family.
   */
  agent_runtime_product_subscribe_records(payload: Conversation & { cursor: string }): Subscription
  agent_runtime_product_activate_records_subscription(payload: Subscription): Subscription
  agent_runtime_product_unsubscribe_records(payload: Subscription): Subscription
  agent_runtime_product_subscribe_conversation_catalog(): Subscription
  /**
   * Differs from the catalog command above in that it takes a lifecycle. Both answer a
   * `Subscription`, and there is one activation and one unsubscription for catalogs.
   */
  agent_runtime_product_subscribe_conversation_catalog_v2(payload: { lifecycle: ConversationLifecycle }): Subscription
  agent_runtime_product_activate_conversation_catalog_subscription(payload: Subscription): Subscription
  agent_runtime_product_unsubscribe_conversation_catalog(payload: Subscription): Subscription
  /**
   * Stands here and not in `McpCommands`, since it goes through the same steps as the other
   * subscriptions.
   */
  agent_runtime_mcp_watch(payload: { name: string }): Subscription
  agent_runtime_mcp_activate_watch(payload: Subscription): Subscription
  agent_runtime_mcp_unwatch(payload: Subscription): Subscription
}

/** Artifacts as files: to be opened by the user or uploaded by the page. */
interface ArtifactCommands {
  agent_runtime_product_materialize_artifact(payload: Artifact): ArtifactMaterialization
  agent_runtime_product_list_artifact_open_methods(payload: Artifact): LocalOpenMethod[]
  agent_runtime_product_open_artifact(payload: Artifact & { method?: LocalOpenMethod }): ArtifactMaterialization
  agent_runtime_product_reveal_artifact(payload: Artifact): ArtifactMaterialization
  agent_runtime_product_export_artifact(
    payload: Artifact & { destinationDir: string },
  ): ArtifactMaterialization & { exportedPath: string }

  agent_runtime_product_get_artifact_publication_source(payload: Artifact): ArtifactPublicationSource
  /**
   * `expectedVersionId` is required, so a page must say which version it means and can't just ask
   * for the artifact.
   */
  agent_runtime_product_prepare_artifact_publication(
    payload: Artifact & { expectedVersionId: string },
  ): ArtifactPublicationDescriptor
  /**
   * Reading and releasing take a handle and no longer the artifact, so a page has to keep the
   * handle until it has released it.
   */
  agent_runtime_product_read_artifact_publication_part(payload: { handle: string; offset: number; length: number }): {
    bytes: Uint8Array
    sha256: string
  }
  agent_runtime_product_release_artifact_publication(payload: { handle: string }): void
}

/** Pages tell what they show and choose. Only the agent asks for the surfaces. */
interface SurfaceCommands {
  agent_runtime_product_surface_publish(payload: { context: ProductSurfaceContext }): { published: true }
  /**
   * Takes its two fields at the top level of the payload, while publishing wraps the whole surface
   * in `context`.
   */
  agent_runtime_product_surface_clear(payload: Pick<ProductSurfaceContext, 'conversationId' | 'publicationId'>): {
    cleared: boolean
  }
  agent_runtime_product_surface_get(payload: Conversation): ProductSurfaceContext | null
  agent_runtime_product_surface_ensure_browser(
    payload: Omit<ProductSurfaceActivation, 'kind' | 'requestId'>,
  ): ProductSurfaceContext
  agent_runtime_product_capability_selection_set(payload: ProductCapabilitySelection): ProductCapabilitySelection
  agent_runtime_product_capability_selection_get(payload: Conversation): ProductCapabilitySelection
}

/** The page's client of shared projects, and the files of theirs that the user saves. */
interface HostedClientCommands {
  agent_runtime_hosted_client_open(): object
  agent_runtime_hosted_client_status(payload: Connection): object
  /**
   * The request has the shape of the device service's own `hostedProjectExecute`, so it follows
   * changes of that Protobuf message.
   */
  agent_runtime_hosted_client_execute(payload: Connection & { request: RequestOf<'hostedProjectExecute'> }): object
  agent_runtime_hosted_client_receive(payload: Connection & { laneHandle: string }): { records: Uint8Array[] }
  agent_runtime_hosted_client_close(payload: Connection): void
  agent_runtime_hosted_edit_reveal(
    payload: Connection & { projectHandle: string; consentId: string; editId: string },
  ): void

  /** Has the user choose where. Null when they cancel. Without a length it is an archive. */
  agent_runtime_hosted_export_open(payload: { name: string; contentByteLength?: string }): Export | null
  /**
   * Needs the handle from the opening, so a null there leaves nothing to write, commit or abort.
   * Offset and count are strings, like the length at the opening. Convert them before reckoning:
   * `'10' + 5` gives `'105'`.
   */
  agent_runtime_hosted_export_write(payload: Export & { offset: string; bytes: Uint8Array }): { written: string }
  agent_runtime_hosted_export_commit(payload: Export): { committed: true }
  agent_runtime_hosted_export_abort(payload: Export): void
}

export interface LocalProjectDirectoryPage {
  items: readonly LocalProject[]
  /** Where the next page begins, if there is one. */
  nextAfter: string | null
}

/** A workspace of this computer as a project of the signed-in account. */
export interface LocalProject {
  ref: { kind: 'local'; tenantId: string; workspaceId: string; deviceId: string }
  name: string
  selectionId: string
}

/**
 * Takes the value out of the promise that a method of the port returns. Parameters of type
 * `never[]` let a method with any parameters match. What isn't a function returning a promise
 * gives `never`, and so would an optional method, as its type includes undefined.
 */
type Answer<Operation extends keyof AgentRuntimeProductPort> = AgentRuntimeProductPort[Operation] extends (
  ...values: never[]
) => Promise<infer Value>
  ? Value
  : never

/**
 * Does for files what `Answer` does for the rest. `ReturnType` accepts functions only, so a member
 * of another kind is an error here and doesn't turn into `never`.
 */
type FileAnswer<Operation extends keyof ProductFilePort> = Awaited<ReturnType<ProductFilePort[Operation]>>

/**
 * Mixed into the payload of a read that can be cancelled. The page makes up the id, as it has to
 * know it before the answer comes.
 */
interface Read {
  readRequestId?: string
}

interface Files extends Read {
  target: FileQueryTarget
}

interface Conversation {
  conversationId: string
}

/**
 * Extends `Conversation`, so an artifact is named by both ids and never by its own alone.
 */
interface Artifact extends Conversation {
  artifactId: string
}

/**
 * Records, catalogs and MCP watches share this shape, so the compiler doesn't tell their ids
 * apart. An id has to go back to the family it came from.
 */
interface Subscription {
  subscriptionId: string
}

interface Connection {
  connectionHandle: string
}

interface Export {
  exportHandle: string
}
