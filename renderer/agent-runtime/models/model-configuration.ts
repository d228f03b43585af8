import {
  type ModelCatalogSnapshot,
  type ModelDescriptor,
  type ModelSelection,
  QUILLSTEAD_CLOUD,
} from '../../model-connections/model-records.ts'
import { equalSelections, isSameModel, normalizeModelSelection } from '../../model-connections/model-selection.ts'
import { DEFAULT_MODEL_ID, isCloudAlias, keptReasoningEffort } from '../../model-connections/model-vocabulary.ts'

/** With what a conversation's next message is answered. */
export interface ModelConfiguration {
  /** The model's id, or one of the cloud's classes. */
  model: string
  modelSelection?: ModelSelection
  reasoningEffort?: string
}

/**
 * Brings a stored choice up to date with the models that there are. A model of the cloud that has gone gives way to the
 * cloud's default; one of the user's own stays chosen, and whoever sends to it learns what is wrong.
 */
export function resolveConversationModelConfiguration(
  snapshot: ModelCatalogSnapshot,
  stored: ModelConfiguration,
): ModelConfiguration {
  const model = stored.model.trim() || DEFAULT_MODEL_ID
  const modelSelection = stored.modelSelection && normalizeModelSelection(stored.modelSelection)
  const configuration = { model, ...(modelSelection && { modelSelection }) }
  const found = findCatalogModelForSelection(snapshot, configuration)
  const mayGiveWay = model !== DEFAULT_MODEL_ID && isOfCloud(modelSelection)
  const usable = found?.selectable ? found : mayGiveWay ? defaultCloudModel(snapshot) : undefined
  if (!usable) return configuration

  const { selection, compatibilityModel } = usable
  const reasoningEffort = keptReasoningEffort(compatibilityModel, stored.reasoningEffort)
  return { model: selection.modelId, modelSelection: selection, ...(reasoningEffort && { reasoningEffort }) }
}

/** A choice still counts after its connection was saved anew. */
export function findCatalogModelForSelection(
  { models }: ModelCatalogSnapshot,
  { model, modelSelection }: ModelConfiguration,
): ModelDescriptor | undefined {
  if (!modelSelection) return models.find((entry) => entry.selection.modelId === model || isCloudAlias(entry, model))
  const wanted = normalizeModelSelection(modelSelection)
  return (
    models.find(({ selection }) => equalSelections(selection, wanted)) ??
    models.find(({ selection }) => isSameModel(selection, wanted)) ??
    (isOfCloud(wanted) ? models.find((entry) => isCloudAlias(entry, wanted.modelId)) : undefined)
  )
}

export function defaultCloudModel({ models }: ModelCatalogSnapshot): ModelDescriptor | undefined {
  const offered = models.filter(
    ({ catalogSource, selectable, pickerVisible }) => catalogSource === QUILLSTEAD_CLOUD && selectable && pickerVisible,
  )
  return offered.find(({ compatibilityModel }) => compatibilityModel.is_default === true) ?? offered[0]
}

function isOfCloud(selection: ModelSelection | undefined): boolean {
  return !selection || selection.expectedRouteKind === QUILLSTEAD_CLOUD
}
