/** The shell's updater, as every one of its events describes it whole. */
export interface AppUpdateState {
  /** False in development. */
  available: boolean
  enabled: boolean
  /** Who brings new versions: the application itself, the operating system, or nobody. */
  source: 'application' | 'system' | 'none'
  checking: boolean
  downloading: boolean
  downloaded: boolean
  appVersion: string
  feedUrl: string
  /** These two are the update client's own records. */
  latestInfo: unknown
  downloadedInfo: unknown
  lastError: AppUpdateError | null
}

export interface AppUpdateError {
  message: string
  name: string
  stack: string | undefined
  /** On whose disk there is no room for the update. */
  fullFolder?: string
}

/** Payload of the event "app-update". */
export interface AppUpdateEvent {
  event: AppUpdateEventName
  state: AppUpdateState
  info?: unknown
  /** With `percent`. */
  progress?: unknown
  error?: AppUpdateError | null
  files?: string[]
  reason?: string
}

export type AppUpdateEventName =
  | 'checking'
  | 'available'
  | 'not_available'
  | 'checked'
  | 'download_started'
  | 'download_progress'
  | 'downloaded'
  | 'download_completed'
  | 'install_started'
  | 'failed'
  | 'disabled'
