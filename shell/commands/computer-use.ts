/*
 * Registers the `computer_use_*` commands on top of the controller, the overlay and the macOS
 * helper. Most of the reading commands try the helper first and answer from the host, or with a
 * fixed "unsupported" result, when it can't serve them. Application and target lists are built
 * from the window command, so they share its helper and fallback. Captures hide the overlay before
 * they look at the screen, while actions run inside `performMarkedAction`, which gets its show,
 * perform and hide steps from here.
 */
import { parameter, parametersOf, textParameter, type Fields } from '@quillstead/computer-use-helper/two-forms'
import type {
  ComputerUseFrame,
  ComputerUsePermission,
  ComputerUsePermissionsStatus,
} from '@quillstead/types/computer-use'
import { appsOfWindows, captureTargets, windowsOfSources } from '../computer-use/capture-targets.ts'
import type { ComputerUseController } from '../computer-use/computer-use-controller.ts'
import { performMarkedAction } from '../computer-use/marked-action.ts'
import { computerUsePermissionSettingsUrl, permissionsStatus, requestPermissions } from '../computer-use/permissions.ts'
import type { HostScreen, HostSystem } from '../host/desktop-host.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export interface ComputerUseCommandDependencies {
  computerUse: ComputerUseController
  /**
   * `hide` is also handed on as a bare function when an action is performed, so it must not depend
   * on `this` being the overlay.
   */
  computerUseOverlay: { show(request: Fields): Promise<object>; hide(): Promise<object> }
  buildComputerUseOverlayPayload(request?: Fields, result?: Fields): Fields
  deviceToolProviderRuntime: { computerPermissions(): Promise<unknown> }
  /**
   * Leads back into the registry, which lets one command build on another's complete answer.
   */
  invokeCommand(command: string, payload?: unknown): Promise<unknown>
  now(): string
  screen: HostScreen
  shell: Pick<HostSystem, 'openExternal'>
  /**
   * With null, the accessibility prompt is skipped without an error.
   */
  systemPreferences: { isAccessibilityTrusted(prompt: boolean): boolean } | null
  logger?: Pick<Console, 'info'>
  /**
   * Falls back to `process.platform`; passing it in lets both platform branches run on one
   * machine.
   */
  platform?: string
}

const NO_HELPER = 'macOS Computer Use helper unavailable.'
/**
 * Callers may read either spelling, so a field with a compound name appears in camel case and in
 * snake case, and the two must stay equal.
 */
const NO_CONTROLS = {
  supported: false,
  permissionState: 'unknown',
  permission_state: 'unknown',
  nodes: [],
  message: NO_HELPER,
}
/**
 * Has the same fields as a reading that found nothing; `supported: false` is what tells the two
 * apart.
 */
const NO_TEXT = {
  supported: false,
  engine: null,
  regionCount: 0,
  region_count: 0,
  truncated: false,
  fullText: '',
  full_text: '',
  regions: [],
  message: NO_HELPER,
}

export { registerComputerUseCommands as register }

