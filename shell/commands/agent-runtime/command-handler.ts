/*
 * Builds the owners of everything that pages can ask of the agent device and joins their routes
 * into one `handleCommand`. A command is checked against the catalog, passes the background
 * throttle and the generation switch, and is then offered to the reads, the MCP commands and the
 * route table, in that order. A failure on this way is turned into a command error along with the
 * runtime's last failure. The owners share one port factory, one record of device changes and one
 * set of background owners. Several callbacks refer to `owners` before it is assigned, so they
 * must not run while the handler is being built.
 */
import { createArtifactPublicationOwner } from '../../agent-runtime-device/artifact-publication-owner.ts'
import {
  createArtifactWorkspaceReconciler,
  createDeliveryMemory,
} from '../../agent-runtime-device/artifact-workspace-reconciler.ts'
import { HostedProjectClientOwner } from '../../agent-runtime-device/hosted-project-client-owner.ts'
import { HostedProjectExportOwner } from '../../agent-runtime-device/hosted-project-export-owner.ts'
import { keepSeenConversations } from '../../agent-runtime-device/seen-conversations.ts'
import { AGENT_RUNTIME_DEVICE_COMMANDS } from '../../registry/agent-runtime-commands.ts'
import type { HandledEnvelope } from '../../registry/command-results.ts'
import { createArtifactMaterializationOwner, fileOwnerKey } from './artifact-materialization-owner.ts'
import { createBackgroundOwners } from './background-owners.ts'
import { commandErrorFrom } from './command-error.ts'
import { createDeviceChanges } from './device-changes.ts'
import { deviceLifecycleRoutes } from './device-lifecycle.ts'
import { createGenerationSwitch, type GenerationSwitch } from './generation-switch.ts'
import { type AgentRuntimeDeviceCommandHandlerOptions, handlerDependencies } from './handler-dependencies.ts'
import { type Payload, routeOf, type Routes, type SendToRenderer } from './handler-state.ts'
import { createMcpManagementCommands } from './mcp-management.ts'
import { createPageHoldings } from './page-holdings.ts'
import { ProductReadRequests } from './product-reads.ts'
import { artifactRoutes } from './routes/artifacts.ts'
import { hostedProjectRoutes } from './routes/hosted-projects.ts'
import { productRoutes } from './routes/product.ts'
import { runtimeServiceRoutes } from './routes/runtime-service.ts'
import { surfaceRoutes } from './routes/surfaces.ts'
import { createBackgroundThrottle } from './background-throttle.ts'
import { createStreamSubscriptions } from './stream-subscriptions.ts'
import { terminalRoutes } from './terminal-sessions.ts'
import { createVaultAuthorization } from './vault-authorization.ts'

export type { AgentRuntimeDeviceCommandHandlerOptions } from './handler-dependencies.ts'

/**
 * `admit` is left out because `handleCommand` is its one user. The other members of the switch are
 * passed on to the shell as they are.
 */
export interface AgentRuntimeDeviceCommandHandler extends Omit<GenerationSwitch, 'admit'> {
  readonly commands: readonly string[]
  /** Ends what a page holds that is gone or shows a new document. */
  releaseSender(senderWebContentsId: number): Promise<unknown>
  disposeArtifactPublications(): Promise<unknown>
  disposeSharedFileExports(): Promise<unknown>
  /** The shell ends: whatever no page has asked for begins no more. */
  endBackgroundWork(): void
  /** Answers the commands of its catalog, and leaves all others to the command registry. */
  handleCommand(command: string, payload?: unknown): Promise<HandledEnvelope>
}

