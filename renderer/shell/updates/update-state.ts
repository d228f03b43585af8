import type { AppUpdateState } from '@quillstead/types/app-update'
import { reactive } from 'vue'
import { memberOf } from '../diagnostics/thrown-values.ts'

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
  source: 'none',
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
