/*
 * Works out how the device can reach a model through one of the user's own connections.
 * resolveDeviceDirectModelRoute joins the chosen model with its catalog entry and connection
 * record, and resolveDeviceDirectConnection checks the address, format and key reference. The
 * route may also name two helpers: a model that describes images and one that makes pictures. A
 * bad main connection rejects the call, while a helper whose connection is refused is just left
 * out. Only a reference to the key passes through here, not the key.
 */
import type { ModelConnectionRecord } from '@quillstead/types/model-connections'
import { makesOnlyPictures } from '@quillstead/types/picture-models'
import type { DeviceModelAddress, DeviceModelRoute } from '@quillstead/types/product-requests'
import { modelCatalog } from '../../model-connections/app-model-catalog.ts'
import type { ModelCatalog } from '../../model-connections/model-catalog.ts'
import {
  type ModelConnectionService,
  modelConnectionService,
} from '../../model-connections/model-connection-service.ts'
import {
  DEVICE_DIRECT,
  type ModelCatalogSnapshot,
  type ModelProviderDescriptor,
  type ModelSelection,
} from '../../model-connections/model-records.ts'
import { normalizeModelSelection } from '../../model-connections/model-selection.ts'
import { seesImages } from '../../model-connections/model-vocabulary.ts'

/**
 * Just the members that are used, so a caller can pass small substitutes for the catalog and the
 * connection service.
 */
export interface ModelRouteSources {
  catalog: Pick<ModelCatalog, 'load'>
  connections: Pick<ModelConnectionService, 'connection' | 'visionAuxModel'>
}

const PAGE: ModelRouteSources = { catalog: modelCatalog, connections: modelConnectionService }

/**
 * Says how the device reaches a model of the user's own. It names the key, which only the device's vault knows. A failure
 * has the code MODEL_SELECTION_ROUTE_INVALID.
 */
export async function resolveDeviceDirectModelRoute(
  selection: ModelSelection,
  { catalog, connections }: ModelRouteSources = PAGE,
): Promise<DeviceModelRoute> {
  const { expectedRouteKind, connectionId, providerId, modelId } = normalizeModelSelection(selection)
  if (expectedRouteKind !== DEVICE_DIRECT) refuse('Model selection is not a device-direct route')
  // Neither load depends on the other, so they run side by side; if either fails, the whole call
  // rejects.
  const [snapshot, connection] = await Promise.all([catalog.load(), connections.connection(connectionId)])
  // Both ids must match. Without a match the provider is undefined, which the connection check
  // below refuses as not connected.
  const provider = snapshot.providers.find(
    (each) => each.connectionId === connectionId && each.providerId === providerId,
  )
  const address = addressOf(connectionId, modelId, resolveDeviceDirectConnection(connection, provider))
  // The route kind is compared too, so an entry with the same ids that is reached another way
  // isn't mistaken for this one. No match isn't an error here; undefined goes on to seesImages
  // along with the connection and the model id.
  const model = snapshot.models.find(
    ({ selection: { expectedRouteKind: kind, ...each } }) =>
      kind === DEVICE_DIRECT &&
      each.connectionId === connectionId &&
      each.providerId === providerId &&
      each.modelId === modelId,
  )
  const vision = seesImages(model, connection, modelId)
  // A model that sees images needs no other to describe them, so that lookup is skipped. The
  // picture maker is looked up in either case.
  const [vision_aux, picture_maker] = await Promise.all([
    vision ? undefined : resolveVisionAuxRoute(snapshot, connections),
    resolvePictureMaker(snapshot, connections, connectionId),
  ])
  return {
    route_kind: DEVICE_DIRECT,
    ...address,
    vision,
    ...(vision_aux && { vision_aux }),
    ...(picture_maker && { picture_maker }),
  }
}

/** How the device reaches the model that describes images for others. Nothing if there is none that works. */
export async function resolveVisionAuxRoute(
  { providers }: ModelCatalogSnapshot,
  connections: ModelRouteSources['connections'] = modelConnectionService,
): Promise<DeviceModelAddress | undefined> {
  try {
    // The whole lookup lies within the try, so a failed load or a refused connection means no
    // helper, not a failed message.
    const aux = await connections.visionAuxModel()
    if (!aux) return undefined
    const connection = await connections.connection(aux.connection_id)
    const provider = providers.find(({ connectionId }) => connectionId === aux.connection_id)
    return addressOf(aux.connection_id, aux.model_id, resolveDeviceDirectConnection(connection, provider))
  } catch {
    return undefined
  }
}

