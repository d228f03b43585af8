/*
 * Builds the long-lived owners behind the shell's commands and its local device, and keeps them in
 * slots.domains, where later calls find them. Order matters inside: the local state must already
 * exist, the reconcilers and tools come before the bridge, and all of those before the agent
 * runtime, which takes them in. Along the way, the tool providers and the bridge are put on a
 * stack that is unwound if a later step throws, so that the next attempt starts afresh.
 */
import path from 'node:path'
import {
  createFigmaCanvasWriter,
  createFigmaCompanionInstaller,
  FIGMA_CANVAS_WRITER_VERSION,
} from '@quillstead/native-device-host/components/figma-canvas-writer'
import { createPluginSkillArchiveManager } from '@quillstead/native-device-host/components/plugin-skill-archives'
import type { RecordDiagnostic } from '@quillstead/native-device-host/diagnostics/diagnostic-event'
import type { InteractionStopStore } from '@quillstead/native-device-host/device-tools/interaction-stop-store'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { createQuillsteadBackendBridge } from '@quillstead/native-device-host/surfaces/backend-bridge'
import { ProductCapabilitySelectionRegistry } from '@quillstead/native-device-host/surfaces/capability-selection-registry'
import { createQuillsteadAppUpdater } from '../owners/app-updater.ts'
import { createDesktopHttpTransport } from '../owners/desktop-http-transport.ts'
import { createQuillsteadPowerSaveController } from '../owners/power-save.ts'
import { registerDisposable } from '../quit/quillstead-disposables.ts'
import { type AgentRuntimeDependencies, createAgentRuntime, createDeviceReconcilers } from './agent-runtime.ts'
import { createChannelHome } from './channel-home.ts'
import { createDeviceTools } from './device-tools.ts'
import {
  createQuillsteadWorkspaceDomain,
  type DesktopLocalState,
  type QuillsteadWorkspaceDomain,
} from './neighbours.ts'
import type { Domains, OwnerSlots } from './owner-slots.ts'
import type { ShellStart } from './shell-start.ts'
import { createTemplateHome } from './template-home.ts'

/**
 * The caller supplies what the agent runtime needs except the parts listed in BuiltHere, which are
 * made during the build.
 */
export interface DomainDependencies extends Omit<AgentRuntimeDependencies, BuiltHere> {
  slots: OwnerSlots
  diagnostic: RecordDiagnostic
  stopReceipts: InteractionStopStore
  stopComputerActions(): void
  defaultWorkspaceDir(): string
  emitToRenderer(event: string, payload: unknown): unknown
  /** For the device, which reaches the shell's commands by a road of its own. */
  handleCommand(command: string, payload: unknown): Promise<unknown>
  ensureDesktopModelConnectionService(): Promise<unknown>
}

/**
 * A name missing here would be demanded of the caller, although buildDomains overrides it anyway.
 */
type BuiltHere =
  | 'workspaceDomain'
  | 'memory'
  | 'backendBridge'
  | 'capabilitySelections'
  | 'deviceToolProviders'
  | 'releaseSource'
  | 'reconcilers'
  | 'unfinished'

export interface DomainInitialisation {
  /** Builds the owners that commands and the device need. After a failure it can be run again. */
  initializeDomainsForStartup(): Promise<{
    quillsteadWorkspaceDomain: QuillsteadWorkspaceDomain
    agentRuntimeDevice: BackgroundDeviceRuntime
  }>
}

export function createDomains(shell: ShellStart, dependencies: DomainDependencies): DomainInitialisation {
  const { slots } = dependencies

  /** A half-built set would pass for a whole one at the next run, so a failure takes down what stands. */
  async function buildOrTakeDown(): Promise<Domains> {
    if (!slots.localState) throw new Error('desktop local state is not initialized')
    // Disposes in reverse order of registration. After a successful build this function doesn't
    // dispose it, so the owners stay open.
    const unfinished = new AsyncDisposableStack()
    try {
      return await buildDomains(shell, dependencies, slots.localState, unfinished)
    } catch (error) {
      // bindDeviceSlot keeps an existing client while the device stays the same, so a client left
      // over from the failed run would be taken for a current one.
      slots.componentHostClient = null
      // A failing takedown is logged and swallowed, so the caller gets the error that made it
      // necessary.
      await unfinished.disposeAsync().catch((failure) => {
        shell.logger.warn('[startup] taking down unfinished domains failed', failure)
      })
      throw error
    }
  }

  return {
    async initializeDomainsForStartup() {
      // Nobody waits for it: the vault is a process of its own. A failure is logged there, and the next caller tries
      // again.
      dependencies.ensureDesktopModelConnectionService().catch(() => {})
      // Assigned once the whole build has succeeded; a rejection leaves the slot empty for the
      // next call.
      slots.domains ??= await buildOrTakeDown()
      const { workspaceDomain, agentRuntimeDevice } = slots.domains
      return { quillsteadWorkspaceDomain: workspaceDomain, agentRuntimeDevice }
    },
  }
}

