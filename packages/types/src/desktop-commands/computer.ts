/*
 * Declares, as types alone, what can be asked of the embedded browser, the screen and the device's
 * tools. `ComputerCommands` joins the three groups and is itself part of `RegistryCommands`, so
 * `ReplyTo` adds a `CommandErrorResult` to each answer, which a page has to tell from the real
 * one. Many payloads hold a single `request` field around the actual fields, but not all do, so
 * the wrapper has to be checked command by command.
 */
import type {
  ComputerUseFrame,
  ComputerUseFrameRequest,
  ComputerUsePermission,
  ComputerUsePermissionReply,
  ComputerUsePermissionRequest,
  ComputerUsePermissionsStatus,
  ComputerUseTargets,
} from '../computer-use.ts'
import type {
  BrowserActionRequest,
  BrowserActionResult,
  BrowserNavigationRequest,
  BrowserObservation,
  BrowserObserveRequest,
  BrowserPanelRequest,
  BrowserPruningPolicy,
  BrowserSessionRequest,
  BrowserUseSession,
  BrowserUseStatus,
} from '../device-surfaces.ts'
import type { DeviceTool, DeviceToolProviderStatus } from '../device-tools.ts'

/** What the agent and pages do with this computer. Most fields lie in a request. */
export interface ComputerCommands extends BrowserCommands, ScreenCommands, DeviceToolCommands {}

interface BrowserCommands {
  browser_use_get_status(): BrowserUseStatus
  browser_use_list_sessions(): { sessions: readonly BrowserUseSession[] }
  /**
   * `Partial` stands inside `Request`: the fields may be left out, but `request` itself may not.
   * The least payload is `{ request: {} }`.
   */
  browser_use_create_session(payload: Request<Partial<BrowserSessionRequest>>): BrowserUseSession
  /**
   * Takes the id without a `request` around it, unlike the session commands below.
   * `ReceivedPayload` therefore offers it to the handler as `browserSessionId` and as
   * `browser_session_id`.
   */
  browser_use_close_session(payload: Session): void
  browser_use_restore_session(payload: Request<Session>): BrowserUseSession
  browser_use_suspend_session(payload: Request<Session>): BrowserUseSession
  browser_use_touch_session(payload: Request<Session>): BrowserUseSession
  browser_use_prune_sessions(payload: { policy: BrowserPruningPolicy }): void
  browser_use_clear_data(): { removedProfileBytes: number }

  browser_use_create_tab(payload: Request<Partial<BrowserNavigationRequest>>): BrowserUseSession
  browser_use_activate_tab(payload: Request<Session & { tabId: string }>): BrowserUseSession
  browser_use_close_tab(payload: Request<Session & { tabId: string; fallbackUrl: string }>): BrowserUseSession
  browser_use_navigate(payload: Request<BrowserNavigationRequest>): BrowserUseSession
  browser_use_go_back(payload: Request<Session>): BrowserUseSession
  browser_use_go_forward(payload: Request<Session>): BrowserUseSession
  browser_use_stop_loading(payload: Request<Partial<Session>>): BrowserUseSession

  browser_use_attach_panel(payload: Request<BrowserPanelRequest>): BrowserUseSession
  /**
   * Takes the part of the panel request that changes as a page moves or hides the panel. It
   * answers a flag and not the session.
   */
  browser_use_update_panel_bounds(
    payload: Request<Pick<BrowserPanelRequest, 'browserSessionId' | 'rect' | 'visible'>>,
  ): {
    updated: boolean
  }
  /** Null when the page has shown none. */
  browser_use_detach_panel(payload: Request<Partial<Session>>): BrowserUseSession | null
  browser_use_cleanup_surfaces(): void

  browser_use_observe_embedded(payload: Request<Partial<BrowserObserveRequest>>): BrowserObservation
  browser_use_action_embedded(payload: Request<BrowserActionRequest>): BrowserActionResult
}

interface ScreenCommands {
  computer_use_get_permissions_status(): ComputerUsePermissionsStatus
  /** Has the system ask the user, where it does. */
  computer_use_request_permissions(payload: Partial<Request<ComputerUsePermissionRequest>>): ComputerUsePermissionReply
  computer_use_open_permission_settings(payload: { target: ComputerUsePermission | 'all' }): void
  computer_use_list_targets(): ComputerUseTargets
  /**
   * Here `Partial` stands outside `Request`: `{}` will do, but a `request` that is given must
   * satisfy `ComputerUseFrameRequest` in full.
   */
  computer_use_capture_frame(payload: Partial<Request<ComputerUseFrameRequest>>): ComputerUseFrame

  /** Only the agent uses the others. */
  computer_use_list_displays(payload: object): unknown
  computer_use_list_windows(payload: object): unknown
  computer_use_list_apps(): unknown
  computer_use_get_app_icon(payload: object): unknown
  computer_use_capture_ax_snapshot(payload: object): unknown
  computer_use_capture_ocr_snapshot(payload: object): unknown
  computer_use_perform_action(payload: object): unknown
  computer_use_overlay_show(payload: object): unknown
  computer_use_overlay_hide(): unknown
}

interface DeviceToolCommands {
  device_tool_provider_status(
    payload: Tool & { checkLatest: boolean; verifyAuthorization?: boolean },
  ): DeviceToolProviderStatus
  /**
   * The operation is one of two words and no boolean. `expectedRevision` may be left out, so a
   * handler can't count on it.
   */
  device_tool_provider_set_state(
    payload: Tool & { operation: 'enable' | 'disable'; expectedRevision?: string },
  ): DeviceToolProviderStatus
  /** Installs the tool's component, or its newest version. */
  device_tool_provider_update(payload: Tool & { operationId: string }): DeviceToolProviderStatus
  device_tool_provider_configuration(payload: Tool): object
  /**
   * Has no answer of its own: with `never`, `ReplyTo` leaves a page only the `CommandErrorResult`.
   * For the handler, `[never] extends [void]` holds, so its type asks for no particular answer.
   */
  device_tool_provider_configure(payload: Tool): never
  device_tool_provider_auth_logout(payload: Tool): DeviceToolProviderStatus
  /** Lets the user choose what they lend to a shared project: 1 is a file, 2 a folder. */
  hosted_device_resource_pick(payload: { kind: 1 | 2 }): { path: string | null }
}

/**
 * Hides the global `Request` of the Fetch API within this module. For such a payload
 * `ReceivedPayload` knows just the field `request`, and what lies inside is unknown to the
 * handler.
 */
interface Request<Fields> {
  request: Fields
}

interface Session {
  browserSessionId: string
}

interface Tool {
  tool: DeviceTool
}
