/*
 * Registers the `desktop_*` commands that give pages access to the window, the clipboard, system
 * information and the Figma companion. Handlers read their owners from `deps` when they are
 * called, and no state is kept here. Some owners may be null: keep-awake and the canvas writer
 * then answer with "off" values, whereas installing the companion throws.
 */
import type { AnswerOf } from '@quillstead/types/desktop-commands'
import type {
  CanvasWriterInstallation,
  CanvasWriterStatus,
  PluginSkillArchives,
} from '@quillstead/types/desktop-commands/application'
import type { ChildProcesses, HostScreen, HostSystem, HostWindow } from '../host/desktop-host.ts'
import type { DesktopHttpTransport } from '../owners/desktop-http-transport.ts'
import { readDesktopSystemInformation } from '../owners/system-information.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export interface DesktopCommandDependencies {
  app: { version: string }
  runtimeEnv: { userDataRoot: string }
  screen: HostScreen
  shell: Pick<HostSystem, 'openExternal' | 'showInFolder'>
  clipboard: Pick<HostSystem, 'writeClipboardText'>
  execFileAsync: ChildProcesses['run']
  /**
   * Asked again for each cursor request, because the window may be gone or replaced by then.
   */
  getMainWindow(): Pick<HostWindow, 'isDestroyed' | 'contentBounds'> | null
  /** Opens one more main window. */
  openNewWindow(): unknown
  ambientCueClaims: { claim(key: string): boolean }
  /**
   * Null makes both keep-awake commands answer `enabled: false`.
   */
  keepAwake: KeepAwake | null
  desktopHttpTransport: Pick<DesktopHttpTransport, 'fetch'>
  figmaCanvasWriter: { status(): CanvasWriterStatus } | null
  figmaCanvasWriterCompanionInstaller: FigmaCompanionInstaller | null
  quillsteadPluginSkillArchiveManager: {
    prepareArchives(request: { pluginId: string; version: string }): Promise<PluginSkillArchives>
  }
}

interface KeepAwake {
  get(): Promise<{ enabled: boolean }>
  set(enabled: boolean): Promise<{ enabled: boolean }>
}

interface FigmaCompanionInstaller {
  install(): Promise<{ changed: boolean; manifestPath: string; version: string }>
}

/** The shell's own services for the pages. */
export function registerDesktopCommands(registry: CommandRegistration, deps: DesktopCommandDependencies): void {
  registry.register('desktop_claim_ambient_cue', ({ key }) => ({ claimed: deps.ambientCueClaims.claim(String(key)) }))
  registry.register('desktop_get_cursor_point', () => cursorPoint(deps))
  // The fixed status stands in when there is no writer; a stopped writer reports its own.
  registry.register('desktop_get_figma_canvas_writer_status', () => deps.figmaCanvasWriter?.status() ?? NO_FIGMA_WRITER)
  registry.register('desktop_get_system_information', async () => {
    const information = await readDesktopSystemInformation({
      applicationVersion: deps.app.version,
      run: deps.execFileAsync,
    })
    // `dataFolder` comes after the spread, so it wins over a field of the same name.
    return { ...information, dataFolder: deps.runtimeEnv.userDataRoot }
  })
  registry.register('desktop_http_fetch', (request) => deps.desktopHttpTransport.fetch(request))
  // `??` looks at the promise and not at its result, so the default applies only when there is no
  // owner.
  registry.register('desktop_keep_awake_get', () => deps.keepAwake?.get() ?? { enabled: false })
  // Only a real `true` switches it on; a string such as `'true'` counts as off. Without an owner
  // the answer is false even when true was asked for.
  registry.register(
    'desktop_keep_awake_set',
    ({ enabled }) => deps.keepAwake?.set(enabled === true) ?? { enabled: false },
  )
  // Pages learn only whether something was opened: null gives false, and the returned object
  // itself stays here.
  registry.register('desktop_open_new_window', async () => ({ opened: Boolean(await deps.openNewWindow()) }))
  registry.register('desktop_install_figma_canvas_writer_companion', () => installFigmaCompanion(deps))
  registry.register('desktop_prepare_quillstead_plugin_skill_archives', (request) =>
    deps.quillsteadPluginSkillArchiveManager.prepareArchives(request as { pluginId: string; version: string }),
  )
}

/**
 * One object serves every answer given without a writer, so its fields are frozen. It may stand
 * below its use because handlers run only after the module has loaded.
 */
const NO_FIGMA_WRITER: CanvasWriterStatus = Object.freeze({
  running: false,
  endpoint: '',
  companionConnected: false,
  fullDuplexReady: false,
  companions: [],
  queuedJobs: 0,
  activeJobs: 0,
})

/** Where the cursor is, relative to the content of the window in front. */
function cursorPoint({ screen, getMainWindow }: DesktopCommandDependencies): AnswerOf<'desktop_get_cursor_point'> {
  const { x: screenX, y: screenY } = screen.cursor()
  const window = getMainWindow()
  // With the cursor at (300, 200) and the content at (100, 50), the answer is (200, 150). Without
  // a live window the origin is (0, 0), which makes both pairs equal. The destroyed check comes
  // first, so such a window is not asked for its bounds.
  const origin = window && !window.isDestroyed() ? window.contentBounds() : { x: 0, y: 0 }
  return { x: screenX - origin.x, y: screenY - origin.y, screenX, screenY }
}

/**
 * Figma takes a plug-in by its manifest, which the user has to pick there. So its path is made easy to reach in every
 * way that works; the page shows the manual way as well.
 */
async function installFigmaCompanion(deps: DesktopCommandDependencies): Promise<CanvasWriterInstallation> {
  const installer = deps.figmaCanvasWriterCompanionInstaller
  if (!installer) throw new Error('Quillstead Canvas Writer Companion installer is unavailable')
  // A failure here rejects the command, since the later steps need the manifest's path. Those
  // steps are conveniences, and each reports its own success.
  const { changed, manifestPath, version } = await installer.install()
  const pathCopied = await succeeds(() => deps.clipboard.writeClipboardText(manifestPath))
  const revealed = await succeeds(() => deps.shell.showInFolder(manifestPath))
  // Comes last, so the attempts to copy and reveal the path are over when Figma takes the focus.
  const figmaOpened = await succeeds(() => deps.shell.openExternal('figma://'))
  return { changed, manifestPath, pathCopied, revealed, figmaOpened, version }
}

/**
 * Awaiting inside the `try` turns thrown errors and rejected promises alike into false. The
 * action's own result is ignored, so an action that returns false still counts as done.
 */
async function succeeds(action: () => unknown): Promise<boolean> {
  try {
    await action()
    return true
  } catch {
    return false
  }
}
