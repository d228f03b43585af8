import path from 'node:path'
import { drawAvatar } from '@quillstead/avatar-generator/avatar'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import { diagnosticError } from '@quillstead/native-device-host/diagnostics/diagnostic-error'
import { PERFORMANCE_PROBE_PROGRESS_CHANNEL, PERFORMANCE_PROBE_RESULT_CHANNEL } from '../bridge/channels.ts'
import pageObject from '../bridge/page-object.ts?script'
import { createQuitQuestion } from '../bridge/quit-question.ts'
import { nowIso } from '../environment/shared-helpers.ts'
import { builtFileHeaders, createApplicationScheme } from '../protocols/application-scheme.ts'
import { createAvatarScheme } from '../protocols/avatar-scheme.ts'
import { createProtocolInstaller } from '../protocols/install-protocols.ts'
import { createQuillsteadLocalPreviewProtocol } from '../protocols/local-preview.ts'
import { answerRunner } from '../protocols/runner-frame.ts'
import { createKnownSites } from '../protocols/known-sites.ts'
import { createSiteAddresses } from '../protocols/site-addresses.ts'
import { type AppLifecycle, installQuillsteadAppLifecycle } from '../quit/app-lifecycle.ts'
import { disposeAll } from '../quit/quillstead-disposables.ts'
import { createDamageReports } from '../owners/damage-reports.ts'
import { createQuillsteadEventClaimRegistry } from '../quit/quillstead-event-dedupe.ts'
import { createResourceRelease } from '../quit/release-resources.ts'
import { createQuillsteadWindowManager, focusQuillsteadWindow } from '../windows/window-manager.ts'
import { createApplicationWindows } from './application-windows.ts'
import { captureProbeScreenshot, createBaselineMode } from './baseline-mode.ts'
import { createCommandPipeline } from './command-pipeline.ts'
import { createDesktopIntegrations } from './desktop-integrations.ts'
import { createDeviceSlots } from './device-slots.ts'
import { createDiagnostics } from './diagnostic-service.ts'
import { createDomains } from './domains.ts'
import { createLocalTools } from './local-tools.ts'
import { createModelConnections } from './model-connections.ts'
import {
  createQuillsteadConversationRendererProbe,
  DEVICE_CATALOG_HEAD,
  handleLocalAttachmentProtocolRequest,
  openConfinedFile,
  resolveAgentRuntimeDeviceBinaryPath,
} from './neighbours.ts'
import { onceSuccessful } from './once-successful.ts'
import { createOwnerSlots } from './owner-slots.ts'
import { createPhaseContext } from './phase-context.ts'
import { createStartupPhaseRunner } from './phase-runner.ts'
import {
  QUILLSTEAD_COMMAND_REGISTRY_PHASE,
  QUILLSTEAD_STARTUP_PHASE_DEFINITIONS,
  QUILLSTEAD_WINDOW_CREATE_PHASE,
} from './phase-table.ts'
import { createProductCapabilities } from './product-capabilities.ts'
import { createSharedProjectWindows } from './shared-project-windows.ts'
import type { ShellStart } from './shell-start.ts'

