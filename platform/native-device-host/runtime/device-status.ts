import type { PrincipalKind } from '@quillstead/agent-protocol/common'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import type { ProcessBootstrap } from './process-bootstrap.ts'

/** `ready` speaks of the product; once only the local core runs, `process.ready` alone is true. */
export interface DeviceRuntimeStatus extends AgentRuntimeDeviceStatus {
  phase: 'ready' | 'stopped' | 'detached'
  /** How long each stage of the last start took. */
  startupTimingsMs: Record<string, number>
  process: AgentRuntimeDeviceStatus['process'] & {
    restartCount: number
    localCoreDurationMs: number | null
    productBootstrapSchema: string | null
    channelConfigurationApplied: boolean
    channelRuntimeState: string
  }
}

export interface DeviceStartupFailure {
  startupCause: { code: string }
}

/** On whose behalf commands go to the device, and what vouches for them. */
export interface ProductContext {
  deviceId: string
  actor: { tenantId: string; principalId: string; principalKind: PrincipalKind }
  executionGrantTrustRoot: { verified: boolean; keyringId: string }
  osVaultModelCredentialBinding: { verified: boolean; fingerprint: string; expiresAtUnixMs: number }
}

/** Written out, so that the protocol's code isn't loaded for it. */
const PRINCIPAL_KINDS = { USER: 1, SERVICE: 2, SYSTEM: 3 } as const

const YEAR_MS = 365 * 24 * 60 * 60 * 1000

/** Without a fingerprint the device's vault keeps nothing, and no model can be called. */
export function productContextOf(
  { deviceId, actor, keyring }: ProcessBootstrap,
  vaultFingerprint: string | null,
): ProductContext {
  return {
    deviceId,
    actor: { ...actor, principalKind: PRINCIPAL_KINDS[actor.principalKind] },
    // The device takes no command that these keys haven't signed.
    executionGrantTrustRoot: { verified: true, keyringId: keyring.keyringId },
    osVaultModelCredentialBinding: {
      verified: vaultFingerprint !== null,
      fingerprint: vaultFingerprint ?? '',
      expiresAtUnixMs: Date.now() + YEAR_MS,
    },
  }
}

/** What a start is busy with, and how long everything before it took. */
export interface StartStages {
  enter(stage: string): void
  finish(): void
  readonly current: string | null
  readonly durationsMs: Record<string, number>
}

export function createStartStages(): StartStages {
  let since = 0
  let current: string | null = null
  let durationsMs: Record<string, number> = {}

  function finish(): void {
    if (current !== null) durationsMs[current] = (durationsMs[current] ?? 0) + Math.round(performance.now() - since)
    current = null
  }

  return {
    enter(stage) {
      if (current === null) durationsMs = {}
      finish()
      current = stage
      since = performance.now()
    },
    finish,
    get current() {
      return current
    },
    get durationsMs() {
      return { ...durationsMs }
    },
  }
}
