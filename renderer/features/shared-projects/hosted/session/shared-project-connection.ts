/*
 * Builds everything that a shown project needs from its home on top of two lanes: requests and
 * commands go over the control lane, while files, resources, conversation content and the
 * workspace share the content lane as channels. The ledger lane is not read here, only closed, and
 * changes come in through `notify`. One check, `current`, guards the way in for much of this and
 * ends the connection when the port has lost its authority. An ended control or content lane and a
 * reply that does not fit also lead to `close`, which keeps the first reason and shuts down the
 * rest.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import type { ProjectWorkspaceScope } from '@quillstead/agent-protocol/common'
import type { HostedConversationCatalog } from '@quillstead/agent-protocol/hosted_product_read'
import { type WorkspaceHomeBinding, WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import type { ConversationReadReceiptAck } from '@quillstead/agent-protocol/runtime'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { CATALOG_PAGE } from '@quillstead/types/shared-project-limits'
import { catalogDefect } from './catalog-defect.ts'
import { createSharedProjectCommands, type SharedProjectCommands } from '../commands/shared-project-commands.ts'
import { FileQueryChannel } from '../files/file-query-channel.ts'
import { type HomeActivityAccess, type HomeProjectActivity, readHomeActivity } from './home-activity.ts'
import { guardRequests } from '../lanes/home-requests.ts'
import type { ProjectDeviceResources } from '../lending/local-device-resources.ts'
import type { ProjectExecutorConsents } from '../copies/local-executor-consents.ts'
import type { LocalReplicaStorage } from '../copies/local-replica-storage.ts'
import type { LocalWorkspaceEdits } from '../copies/local-workspace-edits.ts'
import type { LocalReplica, ProductRequests, ProjectPort, RecordPipe } from '../ports.ts'
import { SharedContentMultiplexer } from '../lanes/shared-content-multiplexer.ts'
import { SharedDeviceResources } from '../lending/shared-device-resources.ts'
import { SharedEnvironments } from '../runs/shared-environments.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'
import { SharedExecutionRecovery } from '../runs/shared-execution-recovery.ts'
import { createSharedFileQueries } from '../files/shared-file-queries.ts'
import { SharedProductChannel } from '../lanes/shared-product-channel.ts'
import { type SharedConversationRead, SharedProjectHistory } from '../files/shared-project-history.ts'
import { SharedWorkspaceFiles } from '../files/shared-workspace-files.ts'

/** What this device itself does for a project, besides carrying records to its home. */
export interface LocalProjectPort extends ProjectPort {
  readonly localWorkspaceEdits: LocalWorkspaceEdits
  readonly localReplicaStorage: LocalReplicaStorage
  readonly localExecutorConsent: ProjectExecutorConsents
  readonly localDeviceResources: ProjectDeviceResources
}

/** Gets the conversation that has changed. Without one, all may have. */
export type SharedChangeListener = (conversationId?: string) => void

/**
 * What a connection is built from. It takes over the lanes and the port, and closes them when it
 * ends.
 */
export interface ConnectionParts {
  port: LocalProjectPort
  codec: HostedProjectCodec
  /** The encoded `WorkspaceHomeBinding`, as the home sent it. */
  binding: Uint8Array
  control: SharedProductChannel
  content: RecordPipe
  ledger: RecordPipe
}

/**
 * Counts subscriptions, not different functions.
 */
const MAX_LISTENERS = 64

/**
 * The way to the home of one shared project, for all who show it. Whatever goes wrong on one of its lanes ends it as a
 * whole. Signals end the waiting of whoever handed them in, and nothing else.
 */
