import { ownMember } from '@quillstead/types/json-object'
import { DeviceHostError } from '../errors.ts'

export interface StoredConnection {
  baseUrl: string
  /** Empty without a key. */
  credentialRef: string
  /** In tokens by model id, as far as they are known. */
  contextWindows?: Readonly<Record<string, number>>
}

/**
 * A message names both the address of a model and the key for it. Whoever took over a page could pair a key of the
 * user's with an address of theirs, so only pairs that the user has stored pass. Answers the request with what is known
 * of the model's window.
 */
export async function requireStoredRoute(
  request: RequestWithModel,
  storedConnection?: (connectionId: string) => Promise<StoredConnection | null>,
): Promise<RequestWithModel> {
  if (!storedConnection || !request.model_selection) return request
  const { vision_aux, picture_maker, ...route } = request.model_selection as ModelRoute & {
    vision_aux?: ModelRoute
    picture_maker?: ModelRoute
  }

  async function requireStored({
    connection_id,
    credential_ref = '',
    provider,
  }: ModelRoute): Promise<StoredConnection> {
    const stored = await storedConnection!(String(connection_id))
    const isStored =
      stored !== null &&
      stored.credentialRef === credential_ref &&
      originOf(stored.baseUrl) !== null &&
      originOf(stored.baseUrl) === originOf(provider?.base_url)
    if (isStored) return stored
    throw new DeviceHostError('MODEL_SELECTION_ROUTE_INVALID', 'The message names an unknown model connection')
  }

  const { contextWindows } = await requireStored(route)
  for (const helper of [vision_aux, picture_maker]) if (helper) await requireStored(helper)
  const context_window = ownMember(contextWindows, String(route.model_id))
  return { ...request, model_selection: { ...request.model_selection, context_window } }
}

interface RequestWithModel {
  model_selection?: unknown
}

interface ModelRoute {
  connection_id?: unknown
  model_id?: unknown
  credential_ref?: unknown
  provider?: { base_url?: unknown }
}

function originOf(url: unknown): string | null {
  return URL.parse(String(url))?.origin ?? null
}