/** The first model that makes pictures and can be reached: of the message's own connection, else of another. */
async function resolvePictureMaker(
  { models, providers }: ModelCatalogSnapshot,
  connections: ModelRouteSources['connections'],
  ownConnectionId: string,
): Promise<DeviceModelAddress | undefined> {
  // Entries must be selectable and device-direct, and their model must do nothing but make
  // pictures.
  const makers = models
    .filter(({ selectable, catalogSource }) => selectable && catalogSource === DEVICE_DIRECT)
    .map(({ selection }) => selection)
    .filter(({ modelId }) => makesOnlyPictures(modelId))
  // Grouping keeps the catalog's order within each group. A group without entries is absent from
  // the result, hence the empty defaults.
  const { own = [], others = [] } = Object.groupBy(makers, ({ connectionId }) => {
    return connectionId === ownConnectionId ? 'own' : 'others'
  })
  // Tried one after another, so connections behind the first usable one aren't loaded.
  for (const { connectionId, modelId } of [...own, ...others]) {
    const provider = providers.find((each) => each.connectionId === connectionId)
    try {
      const connection = resolveDeviceDirectConnection(await connections.connection(connectionId), provider)
      // A usable connection with the other format is passed over, and the loop goes on.
      if (connection.apiFormat === 'openai') return addressOf(connectionId, modelId, connection)
    } catch {
      // It can't be used, and another may.
    }
  }
  return undefined
}

export interface DeviceDirectConnection {
  baseUrl: string
  apiFormat: 'openai' | 'anthropic'
  /** Empty for a provider that takes requests without a key. */
  credentialRef: string
}

/** Refuses a connection that the device couldn't use, or not safely. */
export function resolveDeviceDirectConnection(
  connection: ModelConnectionRecord | null,
  provider: ModelProviderDescriptor | undefined,
): DeviceDirectConnection {
  if (!provider?.connected || !connection) return refuse('Device-direct model connection is not connected')
  // The connection's own value goes before the provider's. Blank text counts as missing, and if
  // both are blank the empty address is refused below as invalid.
  const baseUrl = connection.base_url?.trim() || provider.baseUrl?.trim() || ''
  const apiFormat = connection.api_mode?.trim() || provider.apiMode?.trim()
  const credentialRef = connection.credential_ref?.trim() ?? ''

  const url = URL.parse(baseUrl) ?? refuse('Device-direct model connection base URL is invalid')
  // Plain HTTP needs both the flag and a loopback host: with the flag set, localhost passes and a
  // host elsewhere on the network doesn't.
  const isOnThisComputer = connection.allow_insecure_http === true && LOOPBACK_HOSTS.has(url.hostname)
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isOnThisComputer)) {
    refuse('Device-direct model connection base URL must use HTTPS')
  }
  if (apiFormat !== 'openai' && apiFormat !== 'anthropic') {
    return refuse('Device-direct model connection API format is unsupported')
  }
  // Only an absent reference can be excused, and only if the provider doesn't require a key. A
  // reference that is given must lie in the vault's namespace even where the key is optional.
  const needsNoKey = credentialRef === '' && provider.configuration.credential.mode !== 'required'
  if (!needsNoKey && !credentialRef.startsWith(CREDENTIAL_NAMESPACE)) {
    refuse('Device-direct model connection credential reference is invalid')
  }
  // The address goes out as it was entered, apart from trimming; the parsed URL serves for the
  // checks alone.
  return { baseUrl, apiFormat, credentialRef }
}

/**
 * Compared with the hostname of a parsed URL, which is in lower case and keeps the brackets around
 * an IPv6 address.
 */
const LOOPBACK_HOSTS: ReadonlySet<string> = new Set(['localhost', '127.0.0.1', '[::1]'])
const CREDENTIAL_NAMESPACE = 'quillstead-secure://model-credentials/'

function addressOf(
  connection_id: string,
  model_id: string,
  { baseUrl: base_url, apiFormat: api_format, credentialRef: credential_ref }: DeviceDirectConnection,
): DeviceModelAddress {
  return { connection_id, model_id, provider: { base_url, api_format }, credential_ref }
}

/**
 * Throws and so never returns, which lets callers use it as the last operand of an expression. The
 * code lets them recognize the failure without reading its message.
 */
function refuse(message: string): never {
  throw Object.assign(new Error(message), { code: 'MODEL_SELECTION_ROUTE_INVALID' })
}
