import type { ModelCredentialStatus, ModelProviderAvailability } from '@quillstead/types/model-connections'
import type { ModelProviderDescriptor } from '../../../model-connections/model-records.ts'
import type { StateMark } from '../../../shell/kit/state-marks.ts'
import { describeClock, timeFormat } from '../../../shell/text/time-text.ts'
import { translate } from '../../../shell/text/translate.ts'

export interface ProviderState {
  status: ModelProviderAvailability | 'no_models'
  mark: StateMark
  /** What would mend it. */
  repair?: ProviderAction
}

/** What the user can do with a provider. "manage" opens whatever connects it. */
export type ProviderAction = 'manage' | 'connectKey' | 'connectOauth' | 'enable' | 'test' | 'addModel' | 'disconnect'

export function providerState(provider: ModelProviderDescriptor, modelCount: number): ProviderState {
  const { availability, credentialStatus } = provider
  if (!isStored(provider)) return { status: availability, mark: 'open', repair: 'manage' }
  // Where the key is optional, the list calls the provider ready whatever became of its key.
  const status = (availability === 'ready' && KEY_FAULTS[credentialStatus.status]) || availability
  // Its address may be wrong, or nothing is installed there.
  if (status === 'ready' && modelCount === 0) return { status: 'no_models', mark: 'attention', repair: 'manage' }
  return { status, ...STATES[status] }
}

/** Whether the user has connected it, however that went. */
export function isStored({ connectionRevision }: ModelProviderDescriptor): boolean {
  return connectionRevision > 0
}

export function providerMenu(provider: ModelProviderDescriptor) {
  const { authMethods, credentialStatus, enabled, kind } = provider
  const isOffered = {
    test: enabled,
    manage: true,
    addModel: true,
    connectOauth: authMethods.includes('oauth'),
    // A known provider without a key is only switched off by it.
    disconnect: enabled || credentialStatus.configured || kind === 'custom_endpoint',
  }
  return (['test', 'manage', 'addModel', 'connectOauth', 'disconnect'] as const)
    .filter((id) => isOffered[id])
    .map((id) => ({
      id,
      label: nameAction(id, provider),
      tone: id === 'disconnect' ? ('danger' as const) : undefined,
    }))
}

export function nameAction(action: ProviderAction, provider: ModelProviderDescriptor): string {
  const { status, secretKind } = provider.credentialStatus
  const hasKey = status !== 'missing' && status !== 'revoked'
  const names = {
    manage: isStored(provider) ? 'manage' : 'connect',
    connectKey: hasKey ? 'replaceKey' : 'connect',
    connectOauth: secretKind === 'oauth_bundle' ? 'updateOAuth' : 'connectOAuth',
    enable: 'enable',
    test: 'test',
    addModel: 'addModel',
    disconnect: 'disconnect',
  } as const
  return translate(`desktop.settings.models.actions.${names[action]}`)
}

/** How it is reached, its models and its last check, in one line. */
export function providerDetails(provider: ModelProviderDescriptor, modelCount: number): string {
  const { baseUrl, kind, validation } = provider
  const checked =
    validation && `${translate('desktop.settings.models.card.lastValidated')} ${describeTime(validation.validatedAt)}`
  return [kind === 'custom_endpoint' ? baseUrl : describeKey(provider), countModels(modelCount), checked]
    .filter(Boolean)
    .join(' · ')
}

/** What the user should know of it, if anything. */
export function providerNotice(
  { noticeCode, validation }: ModelProviderDescriptor,
  { status }: ProviderState,
): string | undefined {
  if (validation?.answer && noticeCode !== 'credential_unreadable') return tellAnswer(validation.answer)
  const notice = status === 'no_models' ? status : noticeCode
  return notice && translate(`desktop.settings.models.notices.${notice}`)
}

/** What a provider has said when it was asked for its models. */
export function tellAnswer(answer: string): string {
  return translate('desktop.settings.models.notices.answered', { answer })
}

export function countModels(count: number): string {
  return count === 1
    ? translate('desktop.settings.models.card.oneModel')
    : translate('desktop.settings.models.card.modelCount', { count })
}

const KEY_FAULTS: Partial<Record<ModelCredentialStatus, ModelProviderAvailability>> = {
  invalid: 'credential_invalid',
  staged: 'credential_pending',
  revoked: 'credential_required',
}

const STATES: Record<ModelProviderAvailability, Omit<ProviderState, 'status'>> = {
  ready: { mark: 'reached' },
  disabled: { mark: 'off', repair: 'enable' },
  credential_required: { mark: 'attention', repair: 'connectKey' },
  credential_pending: { mark: 'attention', repair: 'connectKey' },
  credential_invalid: { mark: 'failed', repair: 'connectKey' },
  unreachable: { mark: 'failed', repair: 'test' },
}

function describeKey(provider: ModelProviderDescriptor): string {
  const { authMethods, configuration, credentialStatus } = provider
  if (configuration.credential.mode === 'none') return translate('desktop.settings.models.card.noCredential')
  if (!isStored(provider)) {
    return authMethods.map((method) => translate(`desktop.settings.models.authMethods.${method}`)).join(' / ')
  }
  if (credentialStatus.status === 'unreadable') return translate('desktop.settings.models.card.credentialUnreadable')
  if (credentialStatus.status === 'missing') return translate('desktop.settings.models.card.credentialMissing')
  return credentialStatus.secretKind === 'oauth_bundle'
    ? translate('desktop.settings.models.card.oauthConfigured')
    : translate('desktop.settings.models.card.keyConfigured')
}

/** The time of day, or for another day its date. */
function describeTime(time: string): string {
  const date = new Date(time)
  const isToday = date.toDateString() === new Date().toDateString()
  return isToday ? describeClock(date) : timeFormat({ month: 'short', day: 'numeric' }).format(date)
}
