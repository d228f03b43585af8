import { readonly, ref, type Ref } from 'vue'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { translate } from '../text/translate.ts'
import type { FormFault } from './form-rules.ts'

/** Tells the user of the first thing that is wrong with a form, and marks the field. */
export function useFormFaults(source: string): {
  faultyField: Readonly<Ref<string | undefined>>
  /** Gets what is wrong with each field, in their order. Answers whether all is well. */
  check(faults: Record<string, FormFault>): boolean
} {
  const faultyField = ref<string>()
  return {
    faultyField: readonly(faultyField),
    check(faults) {
      const [field, fault] = Object.entries(faults).find(([, found]) => found) ?? []
      faultyField.value = field
      if (fault) clientFeedback.toast({ level: 'error', content: translate(fault), source })
      return !fault
    },
  }
}
