/*
 * Builds the tools that commands use for browser sessions, computer use, attachments, workspace
 * files, file picking and presentations. They are wired together here: the workspace helpers
 * borrow the icon lookup of computer use, and browser and computer use both get at the same
 * attachment store. State that may change or appear later, such as the preferred window or the
 * domains, is looked up at the time of use. The result holds some tools for the shell itself and a
 * flat set, forCommands, for the command registrars.
 */
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import type { BrowserSessionStore } from '@quillstead/native-device-host/browser-use/browser-session-store'
import type { BrowserUseController } from '@quillstead/native-device-host/browser-use/browser-use-controller'
import type { InteractionStopStore } from '@quillstead/native-device-host/device-tools/interaction-stop-store'
import type { LocalAttachmentFunctions, MainCommandDependencies } from '../commands/main-command-dependencies.ts'
import { readBuildSettings } from '../environment/build-settings.ts'
import { nowIso } from '../environment/shared-helpers.ts'
import { WINDOW_HOST_NAME } from '../host/host-name.ts'
import type { QuillsteadWindowManager } from '../windows/window-manager.ts'
import {
  clearLocalAttachments,
  computerUseHelperPath,
  createBrowserSessionStore,
  createBrowserUseController,
  createComputerUseController,
  createComputerUseOverlayManager,
  createComputerUseOverlayPayloadBuilder,
  createDeviceInteractionStopStore,
  createLocalFilePicker,
  createQuillsteadPresentationWorkspaceService,
  createQuillsteadSkillArchiveDownloader,
  createQuillsteadWorkspaceFileCommandHelpers,
  DEFAULT_BROWSER_ENGINE,
  getLocalAttachment,
  getLocalAttachmentRoot,
  listLocalAttachments,
  normalizeComputerUseRect,
  normalizeComputerUseUrl,
  storeLocalAttachment,
  storeLocalAttachmentFromPath,
  type WorkspaceFileCommandHelpers,
} from './neighbours.ts'
import type { OwnerSlots } from './owner-slots.ts'
import { readPageLocale } from './page-language.ts'
import type { ShellStart } from './shell-start.ts'

export interface LocalToolDependencies {
  /**
   * May still be empty when the tools are built; it is looked at when a presentation is previewed.
   */
  slots: Pick<OwnerSlots, 'domains'>
  windowManager: QuillsteadWindowManager
  pageScript: string
  createLocalPreviewUrl(filePath: string): string
}

export interface LocalTools {
  browserUse: BrowserUseController
  browserSessions: BrowserSessionStore
  stopReceipts: InteractionStopStore
  computerUseOverlay: { destroy(): Promise<void> }
  workspaceFiles: WorkspaceFileCommandHelpers
  /** As the command registrars get them. */
  forCommands: WorkspaceFileCommandHelpers &
    LocalAttachmentFunctions &
    Pick<
      MainCommandDependencies,
      | 'browserUse'
      | 'buildComputerUseOverlayPayload'
      | 'computerUse'
      | 'computerUseOverlay'
      | 'defaultBrowserSessionId'
      | 'quillsteadPresentationWorkspaceService'
      | 'skillArchiveDownloader'
    >
  ensureDefaultBrowserSession(): Promise<unknown>
}

/**
 * The controller, the commands and ensureDefaultBrowserSession have to agree on this id, or they
 * would speak of different sessions.
 */
const DEFAULT_BROWSER_SESSION_ID = `browser:${WINDOW_HOST_NAME}:default`