/** Builds every long-lived object of the shell and starts the phases. */
export function startShellOwners(shell: ShellStart): void {
  const { host, logger, isDev, resourcePath, runtimeEnv, ready, process: shellProcess } = shell
  const { app, system } = host
  const pageScript = `${pageObject}; exported.installPageObject(messages)`
  const slots = createOwnerSlots()
  let lifecycle: AppLifecycle | null = null

  const windowManager = createQuillsteadWindowManager({
    onLastWindowClosed() {
      tools.computerUseOverlay.destroy().catch(() => {})
    },
  })
  const emitToRenderer = windowManager.broadcast
  const { createLocalPreviewUrl, handleQuillsteadPreviewProtocolRequest } = createQuillsteadLocalPreviewProtocol({
    guessMime,
  })
  const { createSiteUrl, answerSite } = createSiteAddresses({
    guessMime,
    openFile: openConfinedFile,
    knownSites: createKnownSites(path.join(runtimeEnv.userDataRoot, 'known-sites.json'), logger ?? console),
  })
  const tools = createLocalTools(shell, { slots, windowManager, pageScript, createLocalPreviewUrl })

  const controlPlane = new DeviceProductControlPlane({
    deviceCatalogHead: DEVICE_CATALOG_HEAD,
    fetchImpl: host.net.fetch,
    cloudOrigin: shell.cloudOrigin,
    signIns: {
      read: async () => slots.localState?.readAppLocalKv(KNOWN_SIGN_INS, null),
      write: async (known) => slots.localState?.writeAppLocalKv(KNOWN_SIGN_INS, known),
    },
    logger,
    storedConnection: (connectionId) => modelConnections.storedConnection(connectionId),
  })
  const diagnostics = createDiagnostics(shell, slots, controlPlane, windowManager.getPreferred)
  const { record: diagnostic } = diagnostics.recorder

  const baseline = createBaselineMode(shell, windowManager)
  const conversationProbe = createQuillsteadConversationRendererProbe({
    app,
    captureScreenshot: captureProbeScreenshot,
    env: shellProcess.env,
    logger,
  })
  if (conversationProbe.enabled) {
    host.messages.on(PERFORMANCE_PROBE_PROGRESS_CHANNEL, ({ sender }, progress) =>
      conversationProbe.observeProgress(sender, progress),
    )
    host.messages.on(PERFORMANCE_PROBE_RESULT_CHANNEL, ({ sender }, envelope) => {
      const { schema = '' } = (envelope as { sample?: { schema?: unknown } } | null)?.sample ?? {}
      logger.info('[quillstead-conversation-renderer-result] received', { schema })
      conversationProbe.observeResult(sender, envelope)
    })
  }

  const windows = createApplicationWindows(shell, {
    windowManager,
    pageScript,
    baseline,
    conversationProbe,
    bindHostWindow: tools.browserUse.bindHostWindow,
    exportDiagnostics: diagnostics.exportReport,
    lifecycle: () => lifecycle,
  })
  const integrations = createDesktopIntegrations({ ...windows, isDev, env: shellProcess.env, logger })
  const protocols = createProtocolInstaller({
    app,
    appName: runtimeEnv.appName,
    schemes: host.schemes,
    handlers: {
      application: createApplicationScheme({
        buildRoot: path.join(app.appRoot, 'dist/page'),
        loadFile: host.schemes.loadFile,
        headers: builtFileHeaders,
      }).handleQuillsteadProtocolRequest,
      preview: (request) =>
        answerSite(request) ?? answerRunner(request) ?? handleQuillsteadPreviewProtocolRequest(request),
      avatar: createAvatarScheme({ drawAvatar }).handleQuillsteadAvatarProtocolRequest,
      attachment: (request) => handleLocalAttachmentProtocolRequest(runtimeEnv.userDataRoot, request),
    },
  })

  const { get: resolveDeviceBinaryForStartup } = onceSuccessful(() =>
    resolveAgentRuntimeDeviceBinaryPath({
      isDevelopment: isDev,
      desktopRoot: app.appRoot,
      packagedRoot: resourcePath('resources/agent-runtime-device'),
      installRoot: path.join(runtimeEnv.runtimeRoot, 'agent-runtime-device/installation'),
      environment: shellProcess.env,
    }),
  )
  const deviceSlots = createDeviceSlots(shell, {
    slots,
    resolveDeviceBinaryForStartup,
    forgetModelConnections: () => modelConnections.forgetModelConnections(),
  })
  const modelConnections = createModelConnections(shell, {
    probes: {
      conversationRendererProbeEnabled: conversationProbe.enabled,
      vnextBaselineProbeEnabled: baseline.probe.enabled,
    },
    currentDeviceSlot: deviceSlots.currentDeviceSlot,
    resolveDeviceBinaryForStartup,
  })
  const { ensureDesktopModelConnectionService } = modelConnections

  const commands = createCommandPipeline(shell, {
    slots,
    diagnostics,
    controlPlane,
    windowManager,
    facilities: {
      ...tools.forCommands,
      app,
      dialog: host.dialogs,
      screen: host.screen,
      shell: system,
      clipboard: system,
      systemPreferences: null,
      execFileAsync: host.processes.run,
      // Node's own doesn't find this computer's cloud service.
      fetchImpl: host.net.fetch,
      logger,
      now: nowIso,
      runtimeEnv,
      emitToRenderer,
      getMainWindow: windowManager.getPreferred,
      openNewWindow: windows.openNewWindow,
      ambientCueClaims: createQuillsteadEventClaimRegistry(),
      damageReports: createDamageReports({
        userDataRoot: runtimeEnv.userDataRoot,
        deviceState: async () => path.join((await deviceSlots.currentDeviceSlot()).runtimeRoot, 'state'),
        showInFolder: (file) => host.system.showInFolder(file),
      }),
      guessMime,
      createLocalPreviewUrl,
      createSiteUrl,
      renamedFileMemory: {
        read: async (key) => slots.localState?.readAppLocalKv(key),
        write: async (key, value) => slots.localState?.writeAppLocalKv(key, value),
      },
      resolveDesktopModelConnectionService: ensureDesktopModelConnectionService,
      resolveDeviceBinaryForStartup,
    },
    startCommandRegistry: () => phases.start(QUILLSTEAD_COMMAND_REGISTRY_PHASE),
    onShellInteractive() {
      logger.log('Quillstead is open.')
      integrations.shellIsInteractive()
    },
  })
  const domains = createDomains(shell, {
    slots,
    deviceSlots,
    resolveDeviceBinaryForStartup,
    ensureDesktopModelConnectionService,
    controlPlane,
    diagnostic,
    stopReceipts: tools.stopReceipts,
    stopComputerActions: tools.forCommands.computerUse.stopActions,
    defaultWorkspaceDir: tools.workspaceFiles.defaultQuillsteadWorkspaceDir,
    createLocalPreviewUrl,
    listLocalOpenAppsFor: tools.workspaceFiles.listLocalOpenAppsFor,
    sharedProjectWindows: createSharedProjectWindows(host),
    preferredPageId: () => windowManager.getPreferred()?.page.id ?? null,
    emitToRenderer,
    handleCommand: commands.handleCommand,
  })
  const capabilities = createProductCapabilities(shell, { slots, emitToRenderer })

  function installWindowLifecycle(): { installed: boolean } {
    if (lifecycle) return { installed: false }
    lifecycle = installQuillsteadAppLifecycle({
      app,
      createMainWindow: windows.createMainWindow,
      focusWindow: focusQuillsteadWindow,
      getWindows: windowManager.list,
      waitForStartup: () => startup,
      waitForPages: createQuitQuestion({
        messages: host.messages,
        pages: () => windowManager.list().map(({ page }) => page),
      }),
      releaseResources: createResourceRelease({
        owners: () => ({
          agentRuntimeCommands: slots.domains?.agentRuntimeCommands,
          capabilityReconcilers: Object.values(slots.domains?.reconcilers ?? {}),
          agentRuntimeDevice: slots.domains?.agentRuntimeDevice,
          deviceToolProviders: slots.domains?.deviceToolProviders,
          powerSave: slots.domains?.keepAwake,
          diagnosticReports: diagnostics.service,
          diagnosticRecorder: diagnostics.recorder,
          browserUse: tools.browserUse,
          computerUseOverlay: tools.computerUseOverlay,
          backendBridge: slots.domains?.backendBridge,
        }),
        disposeAll: (reason) => disposeAll(reason, { logger }),
        logger,
      }),
      process: shellProcess,
      logger,
    })
    return { installed: true }
  }

  const phases = createStartupPhaseRunner(
    QUILLSTEAD_STARTUP_PHASE_DEFINITIONS,
    createPhaseContext(shell, {
      slots,
      diagnostic,
      emitToRenderer,
      browserSessions: tools.browserSessions,
      registerIpcHandler: commands.registerIpcHandlerForStartup,
      registerWindowProtocols: protocols.registerWindowProtocolsForStartup,
      initializeDomains: domains.initializeDomainsForStartup,
      registerCommands: commands.registerCommandsForStartup,
      initializeProductCapabilities: capabilities.initializeProductCapabilitiesForStartup,
      installWindowLifecycle,
      openMainWindow: windows.openMainWindow,
      ensureDefaultBrowserSession: tools.ensureDefaultBrowserSession,
      onDeviceCoreSettled: integrations.deviceCoreHasSettled,
    }),
  )
  const startup = phases.startAll()
  startup.catch((error) => {
    const failure = { scope: 'process', event: 'app_lifecycle', stage: 'initialization', phase: 'failed' } as const
    diagnostic({ ...failure, ...diagnosticError(error) })
    logger.error('[startup] Quillstead startup phases failed', error)
  })
  phases
    .start(QUILLSTEAD_WINDOW_CREATE_PHASE)
    .catch((error) => logger.error('[startup] Quillstead main window startup failed', error))
    .finally(() =>
      shell.launches.deliverTo({
        openDeepLink: windows.handleExternalQuillsteadDeepLink,
        showWindow: () => windowManager.focusPreferred() || windows.openMainWindow(),
      }),
    )
  ready
    // Without a page engine there will never be a window, and so nobody who could end the application.
    .then(windows.installApplicationMenu, () => void setImmediate(windows.quitAsFailed))
    .catch((error) => logger.error('[startup] the application menu is missing', error))
}

const KNOWN_SIGN_INS = 'agent-runtime-device.known-sign-ins.v1'
