/*
 * Puts together everything the command handler works with: the shell's options are laid over a set
 * of defaults, and the result is checked against a table of requirements before it is handed out.
 * Some defaults really work, such as the registries and the clock, while others only stand in and
 * reject when used. The table tests mainly for the presence of functions, so a wrong setup fails
 * when the handler is built and not at some later command.
 */
import { randomUUID } from 'node:crypto'
import type { DeviceToolDescriptor } from '@quillstead/native-device-host/device-tools/provider-runtime'
import { ProductCapabilitySelectionRegistry } from '@quillstead/native-device-host/surfaces/capability-selection-registry'
import { ProductSurfaceRegistry } from '@quillstead/native-device-host/surfaces/product-surface-registry'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ArtifactMaterializer } from '../../agent-runtime-device/artifact-materializer.ts'
import { AutomationSupervisor } from '../../agent-runtime-device/automation-supervisor.ts'
import { DeviceConversationProvisioningReconciler } from '../../agent-runtime-device/conversation-provisioning-reconciler.ts'
import {
  createRuntimeProductPort,
  type RuntimeProductPort,
  type RuntimeProductPortOptions,
} from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import type { LastingMemory } from '../../agent-runtime-device/seen-conversations.ts'
import type { BackgroundOwnerDependencies } from './background-owners.ts'
import type { ControlPlane, DeviceRuntime, SendToRenderer } from './handler-state.ts'
import type { TerminalDependencies } from './terminal-sessions.ts'

/** What the shell hands to the command handler. */
export interface AgentRuntimeDeviceCommandHandlerOptions extends Partial<HandlerDependencies> {
  /**
   * These three have no default, so they are made required again after Partial has made everything
   * optional.
   */
  runtime: DeviceRuntime
  controlPlane: ControlPlane
  sendToRenderer: SendToRenderer
}

/**
 * The complete set, after defaults. Members that are still optional here have no default and no
 * requirement, so their users must expect them to be missing.
 */
export interface HandlerDependencies extends Pick<
  BackgroundOwnerDependencies,
  'automationSupervisorFactory' | 'conversationProvisioningReconcilerFactory'
> {
  runtime: DeviceRuntime
  controlPlane: ControlPlane
  sendToRenderer: SendToRenderer
  /** The page that shows a surface when no page shows its conversation. */
  resolveSurfaceRenderer(): unknown
  terminalDiagnostics: TerminalDependencies['terminalDiagnostics']
  createSubscriptionId(): string
  productPortFactory(options: RuntimeProductPortOptions): RuntimeProductPort
  artifactMaterializer: ArtifactMaterializer
  /** Whether new presentations are put into their workspaces. */
  deliverArtifactsToWorkspace: boolean
  /**
   * Null stands for no destination.
   */
  pickSharedExportDestination?(pageId: number, name: string, kind: 'archive' | 'content'): Promise<string | null>
  revealSharedEditorDirectory?(pageId: number, directory: string): Promise<void>
  /** What lasts over restarts. Without it everything is looked through after each. */
  memory?: LastingMemory
  listProjectWorkspaces(): Promise<readonly WorkspaceRecord[]>
  /**
   * May answer directly or by a promise, so callers must await it. It is asked anew at each
   * exchange of providers, and should not be read once and kept.
   */
  resolveDeviceProviderDescriptors(): Promise<readonly DeviceToolDescriptor[]> | readonly DeviceToolDescriptor[]
  logger: Pick<Console, 'warn' | 'error'>
  /**
   * The operations picked here and for the capability registry are repeated by name in
   * REQUIREMENTS. One that is added here is not checked until it is named there, too.
   */
  productSurfaceRegistry: Pick<ProductSurfaceRegistry, 'publish' | 'clear' | 'get' | 'ensureBrowser' | 'releaseSender'>
  productCapabilitySelectionRegistry: Pick<ProductCapabilitySelectionRegistry, 'set' | 'get' | 'releaseSender'>
  /** Milliseconds since 1970. */
  now(): number
  /**
   * Must be a whole number of at least 1, like the capacity below. The default of 300,000 ms is
   * five minutes.
   */
  subscriptionTombstoneTtlMs: number
  maxSubscriptionTombstones: number
}

