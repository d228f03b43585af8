/*
 * Asks whether this device already serves and switches it on only if it doesn't. The answer to
 * that change decides between success and an error.
 */
import { memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import type { SharingDevice } from './sharing-device.ts'
import { SharingError } from './sharing-error-message.ts'

const CONNECTED = 3

/** Has this device serve as the home of shared projects, and waits until members can reach it. */
export async function ensureHostedResidentEnabled({ ready, invoke }: Pick<SharingDevice, 'ready' | 'invoke'>) {
  await ready('project_sharing:prepare')
  const status = await invoke('agent_runtime_hosted_status')
  if (isServing(status)) return
  // Taken from the status just read, so the query has to come before the change.
  const expectedPreferenceRevision = String(memberOf(status, 'preferenceRevision'))
  const changed = await invoke('agent_runtime_hosted_configure', { enabled: true, expectedPreferenceRevision })
  if (!isServing(changed)) throw new SharingError('sharingConnectionUnavailable')
}

/**
 * Being enabled isn't enough: with any state but 3 it doesn't count as serving.
 */
function isServing(status: unknown): boolean {
  return memberOf(status, 'enabled') === true && memberOf(status, 'state') === CONNECTED
}