/** The pages' one way to the agent and its device. Starts nothing by itself. */
export function createAgentRuntimeDeviceCommandHandler(
  options: AgentRuntimeDeviceCommandHandlerOptions,
): Readonly<AgentRuntimeDeviceCommandHandler> {
  const dependencies = handlerDependencies(options)
  const { runtime, controlPlane, logger, artifactMaterializer, deliverArtifactsToWorkspace, memory } = dependencies

  // A port is built on each call from the client and context that the runtime has at that moment.
  // One that is kept across a restart would still hold the client of the earlier process.
  const port = () =>
    dependencies.productPortFactory({
      runtimeClient: runtime.runtimeServiceClient(),
      productContext: runtime.productContext(),
      controlPlane,
      // `owners` is declared further down. This works because the callback runs after a
      // conversation was committed, long after the handler was built.
      onPrivateConversationCommitted: (conversationId) => owners.enqueue(conversationId),
    })
  // A throw while sending is logged and becomes false, so one page that can't be reached does not
  // break off the work of the sender.
  const sendToRenderer: SendToRenderer = (pageId, event, payload) => {
    try {
      return dependencies.sendToRenderer(pageId, event, payload)
    } catch (error) {
      logger.error('Agent Runtime event could not be sent', error)
      return false
    }
  }

  const mcp = createMcpManagementCommands({ runtime, sendToRenderer })
  // The order of the properties matters: the guarded `sendToRenderer` must come after the spread,
  // which brings the unguarded one along.
  const streams = createStreamSubscriptions({ ...dependencies, port, sendToRenderer })
  const { surfaceRendererForConversation } = streams
  const reads = new ProductReadRequests()
  const vault = createVaultAuthorization({ runtime, controlPlane })
  const clients = new HostedProjectClientOwner({
    // Asked for on each use, as the runtime may have another client after a restart.
    runtimeClient: () => runtime.runtimeServiceClient(),
    controlPlane,
    revealWorkspaceDirectory: dependencies.revealSharedEditorDirectory,
  })
  const exports = new HostedProjectExportOwner(dependencies.pickSharedExportDestination)
  const publications = createArtifactPublicationOwner({
    productPort: port,
    productContext: () => runtime.productContext(),
    logger,
  })
  const materialize = createArtifactMaterializationOwner({
    runtime,
    productPort: port,
    artifactMaterializer,
    deliverArtifactsToWorkspace,
    // Read when it is needed, since `owners` does not exist yet at this point.
    currentGeneration: () => owners.generation(),
  })
  const backgroundThrottle = createBackgroundThrottle()
  // Made once for the handler and not for each reconciler, so that a new reconciler for the same
  // owner can find what was delivered before.
  const deliveredFor = createDeliveryMemory()
  // The owner comes from the product context of the moment, so this must be called late, when a
  // device runs.
  const ownerKey = () => fileOwnerKey(runtime.productContext())
  const owners = createBackgroundOwners({
    ...dependencies,
    port,
    waitForPages: backgroundThrottle.wait,
    // Gives undefined without a memory or without a service name. The key holds both service and
    // owner: service `a` and owner `b` give `conversations-told:a:b`, so what one service was told
    // is not taken as told to another.
    seenByService() {
      const service = memory && controlPlane.serviceName()
      return service ? keepSeenConversations(memory, `conversations-told:${service}:${ownerKey()}`) : undefined
    },
    // Null means that artifacts are not delivered to the workspace at all.
    createArtifactDelivery: () =>
      deliverArtifactsToWorkspace
        ? createArtifactWorkspaceReconciler({
            productPort: port(),
            async materialize(payload) {
              // Deliveries in the background wait here before each artifact. The artifact routes
              // get `materialize` itself, so a page that asks for a file does not wait at this
              // point.
              await backgroundThrottle.wait()
              await materialize(payload)
            },
            delivered: deliveredFor(ownerKey()),
            ...(memory && { seen: keepSeenConversations(memory, `artifact-delivery:${ownerKey()}`) }),
            logger,
          })
        : null,
  })

  // `releaseSender` ends what one page holds, `releaseAll` what all pages hold. An owner that
  // keeps something for pages has to be listed here, or its holdings outlive the page.
  const { releaseSender, releaseAll } = createPageHoldings({
    vault,
    exports,
    clients,
    reads,
    mcp,
    streams,
    publications,
    surfaces: dependencies.productSurfaceRegistry,
    selections: dependencies.productCapabilitySelectionRegistry,
    logger,
  })
  // The generation switch and the lifecycle routes must get the same instance, because the order
  // of starts, stops and reloads is kept inside it.
  const changes = createDeviceChanges()
  const { admit, ...switches } = createGenerationSwitch({ ...dependencies, port, owners, changes, releaseAll })

  // Where two families have the same name, the later one wins without an error, so names must
  // differ between them.
  const routes: Routes = {
    ...deviceLifecycleRoutes({ runtime, controlPlane, owners, changes, releaseAll }),
    ...vault.routes,
    ...streams.routes,
    ...productRoutes({ ...dependencies, port }),
    ...artifactRoutes({ publications, materialize, artifactMaterializer }),
    ...surfaceRoutes({ ...dependencies, sendToRenderer, surfaceRendererForConversation }),
    ...hostedProjectRoutes({ clients, exports, runtime }),
    ...runtimeServiceRoutes({ runtime, controlPlane, wakeAutomations: owners.wake }),
    ...terminalRoutes(dependencies),
  }

  async function answer(command: string, payload: Payload): Promise<HandledEnvelope> {
    // These two answer through `handle` and have no entries in the table. They get `port` as a
    // function, so no port is built until one of them calls it.
    for (const family of [reads, mcp]) {
      const answered = await family.handle(command, payload, port)
      if (answered.handled) return answered
    }
    const route = routeOf(routes, command)
    return route ? { handled: true, value: await route(payload) } : { handled: false }
  }

  return Object.freeze({
    commands: AGENT_RUNTIME_DEVICE_COMMANDS,
    releaseSender,
    disposeArtifactPublications: () => publications.close(),
    disposeSharedFileExports: () => exports.close(),
    // The background owners end first, while the session that they may use is still there.
    endBackgroundWork() {
      owners.end()
      controlPlane.clearSession()
    },
    ...switches,

    async handleCommand(command, payload = {}) {
      // This stands before the throttle and the switch, so a name that belongs to the command
      // registry neither waits nor counts as work of a page.
      if (!CATALOG.has(command)) return { handled: false }
      try {
        // The await is needed: if the promise were returned as it is, a rejection would pass by
        // the catch below.
        return await backgroundThrottle.take(() => admit(command, () => answer(command, payload as Payload)))
      } catch (failure) {
        throw commandErrorFrom(failure, runtime.lastFailure())
      }
    },
  } satisfies AgentRuntimeDeviceCommandHandler)
}

/**
 * Declared after the function that uses it, which works because commands arrive once the module
 * has been loaded.
 */
const CATALOG: ReadonlySet<string> = new Set(AGENT_RUNTIME_DEVICE_COMMANDS)
