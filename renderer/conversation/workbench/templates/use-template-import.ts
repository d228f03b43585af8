import { onScopeDispose, ref } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { PresentationTemplate, PresentationTemplateCatalog } from './template-records.ts'

export interface TemplateImportInputs {
  catalog: () => PresentationTemplateCatalog
  disabled: () => boolean
  failure: (error: unknown) => string
  /** The library has something new to read. */
  onDone: () => void
}

/** Gives the user's own presentations to the service, which makes templates of them. One at a time. */
export function useTemplateImport({ catalog, disabled, failure, onDone }: TemplateImportInputs) {
  const importing = ref(false)
  /** What the file is called that is on its way. */
  const uploadName = ref<string>()
  const error = ref('')
  let current: AbortController | undefined

  function stop(): void {
    current?.abort()
    importing.value = false
    uploadName.value = undefined
    error.value = ''
  }

  async function run(ask: (signal: AbortSignal) => Promise<unknown>): Promise<void> {
    const { signal } = (current = new AbortController())
    importing.value = true
    error.value = ''
    try {
      await ask(signal)
      if (!signal.aborted) onDone()
    } catch (reason) {
      if (!signal.aborted) error.value = failure(reason)
    }
    if (signal.aborted) return
    importing.value = false
    uploadName.value = undefined
  }

  onScopeDispose(stop)

  return {
    importing,
    uploadName,
    error,
    stop,

    /** Answers whether the file is on its way. */
    importFile(file: File): boolean {
      if (disabled() || importing.value) return false
      if (!FILE_NAME.test(file.name)) {
        error.value = translate('desktop.vnext.conversation.composer.templates.pptxOnly')
        return false
      }
      uploadName.value = file.name.replace(FILE_NAME, '')
      void run((signal) => catalog().import(file, crypto.randomUUID(), signal))
      return true
    },

    /** Makes a template of the user's usable that is older than what uses it. */
    async upgrade({ scope, template_ref }: PresentationTemplate): Promise<void> {
      const service = catalog()
      if (scope !== 'private' || !service.upgrade || disabled() || importing.value) return
      await run((signal) => service.upgrade!(template_ref, signal))
    },
  }
}

const FILE_NAME = /\.pptx$/i
