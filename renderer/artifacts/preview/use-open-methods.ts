import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import { computed, shallowRef, watch } from 'vue'
import { describeError } from '../../shell/diagnostics/ui-error.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { translate } from '../../shell/text/translate.ts'
import type { SavedFile } from './use-artifact-save.ts'

/**
 * The applications that can open the file, and the one that opens it next. Before that the file is saved: the other
 * application would go on with an older text, and write it over the newer one.
 */
export function useOpenMethods(file: () => SavedFile, isOffered: () => boolean, save: () => Promise<unknown>) {
  const methods = shallowRef<LocalOpenMethod[]>([])
  const chosenId = shallowRef('')
  const failure = shallowRef('')
  const loading = shallowRef(false)
  const opening = shallowRef(false)
  let generation = 0

  async function load() {
    const current = ++generation
    methods.value = []
    failure.value = ''
    loading.value = false
    const { artifact, workspace, repository } = file()
    if (!isOffered() || !repository.listOpenMethods) return
    loading.value = true
    try {
      const found = await repository.listOpenMethods({ artifact, workspace })
      if (current !== generation) return
      methods.value = found.length > 0 ? found : [systemDefault()]
    } catch (error) {
      if (current !== generation) return
      const fallback = translate('desktop.shared.artifacts.preview.openMethodsFailed')
      failure.value = error instanceof Error ? describeError(error, fallback) : fallback
    } finally {
      if (current === generation) loading.value = false
    }
  }

  async function open(method: LocalOpenMethod) {
    const { artifact, workspace, repository } = file()
    if (opening.value || !repository.openWithMethod) return
    opening.value = true
    try {
      await save()
      await repository.openWithMethod({ artifact, workspace, method })
    } catch (error) {
      const source = 'QuillsteadArtifactPreview'
      clientFeedback.error(describeError(error, translate('desktop.shared.artifacts.preview.openFailed')), { source })
    } finally {
      opening.value = false
    }
  }

  watch([() => file().artifact.id, () => file().repository, isOffered], load, { immediate: true })

  return {
    methods,
    selected: computed(() => {
      const isChosen = ({ id }: LocalOpenMethod) => id === chosenId.value
      return methods.value.find(isChosen) ?? methods.value.find(({ isDefault }) => isDefault) ?? methods.value[0]
    }),
    failure,
    loading,
    opening,
    load,
    open,
    select(method: LocalOpenMethod) {
      chosenId.value = method.id
      void open(method)
    },
  }
}

function systemDefault(): LocalOpenMethod {
  const label = translate('desktop.shared.artifacts.preview.systemDefaultApp')
  return { id: 'default', label, mode: 'default', preferredApp: '' }
}
