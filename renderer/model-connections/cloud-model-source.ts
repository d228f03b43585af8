/*
 * Turns the cloud's model list into catalog entries. A load asks the list API for enabled models,
 * passes on the wish for a fresh answer, and maps each model to a selection, its capabilities and
 * a copy in the cloud's own format.
 */
import { isUsableReply, type ChatModelListApi } from './chat-model-list-api.ts'
import type { ModelCatalogSource, SourceModel } from './model-catalog.ts'
import { QUILLSTEAD_CLOUD, type ChatModel } from './model-records.ts'
import { CLOUD_PROVIDER_ID, normalizeModelSelection } from './model-selection.ts'

/** The cloud service's own models. */
export class CloudModelCatalogSource implements ModelCatalogSource {
  readonly id = QUILLSTEAD_CLOUD
  readonly #api: Pick<ChatModelListApi, 'getModelList'>

  constructor(api: Pick<ChatModelListApi, 'getModelList'>) {
    this.#api = api
  }

  async load({ forceRefresh }: { forceRefresh: boolean }): Promise<SourceModel[]> {
    const reply = await this.#api.getModelList(true, { forceRefresh })
    // Throwing tells the catalog that the source failed, so it keeps the cloud models it had. An
    // empty list with status 200 is usable and does replace them.
    if (!isUsableReply(reply)) throw new Error(reply.message || 'Quillstead Cloud model catalog is unavailable')
    return reply.data.models.map(describe)
  }
}

function describe(model: ChatModel): SourceModel {
  // An empty string counts as missing: with api_provider '' and provider 'x' the id is 'x'.
  const providerId = (model.api_provider || model.provider || CLOUD_PROVIDER_ID).trim()
  // A model counts as disabled only if the cloud says false; a missing flag means enabled.
  const enabled = model.enabled !== false
  return {
    selection: normalizeModelSelection({
      schemaVersion: 1,
      expectedRouteKind: QUILLSTEAD_CLOUD,
      modelId: model.id,
    }),
    displayName: model.name || model.id,
    providerDisplayName: model.provider || providerId,
    catalogSource: QUILLSTEAD_CLOUD,
    origin: 'platform',
    enabled,
    selectable: enabled,
    pickerVisible: true,
    availability: enabled ? 'ready' : 'disabled',
    capabilities: {
      tools: model.tools_enabled,
      vision: model.vision_enabled,
      inputModalities: model.input_modalities,
      reasoning: model.reasoning_enabled,
      protocols: model.api_format ? [model.api_format] : [],
      contextWindow: model.context_window,
      maxOutputTokens: model.max_output_tokens,
    },
    compatibilityModel: { ...model, provider: model.provider || providerId, api_provider: providerId },
  }
}
