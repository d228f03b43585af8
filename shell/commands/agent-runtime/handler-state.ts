import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { DeviceToolDescriptor } from '@quillstead/native-device-host/device-tools/provider-runtime'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type {
  ProductCapabilitySelectionRegistry,
} from '@quillstead/native-device-host/surfaces/capability-selection-registry'
import type { ProductSurfaceRegistry } from '@quillstead/native-device-host/surfaces/product-surface-registry'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type {
  AutomationSupervisor, AutomationSupervisorOptions,
} from '../../agent-runtime-device/automation-supervisor.ts'
import type {
  DeviceConversationProvisioningReconciler, ProvisioningReconcilerOptions,
} from '../../agent-runtime-device/conversation-provisioning-reconciler.ts'
import type {
  RuntimeProductPort, RuntimeProductPortOptions,
} from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import type { HandledEnvelope } from '../../registry/command-results.ts'

/** What the parts of the agent runtime's command handler know of one another. */
export interface HandlerState {
  readonly dependencies: HandlerDependencies
  /** A new one at each use, bound to the device process that runs now. Throws while there is none. */
  port(): RuntimeProductPort
  readonly owners: BackgroundOwners
  /** Ends what pages hold on the device. Active streams are told "closed" first. */
  releaseAll(reason: string): void
  readonly streams: StreamSubscriptions
  readonly reads: PageCommands
  readonly mcp: PageCommands
  readonly publications: ArtifactPublications
  readonly exports: SharedFileExports
  readonly clients: SharedProjectClients
  /** Brings an artifact's current version into a file and describes that. */
  materialize(payload: Payload): Promise<object>
}

/** By command name. The value that a command answers is its own. */
export type Routes = ReadonlyMap<string, (payload: Payload) => unknown>

/** Foreign: any member may be missing or of any type. `senderWebContentsId` alone is set by the bridge. */
export type Payload = Readonly<Record<string, unknown>>

/** Supervisor of automations, reconciler of conversations, reconciler of artifacts. Calls queue behind one another. */
export interface BackgroundOwners {
  /** `fresh` replaces them all; otherwise only those that are missing are built. */
  ensure(fresh: boolean): Promise<void>
  drop(): Promise<void>
  /** Waits for the claims under way and keeps the supervisor. */
  pause(): Promise<void>
  resume(): void
  /** Has the supervisor look for due automations now. */
  wake(): void
  /** A private conversation that was just created. */
  enqueue(conversationId: string): void
  /** Counts up with each change of owners. What began under an earlier number must not be completed. */
  generation(): number
}

export interface HandlerDependencies {
  readonly runtime: BackgroundDeviceRuntime
  readonly controlPlane: DeviceProductControlPlane
  /** Answers false when the page is gone. */
  sendToRenderer(pageId: number, event: string, payload: unknown): boolean
  /** The page that shows a surface when no page shows its conversation. */
  resolveSurfaceRenderer(): unknown
  readonly terminalDiagnostics: { readonly enabled?: boolean; record(event: object): void }
  createSubscriptionId(): string
  productPortFactory(options: RuntimeProductPortOptions): RuntimeProductPort
  conversationProvisioningReconcilerFactory(
    options: ProvisioningReconcilerOptions,
  ): Pick<DeviceConversationProvisioningReconciler, 'start' | 'stop' | 'enqueue'>
  automationSupervisorFactory(
    options: AutomationSupervisorOptions,
  ): Pick<AutomationSupervisor, 'start' | 'stop' | 'stopAndDrain' | 'wake'>
  readonly artifactMaterializer: ArtifactMaterializer
  readonly deliverArtifactsToWorkspace: boolean
  pickSharedExportDestination?(pageId: number, name: string, kind: 'archive' | 'content'): Promise<string | null>
  revealSharedEditorDirectory?(pageId: number, directory: string): Promise<void>
  listProjectWorkspaces(): Promise<readonly WorkspaceRecord[]>
  resolveDeviceProviderDescriptors(): Promise<readonly DeviceToolDescriptor[]> | readonly DeviceToolDescriptor[]
  readonly logger: Pick<Console, 'info' | 'warn' | 'error'>
  readonly productSurfaceRegistry: Pick<
    ProductSurfaceRegistry,
    'publish' | 'clear' | 'get' | 'ensureBrowser' | 'releaseSender'
  >
  readonly productCapabilitySelectionRegistry: Pick<ProductCapabilitySelectionRegistry, 'set' | 'get' | 'releaseSender'>
  /** Milliseconds since 1970. */
  now(): number
  readonly subscriptionTombstoneTtlMs: number
  readonly maxSubscriptionTombstones: number
}

export interface ArtifactMaterializer {
  materialize(request: object): Promise<object>
  methods(descriptor: object): Promise<unknown>
  open(descriptor: object, method: object): Promise<void>
  reveal(descriptor: object): Promise<void>
  exportTo(descriptor: object, destinationFolder: unknown): Promise<string>
}

/** A family of commands whose answers take long, so that a page may end them, and does so by going away. */
export interface PageCommands {
  handle(command: string, payload: Payload, port: () => RuntimeProductPort): Promise<HandledEnvelope>
  releaseSender(pageId: number): void
  releaseAll(): void
}

export interface StreamSubscriptions {
  readonly routes: Routes
  releaseSender(pageId: number): void
  releaseAll(reason: string): void
  /** The page that shows the conversation, else the one that shows surfaces. */
  surfaceRendererForConversation(conversationId: unknown): number | null
}

export interface ArtifactPublications {
  source(payload: Payload): Promise<object>
  prepare(payload: Payload): Promise<object>
  readPart(payload: Payload): Promise<object>
  release(payload: Payload): Promise<void>
  releaseSender(pageId: number): Promise<void>
  releaseAll(): Promise<void>
  close(): Promise<void>
}

export interface SharedFileExports {
  open(pageId: unknown, name: unknown, contentByteLength: unknown): Promise<object | null>
  write(pageId: unknown, exportHandle: unknown, offset: unknown, bytes: unknown): Promise<object>
  commit(pageId: unknown, exportHandle: unknown): Promise<object>
  abort(pageId: unknown, exportHandle: unknown): Promise<void>
  releaseSender(pageId: number): Promise<void>
  releaseAll(): Promise<void>
  close(): Promise<void>
}

export interface SharedProjectClients {
  open(pageId: unknown): Promise<object>
  status(pageId: unknown, connectionHandle: unknown): Promise<object>
  execute(pageId: unknown, connectionHandle: unknown, request: unknown): Promise<object>
  revealWorkspaceEdit(
    pageId: unknown,
    connectionHandle: unknown,
    projectHandle: unknown,
    consentId: unknown,
    editId: unknown,
  ): Promise<void>
  receive(pageId: unknown, connectionHandle: unknown, laneHandle: unknown): Promise<object>
  close(pageId: unknown, connectionHandle?: unknown): Promise<void>
  closeAll(): Promise<void>
}
