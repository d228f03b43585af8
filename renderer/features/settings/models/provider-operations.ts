import { shallowRef, type Ref } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { translate, type MessageKey, type TextParams } from '../../../shell/text/translate.ts'

/** Changes of connections, one after the other. */
export interface ProviderOperations {
  /** The connections whose turn it is or will be. */
  busy: Readonly<Ref<readonly string[]>>
  run(connectionId: string, failure: string, operate: () => Promise<unknown>): Promise<Failure | null>
}

/** The user has heard that something failed. */
export interface Failure {
  /** Empty when nobody knows why. */
  code: string
}

const SOURCE = 'SettingsModelsSection'

export function createProviderOperations(): ProviderOperations {
  const busy = shallowRef<readonly string[]>([])
  let latest: Promise<unknown> = Promise.resolve()

  return {
    busy,
    run(connectionId, failure, operate) {
      busy.value = [...busy.value, connectionId]
      const turn = latest.then(() => attempt(failure, operate)).finally(() => (busy.value = busy.value.slice(1)))
      latest = turn
      return turn
    },
  }
}

/** Null when it went well. */
export async function attempt(
  failure: string,
  operate: () => unknown,
  tell = () => notify('error', 'desktop.settings.models.feedback.failed'),
): Promise<Failure | null> {
  try {
    await operate()
    return null
  } catch (error) {
    getLogger(SOURCE).error(failure, error)
    tell()
    return { code: codeOf(error) ?? '' }
  }
}

export function notify(level: 'success' | 'warning' | 'error', text: MessageKey, params?: TextParams): void {
  clientFeedback.toast({ level, content: translate(text, params), source: SOURCE })
}