export class SharedProjectConnection {
  readonly binding: Uint8Array
  readonly commands: SharedProjectCommands
  readonly environments: SharedEnvironments
  readonly recovery: SharedExecutionRecovery
  readonly fileQueries: ProductFilePort
  readonly resources: SharedDeviceResources
  readonly files: SharedWorkspaceFiles
  /**
   * Resolves without a reason, however the connection ended. `closedReason` has it.
   */
  readonly #end = Promise.withResolvers<void>()
  /** Resolves when the connection has ended. */
  readonly stopped = this.#end.promise
  readonly #parts: ConnectionParts
  /**
   * The decoded binding, with a scope that is known to be there. This class does not replace it,
   * so its context revision stays as it was when the connection was built.
   */
  readonly #home: WorkspaceHomeBinding & { scope: ProjectWorkspaceScope }
  readonly #requests: ProductRequests
  readonly #content: SharedContentMultiplexer
  readonly #productContent: SharedProductChannel
  readonly #history: SharedProjectHistory
  /**
   * Wrapped in objects, because a set would take the same function only once. Two subscriptions of
   * one function are thus two entries, and ending one leaves the other.
   */
  readonly #listeners = new Set<{ listener: SharedChangeListener }>()
  /**
   * Doubles as the mark that the connection has ended: it is undefined until `close` sets it.
   */
  #failure: Error | undefined