async function buildDomains(
  shell: ShellStart,
  dependencies: DomainDependencies,
  localState: DesktopLocalState,
  unfinished: AsyncDisposableStack,
): Promise<Domains> {
  const { host, logger, isDev, resourcePath, process: shellProcess } = shell
  const { userDataRoot, stateDbPath, legacyUserDataRoots } = shell.runtimeEnv
  const { slots, diagnostic, emitToRenderer, stopReceipts } = dependencies
  const { readAppLocalKv, writeAppLocalKv, readLegacyDocument } = localState

  const keepAwake = createQuillsteadPowerSaveController({
    blocker: host.power,
    readPreference: readAppLocalKv,
    writePreference: writeAppLocalKv,
  })
  const pluginSkillArchives = createPluginSkillArchiveManager({
    packagedSkillsRoot: resourcePath('resources/quillstead-plugin-skills'),
    archiveRoot: path.join(userDataRoot, 'plugin-skill-archives'),
  })
  const workspaceDomain = createQuillsteadWorkspaceDomain({
    defaultWorkspaceDir: dependencies.defaultWorkspaceDir,
    // The second document is read only when the first yields null or undefined, and the fallback
    // goes with that second read.
    readLegacyWorkspaceStore: async (fallback) =>
      (await readLegacyDocument('tavel-workspaces')) ?? readLegacyDocument('quillstead-workspaces', fallback),
    stateDbPath: () => stateDbPath,
    legacyUserDataRoots,
  })
  const appUpdater = createQuillsteadAppUpdater({
    app: host.app,
    autoUpdater: host.updates,
    diagnostic,
    isDev,
    emit: emitToRenderer,
    env: shellProcess.env,
    readAppLocalKv,
    writeAppLocalKv,
    readLegacyDocument,
  })
  const desktopHttpTransport = createDesktopHttpTransport({ net: host.net, diagnostic })

  // Made before the tools, whose change callback needs them, and handed to the agent runtime
  // below.
  const reconcilers = createDeviceReconcilers(slots, logger)
  const { releaseSource, deviceToolProviders } = createDeviceTools(shell, {
    slots,
    localState,
    appUpdater,
    stopReceipts,
    onChange: () => reconcilers.providers.markCapabilityReady(),
  })
  // Registered as soon as the providers exist, so that a failure in a later step closes them.
  unfinished.defer(async () => void (await deviceToolProviders.close()))

  const capabilitySelections = new ProductCapabilitySelectionRegistry()
  const backendBridge = createQuillsteadBackendBridge({
    handleCommand: dependencies.handleCommand,
    // Looks up the present status at each call; a status without a value for enabled counts as
    // off.
    isEnabled: async (tool) => (await deviceToolProviders.status(tool)).enabled === true,
    stopReceipts,
    stopComputerActions: dependencies.stopComputerActions,
    selections: capabilitySelections,
    logger,
  })
  // Closed before the providers, which it queries, because the stack runs backwards.
  unfinished.defer(backendBridge.close)

  // The spread comes first, so the parts built here win over fields of the same name. The stack is
  // passed along too, so that the runtime can add to it before the build is complete.
  const { agentRuntimeDevice, agentRuntimeCommands } = await createAgentRuntime(shell, {
    ...dependencies,
    workspaceDomain,
    memory: { read: readAppLocalKv, write: writeAppLocalKv },
    backendBridge,
    capabilitySelections,
    deviceToolProviders,
    releaseSource,
    reconcilers,
    unfinished,
  })
  // It may have found its ledger damaged.
  agentRuntimeDevice.on('ready', () => emitToRenderer('damage-reported', null))
  shell.answerFromDevice({
    channels: createChannelHome({ runtime: agentRuntimeDevice, emitToRenderer }),
    templates: createTemplateHome(agentRuntimeDevice),
  })

  const figmaCompanionInstaller = createFigmaCompanionInstaller({
    sourceRoot: isDev
      ? path.join(host.app.appRoot, '../figma-canvas-writer/dist')
      : resourcePath('resources/figma-canvas-writer'),
    userDataRoot,
    version: FIGMA_CANVAS_WRITER_VERSION,
    logger,
  })
  // Comes after the last step that is awaited: the writer goes straight into the slots and the
  // disposables, not onto the stack, so a failed build wouldn't take it down.
  provideFigmaCanvasWriter(slots)

  return {
    keepAwake,
    pluginSkillArchives,
    workspaceDomain,
    appUpdater,
    backendBridge,
    figmaCompanionInstaller,
    desktopHttpTransport,
    deviceToolProviders,
    agentRuntimeDevice,
    reconcilers,
    agentRuntimeCommands,
  }
}

function provideFigmaCanvasWriter(slots: Pick<OwnerSlots, 'figmaCanvasWriter'>): void {
  const writer = createFigmaCanvasWriter()
  slots.figmaCanvasWriter = writer
  // The slot is cleared only after the writer has closed; if closing throws, it stays filled.
  registerDisposable('figma-canvas-writer', async () => {
    const closed = await writer.close()
    slots.figmaCanvasWriter = null
    return { closed }
  })
}
