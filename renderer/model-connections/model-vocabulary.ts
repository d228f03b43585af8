import { ownMember } from '@quillstead/types/json-object'
import type { ModelConnectionRecord } from '@quillstead/types/model-connections'
import { makesOnlyPictures } from '@quillstead/types/picture-models'
import { REASONING_EFFORTS, type ReasoningEffort } from '@quillstead/types/reasoning-efforts'
import { type ChatModel, type ModelCatalogSnapshot, type ModelDescriptor, QUILLSTEAD_CLOUD } from './model-records.ts'

/** The cloud's class of models that stands for "whichever is the default". */
export const DEFAULT_MODEL_ID = 'chat.balanced'

/**
 * Whether the agent's device has images described for models that can't see. If it didn't, such models would take no
 * images, and nobody would be asked which model should describe them.
 */
export const DEVICE_DESCRIBES_IMAGES: boolean = true

export { REASONING_EFFORTS, type ReasoningEffort }

export function normalizeReasoningEffort(value: unknown): ReasoningEffort | undefined {
  const wanted = typeof value === 'string' ? value.trim() : ''
  return REASONING_EFFORTS.find((effort) => effort === wanted)
}

/** The efforts among which the user may choose. */
export function offeredReasoningEfforts(model: ChatModel): readonly ReasoningEffort[] {
  if (model.reasoning_enabled === false) return []
  return REASONING_EFFORTS.filter((effort) => model.reasoning_efforts?.includes(effort))
}

/** What remains of a wanted effort with this model. */
export function keptReasoningEffort(model: ChatModel, wanted?: string): ReasoningEffort | undefined {
  return offeredReasoningEfforts(model).find((effort) => effort === wanted)
}

/** A model that the catalog doesn't list sees if the user said so when adding it to the connection. */
export function seesImages(
  model: ModelDescriptor | undefined,
  connection: ModelConnectionRecord | null,
  modelId: string,
): boolean {
  if (model) return model.capabilities.vision === true
  return ownMember(connection?.manual_models, modelId)?.vision_enabled === true
}

/** The model of new conversations as long as the user hasn't chosen one. */
export function firstUsableModel(snapshot: ModelCatalogSnapshot): ModelDescriptor | undefined {
  return snapshot.models.find(
    ({ selectable, pickerVisible, selection }) => selectable && pickerVisible && !makesOnlyPictures(selection.modelId),
  )
}

/** Whether the cloud also knows the model by that id. */
export function isCloudAlias({ catalogSource, compatibilityModel }: ModelDescriptor, id: string): boolean {
  return catalogSource === QUILLSTEAD_CLOUD && (compatibilityModel.aliases ?? []).some((alias) => alias.trim() === id)
}