  constructor(parts: ConnectionParts) {
    const { codec, control, binding } = parts
    const { scope, ...home } = decodeReply(WorkspaceHomeBindingSchema, binding)
    // A message field may be absent in the encoded binding. Without a scope, there is no telling
    // which workspace this is, so nothing gets built.
    if (!scope) throw new SharedProjectError(FAILURE.invalid)
    // Handed to the parts below, so that they can make the same check as the methods here, and end
    // the whole connection with it.
    const ensureCurrent = () => this.current()
    this.#parts = parts
    this.#home = { ...home, scope }
    this.binding = binding
    this.#requests = guardRequests(control, ensureCurrent)
    this.commands = createSharedProjectCommands(this.#requests)
    this.environments = new SharedEnvironments(this.#requests, codec)
    this.recovery = new SharedExecutionRecovery(this.#requests, this.#home)

    // One pipe carries four channels: files, resource, product and workspace. When it stops, they
    // are all lost together, which is why its end closes the connection.
    this.#content = new SharedContentMultiplexer(parts.content, codec)
    const channel = new FileQueryChannel(this.#content.channel('files'), codec)
    this.fileQueries = createSharedFileQueries(scope.workspaceId!.value, { channel, codec, ensureCurrent })
    this.resources = new SharedDeviceResources(this.#content.channel('resource'), codec, scope, ensureCurrent)
    this.#productContent = new SharedProductChannel(this.#content.channel('product'), codec)
    // Takes the product channel as it is, not through `guardRequests`, and therefore gets the
    // check for itself. It can also end the connection through `onClose`.
    this.#history = new SharedProjectHistory({
      requests: this.#productContent,
      codec,
      binding: this.#home,
      ensureCurrent,
      onClose: (reason) => this.close(reason),
    })
    this.files = new SharedWorkspaceFiles(this.#content.channel('workspace'), codec, binding)

    // `close` ends this lane too and may so set off this handler. The second call then returns at
    // once, and the text given here does not replace the real reason.
    void control.stopped.then(() => this.close(new Error('Shared control connection closed')))
    void this.#content.stopped.then(() => this.close(new Error('Shared content connection closed')))
  }

  get workspaceId(): string {
    this.current()
    return this.#home.scope.workspaceId!.value
  }

  /**
   * Asks nothing of the port, so looking at it cannot end the connection, unlike the getters that
   * call `current`.
   */
  get closedReason(): Error | undefined {
    return this.#failure
  }

  localReplicas(): readonly LocalReplica[] {
    this.current()
    return this.#parts.port.localReplicas()
  }

  get localWorkspaceEdits(): LocalWorkspaceEdits {
    this.current()
    return this.#parts.port.localWorkspaceEdits
  }

  get localReplicaStorage(): LocalReplicaStorage {
    this.current()
    return this.#parts.port.localReplicaStorage
  }

  /**
   * Without the check, so this can still be reached after the connection has ended. The same goes
   * for the device resources below.
   */
  get localExecutorConsent(): ProjectExecutorConsents {
    return this.#parts.port.localExecutorConsent
  }

  get localDeviceResources(): ProjectDeviceResources {
    return this.#parts.port.localDeviceResources
  }

  /** Throws once this device may no longer see the project. */
  current(): void {
    // Comes before the question to the port. Once ended, a connection stays ended with its first
    // error, even if the port became ready again.
    if (this.#failure) throw this.#failure
    if (this.#parts.port.isAuthorityReady()) return
    // Closes first and throws then, so that a mere getter is enough to end the connection for
    // everybody when the authority has lapsed.
    const lapsed = new SharedProjectError(FAILURE.notAllowed)
    this.close(lapsed)
    throw lapsed
  }

  /** Gives the function that ends the subscription. */
  subscribe(listener: SharedChangeListener): () => void {
    this.current()
    if (this.#listeners.size >= MAX_LISTENERS) throw new SharedProjectError(FAILURE.tooMuch)
    const entry = { listener }
    this.#listeners.add(entry)
    // A second call finds the entry gone and does nothing.
    return () => void this.#listeners.delete(entry)
  }

  notify(conversationId?: string): void {
    this.current()
    // A listener that throws keeps those after it from hearing, and its error goes to the caller.
    // One that is unsubscribed before its turn is skipped.
    for (const { listener } of this.#listeners) listener(conversationId)
  }

  /** One page of the conversations, in the order of their identifiers. */
  async catalog(afterConversationId?: string, signal?: AbortSignal): Promise<HostedConversationCatalog> {
    const value = {
      limit: CATALOG_PAGE,
      afterConversationId: afterConversationId ? { value: afterConversationId } : undefined,
    }
    // A request that fails or is cancelled just rejects here. A reply of the wrong kind or with a
    // defect, in contrast, closes the connection, since the home can no longer be relied on to
    // answer what was asked.
    const result = await this.#requests.request({ case: 'catalog', value }, { signal })
    if (result.case !== 'catalog') throw this.#invalid('Expected shared conversation catalog')
    // Checked against the identifier that was asked for and the binding, so a page has to fit both
    // its place in the listing and this home.
    const defect = catalogDefect(result.value, afterConversationId, this.#home)
    if (defect) throw this.#invalid(defect)
    return result.value
  }

  /** Tells the home how far the member has seen a conversation. */
  async acknowledgeSeen(read: SharedConversationRead, signal?: AbortSignal): Promise<ConversationReadReceiptAck> {
    // Stands before the `try`: if the hold fails, there is nothing to release.
    const { descriptor, release } = this.#history.hold(read)
    try {
      const { contextRevision, cursor } = descriptor
      const value = { contextRevision, renderedThrough: cursor }
      const result = await this.#requests.request({ case: 'acknowledgeSeen', value }, { signal })
      const seen = result.case === 'seen' ? result.value : undefined
      const isSame = seen?.contextRevision === contextRevision
      // The receipt must be for the same context revision and the same conversation. Asked at
      // revision 7, an answer at 8, one without a receipt or one for another conversation all end
      // the connection.
      if (!isSame || !seen.receipt || seen.receipt.conversationId?.value !== cursor?.conversationId?.value) {
        throw this.#invalid('Shared read receipt identity changed')
      }
      return seen.receipt
    } finally {
      // Awaited, so the caller hears the outcome when the hold is already given back, after a
      // failure as well.
      await release()
    }
  }

  /** What goes on in projects of the same home, this one among them. */
  homeActivity(entries: readonly HomeActivityAccess[], signal?: AbortSignal): Promise<HomeProjectActivity[]> {
    // The scope of this project goes along with the entries that the caller asks about.
    return readHomeActivity(this.#requests, this.#home.scope, entries, signal)
  }

  /**
   * These are fields with arrow functions, so they can be handed on without the connection and
   * still find it. The history is looked up at the call, because it does not exist yet when the
   * fields are set.
   */
  readonly openConversation: SharedProjectHistory['openConversation'] = (...args) =>
    this.#history.openConversation(...args)
  readonly refreshConversation: SharedProjectHistory['refreshConversation'] = (...args) =>
    this.#history.refreshConversation(...args)
  readonly retainConversation: SharedProjectHistory['retainConversation'] = (...args) =>
    this.#history.retainConversation(...args)
  readonly readContent: SharedProjectHistory['readContent'] = (...args) => this.#history.readContent(...args)
  readonly downloadContent: SharedProjectHistory['downloadContent'] = (...args) =>
    this.#history.downloadContent(...args)

  // Commands, in the context that this connection has seen
  readonly createConversation: CommandNow<'createConversation'> = (command, signal) =>
    this.commands.createConversation(command, this.#home.contextRevision, signal)
  /**
   * The revision is filled in at the call from the binding. Callers that must name another one can
   * use `commands` directly.
   */
  readonly enterConversation: CommandNow<'enterConversation'> = (conversationId, signal) =>
    this.commands.enterConversation(conversationId, this.#home.contextRevision, signal)
  readonly cancelRun: CommandNow<'cancelRun'> = (command, signal) =>
    this.commands.cancelRun(command, this.#home.contextRevision, signal)
  /**
   * Takes the same kind of argument as its namesake without `Status`, through a separate command.
   */
  readonly cancelRunStatus: CommandNow<'cancelRunStatus'> = (command, signal) =>
    this.commands.cancelRunStatus(command, this.#home.contextRevision, signal)
  readonly enqueueRunControl: CommandNow<'enqueueRunControl'> = (command, signal) =>
    this.commands.enqueueRunControl(command, this.#home.contextRevision, signal)
  readonly enqueueRunControlStatus: CommandNow<'enqueueRunControlStatus'> = (command, signal) =>
    this.commands.enqueueRunControlStatus(command, this.#home.contextRevision, signal)
  readonly respondInteraction: CommandNow<'respondInteraction'> = (answer, signal) =>
    this.commands.respondInteraction(answer, this.#home.contextRevision, signal)
  readonly respondInteractionStatus: CommandNow<'respondInteractionStatus'> = (answer, signal) =>
    this.commands.respondInteractionStatus(answer, this.#home.contextRevision, signal)
  readonly cancelInteraction: CommandNow<'cancelInteraction'> = (cancellation, signal) =>
    this.commands.cancelInteraction(cancellation, this.#home.contextRevision, signal)
  readonly cancelInteractionStatus: CommandNow<'cancelInteractionStatus'> = (cancellation, signal) =>
    this.commands.cancelInteractionStatus(cancellation, this.#home.contextRevision, signal)

  /** The first reason stays. */
  close(reason?: unknown): void {
    // Also stops the calls that come back from the lanes while they are being closed below.
    if (this.#failure) return
    const failure = reason instanceof Error ? reason : new Error('Shared project closed')
    // Set before the first lane is closed, so that whoever is woken by that already finds the
    // connection ended, with its reason.
    this.#failure = failure
    const { control, ledger, port } = this.#parts
    control.close(failure)
    this.#productContent.close(failure)
    this.resources.close(failure)
    this.files.close()
    this.#content.close(failure)
    ledger.close()
    port.close()
    this.#history.close(failure)
    // The listeners are dropped without a call. They learn of the end from `stopped`.
    this.#listeners.clear()
    // Last, so that whoever waits for `stopped` finds the lanes told to close and the listeners
    // gone.
    this.#end.resolve()
  }

  /**
   * Returns the error instead of throwing it. With `throw` at the call, the compiler knows that
   * the code after it has the right kind of result.
   */
  #invalid(defect: string): Error {
    const error = new SharedProjectError(FAILURE.invalid, defect)
    this.close(error)
    return error
  }
}

/**
 * A command without its context revision: the first argument and the result are taken from the
 * command itself. The names are the two for conversations and four controls, each with and without
 * `Status`, which makes ten.
 */
type CommandNow<Name extends 'createConversation' | 'enterConversation' | `${Control}${'' | 'Status'}`> = (
  command: Parameters<SharedProjectCommands[Name]>[0],
  signal?: AbortSignal,
) => ReturnType<SharedProjectCommands[Name]>

/**
 * A name added here must exist among the commands in both forms, or the type above no longer
 * compiles.
 */
type Control = 'cancelRun' | 'enqueueRunControl' | 'respondInteraction' | 'cancelInteraction'
