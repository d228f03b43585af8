import { onScopeDispose, readonly, ref, watch, type Ref } from 'vue'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { translate } from '../text/translate.ts'
import type { FormFault } from './form-rules.ts'

/** Tells the user of one thing at a time that is wrong with a form, until the form changes or goes. */
export interface FormFaults {
  /** The field to mark. */
  faultyField: Readonly<Ref<string | undefined>>
  /** Gets what is wrong with each field, in their order. Answers whether all is well. */
  check(faults: Record<string, FormFault>): boolean
  /** What the service objects to. */
  tell(fault: string): void
}

/** `form` holds what the user has entered. */
export function useFormFaults(source: string, form: object): FormFaults {
  const faultyField = ref<string>()
  let closeToast: (() => void) | undefined

  function forget() {
    faultyField.value = undefined
    closeToast?.()
    closeToast = undefined
  }
  watch(form, forget)
  onScopeDispose(forget)

  function tell(fault: string) {
    closeToast?.()
    closeToast = clientFeedback.toast({ level: 'error', content: fault, source, dedupe: false })
  }

  return {
    faultyField: readonly(faultyField),
    check(faults) {
      forget()
      const [field, fault] = Object.entries(faults).find(([, found]) => found) ?? []
      faultyField.value = field
      if (fault) tell(translate(fault))
      return !fault
    },
    tell,
  }
}