/** Adds the defaults, and refuses what can't do its work before anything is built with it. */
export function handlerDependencies(options: AgentRuntimeDeviceCommandHandlerOptions): HandlerDependencies {
  // The options come last and so win over the defaults. A member given as undefined wins as well:
  // `now: undefined` removes the clock, and the check below then fails with "requires a clock".
  const dependencies: HandlerDependencies = {
    resolveSurfaceRenderer: () => null,
    terminalDiagnostics: { enabled: false, record() {} },
    createSubscriptionId: randomUUID,
    productPortFactory: (portOptions) => createRuntimeProductPort(portOptions),
    conversationProvisioningReconcilerFactory: (ownerOptions) =>
      new DeviceConversationProvisioningReconciler(ownerOptions),
    artifactMaterializer: UNAVAILABLE_ARTIFACT_MATERIALIZER,
    // Rejects instead of answering an empty list, so that a missing directory is not mistaken for
    // one without workspaces.
    listProjectWorkspaces: () => Promise.reject(new Error('PROJECT_DIRECTORY_UNAVAILABLE')),
    deliverArtifactsToWorkspace: false,
    automationSupervisorFactory: (ownerOptions) => new AutomationSupervisor(ownerOptions),
    // Without a source there are simply no device tools, which is a valid answer and no error.
    resolveDeviceProviderDescriptors: () => [],
    logger: console,
    productSurfaceRegistry: new ProductSurfaceRegistry(),
    productCapabilitySelectionRegistry: new ProductCapabilitySelectionRegistry(),
    now: Date.now,
    subscriptionTombstoneTtlMs: 300_000,
    maxSubscriptionTombstones: 4096,
    ...options,
  }
  // Goes in the order of the table and stops at the first unmet requirement, so the error names
  // one even when several are missing.
  for (const [what, isMet] of REQUIREMENTS) {
    if (!isMet(dependencies)) throw new Error(`Agent Runtime Device command handler requires ${what}`)
  }
  return dependencies
}

/**
 * Each name becomes a requirement of its own, so the error can say which is missing, for example
 * "requires Artifact open".
 */
const ARTIFACT_OPERATIONS = ['materialize', 'previewUrl', 'methods', 'open', 'reveal', 'exportTo'] as const

/**
 * Being async, it rejects instead of throwing at the call, as callers of an operation that returns
 * a promise expect. Its type, a promise of never, fits in place of any operation's result.
 */
async function noMaterializer(): Promise<never> {
  throw Object.assign(new Error('Artifacts cannot be opened'), { code: 'ARTIFACT_MATERIALIZER_UNAVAILABLE' })
}

/**
 * Its members are functions, so it passes the requirements: a handler without a materializer can
 * be built, and fails only when an artifact is used. Frozen because all handlers that lack their
 * own share this one object.
 */
const UNAVAILABLE_ARTIFACT_MATERIALIZER: ArtifactMaterializer = Object.freeze({
  materialize: noMaterializer,
  previewUrl: noMaterializer,
  methods: noMaterializer,
  open: noMaterializer,
  reveal: noMaterializer,
  exportTo: noMaterializer,
})

/**
 * Pairs the words that end the error message with a test on the complete dependencies. The runtime
 * and the control plane need only be there; their methods are not looked at.
 */
const REQUIREMENTS: readonly (readonly [what: string, isMet: (dependencies: HandlerDependencies) => boolean])[] = [
  ['runtime', ({ runtime }) => Boolean(runtime)],
  ['product control plane', ({ controlPlane }) => Boolean(controlPlane)],
  ['a sender-scoped event port', (own) => offers(own, 'sendToRenderer')],
  ['a Surface renderer resolver', (own) => offers(own, 'resolveSurfaceRenderer')],
  ['terminal diagnostics', ({ terminalDiagnostics }) => offers(terminalDiagnostics, 'record')],
  ['a subscription id factory', (own) => offers(own, 'createSubscriptionId')],
  ['a product port factory', (own) => offers(own, 'productPortFactory')],
  ['a Conversation provisioning reconciler factory', (own) => offers(own, 'conversationProvisioningReconcilerFactory')],
  ...ARTIFACT_OPERATIONS.map(
    (operation) =>
      [
        `Artifact ${operation}`,
        ({ artifactMaterializer }: HandlerDependencies) => offers(artifactMaterializer, operation),
      ] as const,
  ),
  ['an Automation supervisor factory', (own) => offers(own, 'automationSupervisorFactory')],
  ['a Provider descriptor source', (own) => offers(own, 'resolveDeviceProviderDescriptors')],
  ['a logger', ({ logger }) => offers(logger, 'error')],
  [
    'a product Surface registry',
    ({ productSurfaceRegistry }) =>
      offers(productSurfaceRegistry, 'publish', 'clear', 'get', 'ensureBrowser', 'releaseSender'),
  ],
  [
    'a product capability selection registry',
    ({ productCapabilitySelectionRegistry }) =>
      offers(productCapabilitySelectionRegistry, 'set', 'get', 'releaseSender'),
  ],
  ['a clock', (own) => offers(own, 'now')],
  ['a positive tombstone TTL', ({ subscriptionTombstoneTtlMs }) => isPositive(subscriptionTombstoneTtlMs)],
  ['a positive tombstone capacity', ({ maxSubscriptionTombstones }) => isPositive(maxSubscriptionTombstones)],
]

/**
 * A missing owner counts as one without members, so the answer is false and the caller can throw
 * the error that names it, where reading a member of null would throw a TypeError. Inherited
 * methods count, so instances of classes pass.
 */
function offers(owner: object | null | undefined, ...operations: string[]): boolean {
  const members = (owner ?? {}) as Partial<Record<string, unknown>>
  return operations.every((operation) => typeof members[operation] === 'function')
}

/**
 * Refuses 0, fractions such as 1.5, NaN and Infinity. Strings fail as well, since nothing is
 * converted: "5" is no safe integer.
 */
function isPositive(value: number): boolean {
  return Number.isSafeInteger(value) && value >= 1
}