/** Pages and the agent look at this computer's screens and windows, and act there. */
export function registerComputerUseCommands(
  registry: Pick<CommandRegistration, 'register'>,
  deps: ComputerUseCommandDependencies,
): void {
  const { computerUse, computerUseOverlay, invokeCommand, now, screen, shell, systemPreferences } = deps
  const { logger = console, platform = process.platform } = deps
  const { runComputerUseHelperOrFallback: runHelper } = computerUse

  // The connection is awaited first because the displays are then read synchronously.
  async function hostDisplays() {
    await screen.connect()
    return screen.displays().map(computerUse.displayToInfo)
  }
  // Goes through the command and not straight to the capture sources, so the helper's window list
  // is used where there is one.
  const listWindows = async () => (await invokeCommand('computer_use_list_windows')) as Fields[]
  async function showAction(request: Fields, result: unknown) {
    // The mark's place depends on the displays.
    await screen.connect()
    return computerUseOverlay.show(deps.buildComputerUseOverlayPayload(request, (result ?? {}) as Fields))
  }
  const openSettings = (target: unknown) => shell.openExternal(computerUsePermissionSettingsUrl(target))
  async function prompt(kind: ComputerUsePermission): Promise<void> {
    // `void` drops the boolean: the new state is read afterwards through the status command, not
    // taken from the prompt.
    if (kind === 'accessibility') return void systemPreferences?.isAccessibilityTrusted(true)
    // The system asks the user when somebody looks at the screen.
    await computerUse.listCaptureSources().catch((error: unknown) => {
      logger.info('[computer-use] screen capture permission request did not grant access', String(error))
    })
  }

  registry.register('computer_use_list_displays', (payload) => runHelper('list_displays', payload, hostDisplays))
  registry.register('computer_use_list_windows', (payload) =>
    runHelper('list_windows', payload, async () => windowsOfSources(await computerUse.listCaptureSources())),
  )
  registry.register('computer_use_list_apps', async () => appsOfWindows(await listWindows()))
  registry.register('computer_use_list_targets', async () => {
    // Taken before the lists are read, so the time is never later than the data it describes.
    const generatedAt = now()
    return captureTargets(await hostDisplays(), await listWindows(), generatedAt)
  })
  registry.register('computer_use_get_app_icon', (payload) =>
    runHelper('app_icon', payload, () => computerUse.emptyComputerUseAppIconResult(payload)),
  )
  registry.register('computer_use_get_permissions_status', async () =>
    permissionsStatus(await deps.deviceToolProviderRuntime.computerPermissions(), platform),
  )
  registry.register('computer_use_request_permissions', (payload) =>
    requestPermissions(payload, {
      platform,
      prompt,
      // Uses the command so that the status in this answer has the same form as the one pages ask
      // for separately.
      readStatus: async () =>
        (await invokeCommand('computer_use_get_permissions_status')) as ComputerUsePermissionsStatus,
      openSettings,
    }),
  )
  registry.register('computer_use_open_permission_settings', ({ target }) => openSettings(target))
  registry.register('computer_use_capture_frame', async (payload) => {
    // Awaited before anything is captured, or the overlay's mark could be part of the picture.
    await computerUseOverlay.hide()
    const frame = await runHelper('capture_frame', payload, () =>
      computerUse.captureComputerUseFrame(parametersOf(payload)),
    )
    // Pages that follow the screen would else fill the disk.
    const isPreview = parameter(parametersOf(payload), 'preview') === true
    // A stored frame gains its `frameId` and URL here; a preview goes back as it was captured, so
    // later commands can't refer to it by id.
    return (isPreview ? frame : await computerUse.persistComputerUseFrame(frame)) as ComputerUseFrame
  })
  registry.register('computer_use_capture_ax_snapshot', (payload) =>
    runHelper('ax_snapshot', payload, () => NO_CONTROLS),
  )
  // The payload is completed before the helper starts, so a failure in that step rejects the
  // command and does not lead to `NO_TEXT`.
  registry.register('computer_use_capture_ocr_snapshot', async (payload) =>
    runHelper('ocr_snapshot', await computerUse.withComputerUseOcrFramePayload(payload), () => NO_TEXT),
  )
  registry.register('computer_use_perform_action', (payload) => {
    // The user may stop it while it is being marked.
    const signal = computerUse.actionSignal()
    return performMarkedAction(payload, {
      // The helper receives the original payload, while the fallback receives the request in the
      // form `performMarkedAction` hands over. A change to one of them doesn't reach the other.
      perform: (request) =>
        runHelper(
          'perform_action',
          payload,
          (error) => {
            // The other means are those of macOS.
            if (platform !== 'darwin') throw error
            // Reached only on macOS after the helper has failed. On Linux, for instance,
            // `launch_app` rejects with the helper's own error.
            return computerUse.performComputerUseAction(request)
          },
          signal,
        ),
      show: showAction,
      hide: computerUseOverlay.hide,
    })
  })
  registry.register('computer_use_overlay_show', (payload) => {
    const request = parametersOf(payload)
    // A request that names an action still needs its mark worked out from the displays. Without
    // one it is taken for a finished overlay payload and passed on as it is.
    return textParameter(request, 'action') ? showAction(request, {}) : computerUseOverlay.show(request)
  })
  registry.register('computer_use_overlay_hide', () => computerUseOverlay.hide())
}