/** What works on this machine's files, screen and web pages. Nothing here waits for a phase of the start. */
export function createLocalTools(
  { host, isDev, logger, runtimeEnv, resourcePath, process: shellProcess }: ShellStart,
  { slots, windowManager, pageScript, createLocalPreviewUrl }: LocalToolDependencies,
): LocalTools {
  const { app, screen, system, processes } = host
  const emitToRenderer = windowManager.broadcast
  const stateDbPath = () => runtimeEnv.stateDbPath

  // Handed out in the result as well, since the domains take a store of this kind for the device
  // tools and the backend bridge.
  const stopReceipts = createDeviceInteractionStopStore({ stateDbPath })
  const browserSessions = createBrowserSessionStore({ stateDbPath })
  const browserUse = createBrowserUseController(host, {
    sessionStore: browserSessions,
    defaultBrowserSessionId: DEFAULT_BROWSER_SESSION_ID,
    sessionUpdatedEvent: 'browser-use:session-updated',
    getMainWindow: windowManager.getPreferred,
    emitToRenderer,
    normalizeRect: normalizeComputerUseRect,
    normalizeUrl: normalizeComputerUseUrl,
    // Stores the bytes as an attachment under the user data folder and returns both its URI, as
    // url, and its file path. The name and type are fixed, so the bytes are expected to be a JPEG.
    async keepPicture(bytes) {
      const labels = { fileName: 'browser.jpg', mimeType: 'image/jpeg' }
      const { localUri, localPath } = await storeLocalAttachment(runtimeEnv.userDataRoot, { bytes, ...labels })
      return { url: localUri, path: localPath }
    },
    now: nowIso,
  })

  const computerUse = createComputerUseController({
    screen,
    execFileAsync: processes.run,
    computerUseHelperPath: () => computerUseHelperPath(resourcePath, shellProcess),
    storeLocalAttachment,
    getLocalAttachment,
    getUserDataRoot: () => runtimeEnv.userDataRoot,
    now: nowIso,
    logger,
  })
  const computerUseOverlay = createComputerUseOverlayManager({
    createOverlay: host.windows.createOverlay,
    screen,
    pageScript,
    applicationUrl: (isDev && readBuildSettings(shellProcess.env).developmentServerUrl) || 'quillstead://app/',
    // Asked at the time of use, so it follows the window that is preferred then.
    locale: () => readPageLocale(windowManager.getPreferred()),
    now: nowIso,
    logger,
  })

  // Has to come after computerUse, whose icon lookup it takes over.
  const workspaceFiles = createQuillsteadWorkspaceFileCommandHelpers({
    app,
    emitToRenderer,
    execFileAsync: processes.run,
    guessMime,
    now: nowIso,
    resolveApplicationIconDataUrl: computerUse.resolveApplicationIconDataUrl,
    runtimeEnv,
    shell: system,
  })
  const filePicker = createLocalFilePicker({
    platform: shellProcess.platform,
    dialogs: host.dialogs,
    getMainWindow: windowManager.getPreferred,
    runProgram: processes.run,
    screen,
    logger,
  })
  const quillsteadPresentationWorkspaceService = createQuillsteadPresentationWorkspaceService({
    createLocalPreviewUrl,
    // The command's snake_case fields are renamed for the device, which does the actual work.
    async previewPresentation({ source_pptx: sourcePath, workspace_root: workspaceRoot }) {
      // The tools can exist before the device does, so an early preview fails with this error
      // instead of reaching into an empty slot.
      if (!slots.domains) throw new Error('Local Runtime is not ready')
      return slots.domains.agentRuntimeDevice.previewPresentation({ sourcePath, workspaceRoot })
    },
  })

  // In forCommands the spreads are flattened into one object, where a later entry replaces an
  // earlier one of the same name, so a new helper must not reuse a name by accident.
  return {
    browserUse,
    browserSessions,
    stopReceipts,
    computerUseOverlay,
    workspaceFiles,
    forCommands: {
      ...workspaceFiles,
      clearLocalAttachments,
      getLocalAttachmentRoot,
      listLocalAttachments,
      storeLocalAttachment,
      storeLocalAttachmentFromPath,
      ...filePicker,
      browserUse,
      buildComputerUseOverlayPayload: createComputerUseOverlayPayloadBuilder({ screen }),
      computerUse,
      computerUseOverlay,
      defaultBrowserSessionId: DEFAULT_BROWSER_SESSION_ID,
      quillsteadPresentationWorkspaceService,
      skillArchiveDownloader: createQuillsteadSkillArchiveDownloader({
        net: host.net,
        tempRoot: () => runtimeEnv.tempRoot,
      }),
    },
    // Separate from the construction, so the caller decides when the session is made.
    ensureDefaultBrowserSession: () =>
      browserUse.createSessionState({
        browserSessionId: DEFAULT_BROWSER_SESSION_ID,
        // Odd, but fixed: by this name a browser session counts as the agent's own.
        ownerSessionKey: 'rust-agent-runtime-browser',
        profileId: 'default',
        engine: DEFAULT_BROWSER_ENGINE,
      }),
  }
}
