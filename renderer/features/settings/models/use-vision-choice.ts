/*
 * Keeps an editable draft of the stored vision model beside the stored value itself. A change of
 * the stored value resets the draft, chooseConnection edits it, and save writes it back, with null
 * for no model. After each reset or change of connection, the model is brought in line with those
 * offered that can see images.
 */
import { computed, ref, watch } from 'vue'
import type { ModelDescriptor, ModelProviderDescriptor } from '../../../model-connections/model-records.ts'
import { seesImages } from '../../../model-connections/model-vocabulary.ts'
import { saveVisionAuxModel, useVisionAuxModel } from '../../../model-connections/vision-aux-model.ts'
import { translate } from '../../../shell/text/translate.ts'
import { attempt, notify } from './provider-operations.ts'

/** What the user may choose from: their connected providers, and the models of each. */
export interface VisionModels {
  providers: readonly ModelProviderDescriptor[]
  modelsOf(connectionId: string): readonly ModelDescriptor[]
}

/** The choice of the model that describes images for those that can't see. An empty connection stands for none. */
export function useVisionChoice(offered: VisionModels) {
  const stored = useVisionAuxModel()
  const connectionId = ref('')
  const modelId = ref('')
  const isSaving = ref(false)

  const connections = computed(() => [
    { value: '', label: translate('desktop.settings.models.visionAux.none') },
    ...offered.providers.map((provider) => ({ value: provider.connectionId, label: provider.displayName })),
  ])
  const models = computed(() =>
    offered
      .modelsOf(connectionId.value)
      .filter((model) => seesImages(model, null, model.selection.modelId))
      .map(({ selection, displayName }) => ({ value: selection.modelId, label: displayName })),
  )
  /** The stored choice can't be made any more. */
  const isUnavailable = computed(() => stored.value !== null && !isOffered(stored.value.connectionId))
  // A draft can be saved if it differs from the stored choice and is complete. With no connection
  // the model is ignored, so clearing needs none. An unavailable choice counts as changed, which
  // lets the user save the empty draft over it.
  const canSave = computed(() => {
    const hasChanged =
      isUnavailable.value ||
      connectionId.value !== (stored.value?.connectionId ?? '') ||
      (connectionId.value !== '' && modelId.value !== stored.value?.modelId)
    return !isSaving.value && hasChanged && (connectionId.value === '' || modelId.value !== '')
  })

  watch(stored, reset, { immediate: true })

  function reset() {
    const { value } = stored
    // A connection that is no longer offered falls back to none, while stored keeps the old value
    // for isUnavailable.
    connectionId.value = value && isOffered(value.connectionId) ? value.connectionId : ''
    modelId.value = value?.modelId ?? ''
    keepOfferedModel()
  }

  function chooseConnection(id: string) {
    connectionId.value = id
    keepOfferedModel()
  }

  function keepOfferedModel() {
    // Keeps the model if the connection offers it, else takes the first. If the stored model is
    // gone and "seeing" comes first, the draft becomes "seeing" and can be saved; with no models
    // it becomes empty and can't.
    if (!models.value.some(({ value }) => value === modelId.value)) modelId.value = models.value[0]?.value ?? ''
  }

  function isOffered(id: string) {
    return offered.providers.some((provider) => provider.connectionId === id)
  }

  async function save() {
    isSaving.value = true
    const choice = connectionId.value ? { connectionId: connectionId.value, modelId: modelId.value } : null
    // isSaving is cleared in plain sequence below, so this counts on attempt returning a failure
    // instead of throwing it.
    const failure = await attempt('Failed to save the vision auxiliary model', () => saveVisionAuxModel(choice))
    if (!failure) notify('success', 'desktop.settings.models.feedback.saved')
    isSaving.value = false
  }

  return { connectionId, modelId, isSaving, connections, models, isUnavailable, canSave, chooseConnection, save }
}
