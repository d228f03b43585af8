import { computed, shallowRef } from 'vue'
import { getModelPreferenceStore, type ModelPreference } from '../../../model-connections/model-preferences.ts'
import { DEVICE_DIRECT, type ModelSelection } from '../../../model-connections/model-records.ts'
import {
  DEFAULT_MODEL_ID,
  firstUsableModel,
  keptReasoningEffort,
  type ReasoningEffort,
} from '../../../model-connections/model-vocabulary.ts'
import { findPickedModel } from '../../../model-connections/picker-model.ts'
import { useModelCatalog } from '../../../model-connections/use-model-catalog.ts'
import { attempt, notify } from './provider-operations.ts'

/** The model with which new conversations begin. Until the user chooses one, it is the first that can be used. */
export function useDefaultModel() {
  const { catalog, snapshot } = useModelCatalog()
  const store = getModelPreferenceStore()
  const stored = shallowRef(store.default())

  const preference = computed((): ModelPreference => {
    if (stored.value.preference) return stored.value.preference
    const selection = firstUsableModel(snapshot.value)?.selection
    return { model: selection?.modelId ?? DEFAULT_MODEL_ID, modelSelection: selection }
  })
  /** Whether requests go to a provider of the user's own. */
  const isOwn = computed(
    () => findPickedModel(snapshot.value.models, preference.value)?.catalogSource === DEVICE_DIRECT,
  )

  function read() {
    stored.value = store.default()
  }

  async function save(choice: () => ModelPreference) {
    const failure = await attempt('Failed to save the default model selection', () => {
      stored.value = store.setDefault(choice(), stored.value.revision)
    })
    // Another window may have changed it.
    if (failure) read()
    else notify('success', 'desktop.settings.models.feedback.defaultSaved')
  }

  return {
    preference,
    isOwn,
    read,
    /** What else the user wants of new conversations stays, as far as this model can do it. */
    chooseModel: (selection: ModelSelection) =>
      save(() => {
        const model = catalog.descriptorForSelection(selection)
        if (!model?.selectable) throw new Error('The chosen model cannot be used')
        const { preference: previous } = stored.value
        return {
          ...previous,
          model: model.selection.modelId,
          modelSelection: model.selection,
          reasoningEffort: keptReasoningEffort(model.compatibilityModel, previous?.reasoningEffort),
        }
      }),
    chooseEffort: (reasoningEffort: ReasoningEffort) => save(() => ({ ...preference.value, reasoningEffort })),
  }
}
