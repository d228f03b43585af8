/*
 * Handles the permissions for operating the computer: it turns an observation into a status, has
 * the system ask for the kinds that are wanted, and finds the address of the matching settings
 * page. A request runs in a fixed order, first the prompts, then a fresh status, then the settings
 * for what is still missing. Prompting, reading and opening are steps passed in by the caller, so
 * nothing here touches the system itself.
 */
import { fieldsOf, parameter, parametersOf, type Fields } from '@quillstead/computer-use-helper/two-forms'
import type {
  ComputerUsePermission,
  ComputerUsePermissionReply,
  ComputerUsePermissionsStatus,
  ComputerUsePermissionState,
} from '@quillstead/types/computer-use'

/**
 * Each kind appends its own suffix; without one the address leads to the general privacy page.
 */
const SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy'
export const MACOS_PRIVACY_SETTINGS_URLS = {
  accessibility: `${SETTINGS}_Accessibility`,
  screen_recording: `${SETTINGS}_ScreenCapture`,
  all: SETTINGS,
}

export function computerUsePermissionSettingsUrl(target: unknown): string {
  // A map finds only the keys listed above. On a plain object a target such as "constructor" would
  // find an inherited member instead of falling back to the general page.
  const known = new Map<unknown, string>(Object.entries(MACOS_PRIVACY_SETTINGS_URLS))
  return known.get(target) ?? MACOS_PRIVACY_SETTINGS_URLS.all
}

/** `observed` comes from whatever really operates the computer. */
export function permissionsStatus(observed: unknown, platform: string): ComputerUsePermissionsStatus {
  const { screen_recording: recording, accessibility } = fieldsOf(observed)
  // Only real booleans decide. A missing value or the text "true" gives "unknown", for which the
  // two allowed flags below are false as well.
  const statusOf = (value: unknown): ComputerUsePermissionState => ({
    state: value === true ? 'granted' : value === false ? 'denied' : 'unknown',
    canPrompt: platform === 'darwin',
  })
  return {
    platform,
    screenRecording: statusOf(recording),
    accessibility: statusOf(accessibility),
    observeAllowed: recording === true,
    controlAllowed: accessibility === true,
    supportsDisplayCapture: true,
    supportsWindowCapture: true,
    supportsOcr: false,
  }
}

export interface PermissionRequestSteps {
  platform: string
  prompt(kind: ComputerUsePermission): Promise<void>
  readStatus(): Promise<ComputerUsePermissionsStatus>
  openSettings(target: ComputerUsePermission | 'all'): Promise<void>
}

/** Has the system ask the user for what is wanted, and opens its settings for what is missing, if that is wanted too. */
export async function requestPermissions(
  payload: unknown,
  steps: PermissionRequestSteps,
): Promise<ComputerUsePermissionReply> {
  const request = parametersOf(payload)
  const requested = wantedKinds(request)
  const isMacos = steps.platform === 'darwin'
  // One after the other, and before the status is read, so that the status comes after the last
  // prompt step has ended.
  if (isMacos) for (const kind of requested) await steps.prompt(kind)
  const status = await steps.readStatus()
  const granted = { accessibility: status.accessibility, screen_recording: status.screenRecording }
  // "unknown" counts as missing too, not only "denied".
  const missing = requested.filter((kind) => granted[kind].state !== 'granted')
  const opens = isMacos && parameter(request, 'openSettings') === true && missing.length > 0
  // One missing kind opens its own page; with two, the general page is opened once, while the
  // reply still lists both.
  if (opens) await steps.openSettings(missing.length === 1 ? missing[0]! : 'all')
  return { requested, openedSettings: opens ? missing : [], status }
}

function wantedKinds({ kinds }: Fields): ComputerUsePermission[] {
  // The set drops duplicates, so no kind is prompted for twice. Without a list nothing is
  // requested, but the status is still read and answered.
  const listed = Array.isArray(kinds) ? new Set<unknown>(kinds) : []
  return [...listed].filter((kind) => kind === 'accessibility' || kind === 'screen_recording')
}
