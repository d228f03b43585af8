import { shallowRef, type Ref } from 'vue'
import type { ModelProviderDescriptor } from '../../../model-connections/model-records.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { codeOf, memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { translate, translateValue, type MessageKey, type TextParams } from '../../../shell/text/translate.ts'

/** Changes of connections, one after the other. */
export interface ProviderOperations {
  /** The connections whose turn it is or will be. */
  busy: Readonly<Ref<readonly string[]>>
  run(
    connectionId: string,
    failure: string,
    operate: () => Promise<unknown>,
    tell?: (failure: Failure) => void,
  ): Promise<Failure | null>
}

/** The user has heard that something failed. */
export interface Failure {
  /** Empty when nobody knows why. */
  code: string
  /** In the words of the provider. */
  reason?: string
}

const SOURCE = 'SettingsModelsSection'

export function createProviderOperations(): ProviderOperations {
  const busy = shallowRef<readonly string[]>([])
  let latest: Promise<unknown> = Promise.resolve()

  return {
    busy,
    run(connectionId, failure, operate, tell) {
      busy.value = [...busy.value, connectionId]
      const turn = latest.then(() => attempt(failure, operate, tell)).finally(() => (busy.value = busy.value.slice(1)))
      latest = turn
      return turn
    },
  }
}

/** Null when it went well. */
export async function attempt(
  failure: string,
  operate: () => unknown,
  tell: (failure: Failure) => void = () => notify('error', 'desktop.settings.models.feedback.failed'),
): Promise<Failure | null> {
  try {
    await operate()
    return null
  } catch (error) {
    getLogger(SOURCE).error(failure, error)
    const reason = memberOf(memberOf(error, 'details'), 'reason')
    const told = { code: codeOf(error) ?? '', ...(typeof reason === 'string' && { reason }) }
    tell(told)
    return told
  }
}

/** Why a connection doesn't work, and what the user can do. */
export function describeFailure(
  { code, reason }: Failure,
  provider?: Pick<ModelProviderDescriptor, 'kind' | 'displayName'>,
): string {
  // The addresses of known providers are right.
  const isOffline = code === 'MODEL_PROVIDER_UNREACHABLE' && provider?.kind === 'builtin'
  const text = isOffline
    ? translate('desktop.settings.models.failures.offline', { provider: provider.displayName })
    : translateValue('desktop.settings.models.failures', code, {}, translate('desktop.settings.models.failures.other'))
  return reason ? `${text} ${reason}` : text
}

export function notify(level: 'success' | 'warning' | 'error', text: MessageKey, params?: TextParams): void {
  clientFeedback.toast({ level, content: translate(text, params), source: SOURCE })
}

export function complain(content: string): void {
  clientFeedback.toast({ level: 'error', content, source: SOURCE })
}
