import { makesOnlyPictures } from '@quillstead/types/picture-models'
import { translate, translateValue } from '../shell/text/translate.ts'
import {
  DEVICE_DIRECT,
  QUILLSTEAD_CLOUD,
  type ChatModel,
  type ModelCatalogSnapshot,
  type ModelDescriptor,
  type ModelSelection,
} from './model-records.ts'
import { equalSelections, isSameModel } from './model-selection.ts'
import { DEFAULT_MODEL_ID, isCloudAlias, offeredReasoningEfforts, type ReasoningEffort } from './model-vocabulary.ts'

/** What the conversation uses now, or the settings hold. */
export interface PickedModel {
  /** Its id, or one of the cloud's classes. */
  model: string
  modelSelection?: ModelSelection
}

/** Decides whether a model may be chosen here. */
export type ModelFilter = (model: ChatModel) => boolean

/** The id of the wanted model, without blanks around it. */
export function pickedModelId({ model, modelSelection }: PickedModel): string {
  return (modelSelection?.modelId ?? model).trim()
}

/**
 * The catalog's entry for what is picked. A choice made before its connection was saved anew still counts; the cloud's
 * default class means the one default model, if there is exactly one.
 */
export function findPickedModel(
  models: readonly ModelDescriptor[],
  { model, modelSelection }: PickedModel,
): ModelDescriptor | undefined {
  const wanted = pickedModelId({ model, modelSelection })
  const mayBeCloud = !modelSelection || modelSelection.expectedRouteKind === QUILLSTEAD_CLOUD
  const isNamed = (entry: ModelDescriptor) => mayBeCloud && isCloudAlias(entry, wanted)

  if (mayBeCloud && (!wanted || wanted === DEFAULT_MODEL_ID)) {
    const defaults = models.filter((entry) => entry.catalogSource === QUILLSTEAD_CLOUD && isEnabledDefault(entry))
    return defaults.length === 1 ? defaults[0] : undefined
  }
  if (!modelSelection) return models.find((entry) => entry.selection.modelId === wanted || isNamed(entry))
  return (
    models.find((entry) => isPicked(entry.selection, modelSelection)) ??
    models.find((entry) => isSameModel(entry.selection, modelSelection)) ??
    models.find(isNamed)
  )
}

/** The models to choose from. A filter that throws refuses. */
export function pickableModels(models: readonly ModelDescriptor[], filter?: ModelFilter): ModelDescriptor[] {
  return models.filter(({ selectable, pickerVisible, compatibilityModel, selection }) => {
    if (!selectable || !pickerVisible || compatibilityModel.enabled === false) return false
    if (makesOnlyPictures(selection.modelId)) return false
    try {
      return filter?.(compatibilityModel) ?? true
    } catch {
      return false
    }
  })
}

/** Says which model is picked, with its provider where there is room for it. */
export function pickedModelLabel(
  { status, loadedAt }: ModelCatalogSnapshot,
  entry: ModelDescriptor | undefined,
  withProvider: boolean,
): string {
  if (entry) return withProvider ? `${entry.providerDisplayName} · ${entry.displayName}` : entry.displayName
  const isFirstLoad = loadedAt === 0 && (status === 'idle' || status === 'loading')
  return translate(`desktop.chat.model.settings.${isFirstLoad ? 'loading' : 'unavailable'}`)
}

/** What a list without models says. */
export function emptyModelListText({ status }: ModelCatalogSnapshot): string {
  if (status === 'idle' || status === 'loading') return translate('desktop.chat.model.settings.loading')
  if (status === 'error' || status === 'degraded') return translate('desktop.chat.model.settings.unavailable')
  return translate('desktop.chat.model.settings.empty')
}

/** An entry of one of the lists. */
export interface PickerEntry {
  key: string
  label: string
  /** A second line. */
  note?: string
}

/** Only the user's own connections are named: the cloud goes without saying. */
export function modelEntry({
  optionKey,
  displayName,
  catalogSource,
  providerDisplayName,
}: ModelDescriptor): PickerEntry {
  return { key: optionKey, label: displayName, note: catalogSource === DEVICE_DIRECT ? providerDisplayName : undefined }
}

export function reasoningEffortEntry(effort: ReasoningEffort): PickerEntry {
  const costsMore = effort === 'max' || effort === 'ultra'
  const note = costsMore ? translate('desktop.chat.model.settings.reasoningMoreUsage') : undefined
  return { key: effort, label: reasoningEffortLabel(effort), note }
}

/** What the row of the reasoning says. */
export function reasoningEffortValue(model: ChatModel | undefined, effort: string | undefined): string {
  if (model?.reasoning_enabled === false) return translate('desktop.chat.model.settings.unsupported')
  const isOffered = model && offeredReasoningEfforts(model).length > 0
  return isOffered && effort ? reasoningEffortLabel(effort) : translate('desktop.chat.model.settings.modelDefault')
}

function reasoningEffortLabel(effort: string): string {
  return translateValue('desktop.chat.model.settings.reasoningEfforts', effort)
}

/** Of the cloud's models only the ids count: a stored choice may name its connection in some older way. */
function isPicked(one: ModelSelection, other: ModelSelection): boolean {
  const areOfCloud = [one, other].every(({ expectedRouteKind }) => expectedRouteKind === QUILLSTEAD_CLOUD)
  if (!areOfCloud) return equalSelections(one, other)
  return (
    one.modelId === other.modelId && (one.catalogModelId ?? one.modelId) === (other.catalogModelId ?? other.modelId)
  )
}

function isEnabledDefault({ compatibilityModel }: ModelDescriptor): boolean {
  return compatibilityModel.enabled === true && compatibilityModel.is_default === true
}
