import type { AppUpdateEvent, AppUpdateState } from '../app-update.ts'
import type { DamageReport } from '../damage-reports.ts'
import type { DiagnosticOperations, DiagnosticRequest } from '../diagnostic-reports.ts'
import type { DesktopSystemAnswer } from '../system-information.ts'

/** The application itself: its updates and reports, and what it does for pages beyond their windows. */
export interface ApplicationCommands {
  app_update_get_state(): AppUpdateState
  app_update_get_installation_id(): { installationId: string }
  /** These two answer the last event of what they started. */
  app_update_check(): AppUpdateEvent
  app_update_download(): AppUpdateEvent
  app_update_install(): void

  /** What the user hasn't seen yet. The event `damage-reported` tells that there may be more. */
  damage_report_list(): DamageReport[]
  damage_report_reveal(payload: { keptPath: string }): void
  damage_report_settle(payload: { keptPath: string }): void

  desktop_claim_ambient_cue(payload: { key: string }): { claimed: boolean }
  desktop_diagnostic_report(payload: DiagnosticRequest): ReturnType<DiagnosticOperations[keyof DiagnosticOperations]>
  desktop_get_cursor_point(): { x: number; y: number; screenX: number; screenY: number }
  desktop_get_system_information(): DesktopSystemAnswer
  desktop_keep_awake_get(): { enabled: boolean }
  /** Answers what holds now, which may not be what was wanted. */
  desktop_keep_awake_set(payload: { enabled: boolean }): { enabled: boolean }
  desktop_open_new_window(): { opened: boolean }
  node_sandbox_get_init_state(): { ready: boolean; message: string }

  /** To servers on this computer only. What goes wrong on the way is an answer. */
  desktop_http_fetch(payload: DesktopHttpRequest): DesktopHttpResponse | DesktopHttpFailure
  desktop_http_cancel(payload: { requestId: string; reason: string }): DesktopHttpCancelResult

  desktop_get_figma_canvas_writer_status(): CanvasWriterStatus
  desktop_install_figma_canvas_writer_companion(): CanvasWriterInstallation
  desktop_prepare_quillstead_plugin_skill_archives(payload: { pluginId: string; version: string }): PluginSkillArchives
  /** Lets the user choose one; without a choice the path is empty. */
  local_skill_archive_pick_file(): { canceled: boolean; filePath: string }
  local_skill_archive_download(payload: SkillArchiveDownload): DownloadedSkillArchive

  /** The page speaks the service's language here. */
  task_hub_open_external_decision(payload: {
    decision_token: string
    access_token: string
    api_origin: string
    browser_session_id?: string
  }): ExternalDecisionReceipt
}

export interface DesktopHttpRequest {
  requestId: string
  url: string
  method: string
  headers: Record<string, string>
  /** Text, or else bytes. */
  body?: string
  bodyBytes?: ArrayBuffer
  timeoutMs?: number
}

export interface DesktopHttpResponse {
  status: number
  statusText: string
  headers: [name: string, value: string][]
  /** Absent for the statuses that have no body. */
  bodyBase64?: string
  /** After redirects. */
  url: string
}

export interface DesktopHttpFailure {
  error: { code: string; message: string; data: Record<string, unknown> }
}

export type DesktopHttpCancelResult =
  | { requestId: string; cancelled: true }
  | { requestId: string; cancelled: false; code: 'DESKTOP_HTTP_REQUEST_NOT_FOUND' }
  | { cancelled: false; code: 'DESKTOP_HTTP_CANCEL_MISSING_REQUEST_ID' }

/** The service of this computer by which the agent draws in Figma, and the plug-in there that it needs. */
export interface CanvasWriterStatus {
  readonly running: boolean
  readonly endpoint: string
  readonly companionConnected: boolean
  /** The plug-in reads and draws. An older one does only one of them, and has to be started anew. */
  readonly fullDuplexReady: boolean
  readonly companions: readonly unknown[]
  readonly queuedJobs: number
  readonly activeJobs: number
}

/** Where the plug-in for Figma lies now, and what has been done for the user already. */
export interface CanvasWriterInstallation {
  readonly changed: boolean
  readonly manifestPath: string
  readonly pathCopied: boolean
  readonly revealed: boolean
  readonly figmaOpened: boolean
  readonly version: string
}

/** The skills that come with one version of a plug-in, as files of this computer. */
export interface PluginSkillArchives {
  readonly pluginId: string
  readonly version: string
  /** One for each skill of this plug-in version. */
  readonly archives: readonly PluginSkillArchive[]
}

export interface PluginSkillArchive {
  readonly name: string
  readonly archivePath: string
  /** In lower-case hexadecimal digits. */
  readonly sha256: string
}

export interface SkillArchiveDownload {
  readonly url: string
  readonly filename?: string
  /** What arrives with another digest is thrown away. */
  readonly sha256?: string
  /** 25 MiB without it. */
  readonly maxBytes?: number
}

export interface DownloadedSkillArchive {
  readonly filePath: string
  readonly fileName: string
  readonly size: number
  /** In lower-case hexadecimal digits. */
  readonly sha256: string
}

export interface ExternalDecisionReceipt {
  readonly action_id: string
  readonly status: 'open_dispatched'
  /** Whether the service knows that the page was opened. */
  readonly acknowledged: boolean
}
