/** What the agent's device is told of the connections, for work that begins without a page. */
import type { ConnectionList } from '@quillstead/agent-device/wire/vault-messages'
import type { ConnectedModel, ModelConnectionRecord, ModelProviderRow } from '@quillstead/types/model-connections'
import { makesOnlyPictures } from '@quillstead/types/picture-models'
import type { DeviceModelAddress } from '@quillstead/types/product-requests'
import { isUsableProvider } from '@quillstead/types/usable-provider'

export interface ConnectionListSources {
  records: readonly ModelConnectionRecord[]
  /** Of the same records, in the order in which pages offer their models. */
  rows: readonly ModelProviderRow[]
  defaultModel: ConnectedModel | null
  visionAux: ConnectedModel | null
}

/** The chosen model counts as long as it can be used. Then it is the first that can, as in a page. */
export function connectionListOf({ records, rows, defaultModel, visionAux }: ConnectionListSources): ConnectionList {
  const usable = rows.filter(isUsableProvider)
  const pictureMakers = usable
    .filter(({ api_mode }) => api_mode === 'openai')
    .flatMap(({ connection_id, model_descriptors }) =>
      model_descriptors.filter(({ id }) => makesOnlyPictures(id)).map(({ id }) => ({ connection_id, model_id: id })),
    )

  function addressOf({ connection_id, model_id }: ConnectedModel): DeviceModelAddress | null {
    const row = usable.find((each) => each.connection_id === connection_id)
    if (!row) return null
    const { credential_ref = '' } = records.find((each) => each.connection_id === connection_id) ?? {}
    const provider = { base_url: row.base_url ?? '', api_format: row.api_mode ?? '' }
    return { connection_id, model_id, provider, credential_ref }
  }

  function routeTo(model: ConnectedModel): ConnectionList['defaultRoute'] {
    const address = addressOf(model)
    if (!address) return null
    const { model_descriptors = [] } = usable.find((row) => row.connection_id === model.connection_id) ?? {}
    const { vision_enabled: vision = false, context_window } =
      model_descriptors.find(({ id }) => id === model.model_id) ?? {}
    const vision_aux = vision || !visionAux ? null : addressOf(visionAux)
    const maker = pictureMakers.find(({ connection_id }) => connection_id === model.connection_id) ?? pictureMakers[0]
    const picture_maker = maker && addressOf(maker)
    return {
      route_kind: 'device_direct',
      ...address,
      vision,
      ...(vision_aux && { vision_aux }),
      ...(context_window && { context_window }),
      ...(picture_maker && { picture_maker }),
    }
  }

  const [first] = usable.flatMap(({ connection_id, model_descriptors }) =>
    model_descriptors
      .filter(({ id, picker_visible }) => picker_visible && !makesOnlyPictures(id))
      .map(({ id }) => ({ connection_id, model_id: id })),
  )
  return {
    connectionIds: records.filter(({ enabled }) => enabled).map(({ connection_id }) => connection_id),
    defaultRoute: (defaultModel && routeTo(defaultModel)) ?? (first ? routeTo(first) : null),
  }
}
