import type { VaultAuthorizationProgress } from '@quillstead/types/agent-runtime-device'
import { computed, shallowReadonly, shallowRef, type Ref } from 'vue'
import { hasTransientCode, memberOf } from '../../shell/diagnostics/thrown-values.ts'

/**
 * What the page shows of its agent's readiness. It is part of the page's first script, so it brings in nothing else of
 * ours.
 */

export type DesktopSessionReadinessState =
  | 'signed_out'
  /** The sign-in is being verified. */
  | 'auth_validating'
  /** The device is starting for it. */
  | 'runtime_starting'
  | 'ready'
  /** Failed, but the next request may succeed. */
  | 'degraded'
  /** Failed for good, as long as neither the user nor somebody else signs in anew or tries again on purpose. */
  | 'fatal'
  /** The sign-in is over. */
  | 'expired'

export interface DesktopRuntimeReadiness {
  state: DesktopSessionReadinessState
  /** What led to the state, with the code of a failure at its end. */
  reason: string
  /** Counts how often it has become busy. */
  generation: number
  /** Since when it has been busy, in milliseconds since the epoch. Absent when it isn't. */
  startedAt?: number
  /** When it was last heard of as not busy. Absent while it is. */
  settledAt?: number
  /** What the starting device is at. */
  startupStage?: StartupStage
}

/** Others aren't shown. */
const STARTUP_STAGES = [
  'authorizing',
  'preparing_service',
  'connecting',
  'opening_persistence',
  'migrating_persistence',
  'checking_integrity',
  'checking_relations',
  'checking_authority',
  'persistence_ready',
  'restoring',
  'starting',
] as const

export type StartupStage = (typeof STARTUP_STAGES)[number]

/**
 * Whether what has failed may succeed at the next try. Most failures of the device say so themselves, such as that of one
 * that has ended as soon as it was ready.
 */
export function isTransientFailure(error: unknown): boolean {
  return memberOf(error, 'retryable') === true || hasTransientCode(error)
}

export interface PublishedState {
  readiness: Readonly<Ref<DesktopRuntimeReadiness>>
  /** The device can't open its vault before the user allows it. */
  needsVaultAuthorization: Readonly<Ref<boolean>>
  readinessNeedsAttention: Readonly<Ref<boolean>>
  /** Null when nobody is being asked. */
  vaultAuthorizationProgress: Readonly<Ref<VaultAuthorizationProgress | null>>

  changeState(state: DesktopSessionReadinessState, reason: string): void
  /** Counts only while the device is starting. */
  enterStage(stage: string): void
  showVaultAuthorization(progress: VaultAuthorizationProgress | null): void
}

export function createPublishedState(): PublishedState {
  const readiness = shallowRef<DesktopRuntimeReadiness>({ state: 'signed_out', reason: 'initial', generation: 0 })
  const vaultAuthorization = shallowRef<VaultAuthorizationProgress | null>(null)
  return {
    readiness: shallowReadonly(readiness),
    needsVaultAuthorization: computed(() => VAULT_IS_CLOSED.test(readiness.value.reason)),
    readinessNeedsAttention: computed(() => ['degraded', 'fatal', 'expired'].includes(readiness.value.state)),
    vaultAuthorizationProgress: shallowReadonly(vaultAuthorization),

    changeState(state, reason) {
      const { generation, startedAt } = readiness.value
      const now = Date.now()
      readiness.value = isBusy(state)
        ? { state, reason, generation: startedAt ? generation : generation + 1, startedAt: startedAt ?? now }
        : { state, reason, generation, settledAt: now }
    },
    enterStage(stage) {
      const startupStage = STARTUP_STAGES.find((shown) => shown === stage)
      if (readiness.value.state === 'runtime_starting' && startupStage) {
        readiness.value = { ...readiness.value, startupStage }
      }
    },
    showVaultAuthorization: (progress) => void (vaultAuthorization.value = progress),
  }
}

/** Written by the one owner of the agent's readiness. */
export const publishedState = createPublishedState()

export const {
  readiness: desktopRuntimeReadiness,
  needsVaultAuthorization,
  readinessNeedsAttention,
  vaultAuthorizationProgress,
} = publishedState

const VAULT_IS_CLOSED = /(?:^|:)DEVICE_IDENTITY_VAULT_(?:AUTHORIZATION_REQUIRED|AUTHORIZATION_NOT_RETAINED)$/

function isBusy(state: DesktopSessionReadinessState): boolean {
  return state === 'auth_validating' || state === 'runtime_starting'
}
