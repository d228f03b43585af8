import { reactive } from 'vue'
import { memberOf } from '../diagnostics/thrown-values.ts'

/** The shell's updater, as every one of its events describes it whole. */
export interface AppUpdateState {
  /** False in development. */
  available: boolean
  enabled: boolean
  checking: boolean
  downloading: boolean
  downloaded: boolean
  appVersion: string
  feedUrl: string
  /** These two are the update client's own records. */
  latestInfo: unknown
  downloadedInfo: unknown
  lastError: unknown
}

export interface PageUpdateState extends AppUpdateState {
  /** Only with it are events reported to the product's cloud. */
  installationId: string | null
  /** 0 to 100. */
  progressPercent: number
  progress: unknown
}

export const pageUpdateState = reactive<PageUpdateState>({
  available: false,
  enabled: false,
  checking: false,
  downloading: false,
  downloaded: false,
  appVersion: '',
  feedUrl: '',
  latestInfo: null,
  downloadedInfo: null,
  lastError: null,
  installationId: null,
  progressPercent: 0,
  progress: null,
})

export function versionOf(info: unknown): string | undefined {
  const version = memberOf(info, 'version')
  return typeof version === 'string' && version ? version : undefined
}
