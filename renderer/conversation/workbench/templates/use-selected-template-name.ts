/*
 * Finds a name to show for the selected template. It asks the service whenever selection, catalog
 * or reader changes or refresh is called, and until an answer comes the name is taken from the
 * listed templates or, failing that, from a general text.
 */
import { type PresentationTemplateRef, samePresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { computed, ref, watch } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { PresentationTemplate, PresentationTemplateCatalog } from './template-records.ts'

export interface SelectedTemplateInputs {
  selection: () => PresentationTemplateRef | undefined
  catalog: () => PresentationTemplateCatalog
  identity: () => string
  /** Those that the library shows. */
  listed: () => readonly PresentationTemplate[]
  failure: (error: unknown) => string
}

/** What the chosen template is called, as soon as that is known. */
export function useSelectedTemplateName({ selection, catalog, identity, listed, failure }: SelectedTemplateInputs) {
  const told = ref('')
  const error = ref('')
  const attempt = ref(0)

  watch(
    [() => JSON.stringify(selection()), catalog, identity, attempt],
    async (_now, _before, onCleanup) => {
      told.value = ''
      error.value = ''
      const wanted = selection()
      if (!wanted) return
      const asked = new AbortController()
      // Registered before the wait; a later run or the end of the scope then aborts this request,
      // and its answer is ignored.
      onCleanup(() => asked.abort())
      try {
        const { name } = await catalog().inspect(wanted, asked.signal)
        if (!asked.signal.aborted && typeof name === 'string') told.value = name.trim()
      } catch (reason) {
        if (!asked.signal.aborted) error.value = failure(reason)
      }
    },
    { immediate: true },
  )

  return {
    error,
    name: computed(() => {
      const wanted = selection()
      const known = listed().find(({ template_ref }) => wanted && samePresentationTemplateRef(template_ref, wanted))
      // A blank answer is trimmed to nothing and falls through like a missing one. A failed
      // request leaves the listed name in place.
      return told.value || known?.name || translate('desktop.vnext.conversation.composer.templates.selected')
    }),
    refresh: () => void attempt.value++,
  }
}
