import { DeviceHostError } from '../errors.ts'

export interface StoredConnection {
  baseUrl: string
  /** Empty without a key. */
  credentialRef: string
}

/**
 * A message names both the address of a model and the key for it. Whoever took over a page could pair a key of the
 * user's with an address of theirs, so only pairs that the user has stored pass.
 */
export async function requireStoredRoute(
  request: { model_selection?: unknown },
  storedConnection?: (connectionId: string) => Promise<StoredConnection | null>,
): Promise<void> {
  if (!storedConnection || !request.model_selection) return
  const route = request.model_selection as ModelRoute & { vision_aux?: ModelRoute }
  for (const { connection_id, credential_ref = '', provider } of route.vision_aux
    ? [route, route.vision_aux]
    : [route]) {
    const stored = await storedConnection(String(connection_id))
    const isStored =
      stored !== null &&
      stored.credentialRef === credential_ref &&
      originOf(stored.baseUrl) !== null &&
      originOf(stored.baseUrl) === originOf(provider?.base_url)
    if (!isStored) {
      throw new DeviceHostError('MODEL_SELECTION_ROUTE_INVALID', 'The message names an unknown model connection')
    }
  }
}

interface ModelRoute {
  connection_id?: unknown
  credential_ref?: unknown
  provider?: { base_url?: unknown }
}

function originOf(url: unknown): string | null {
  return URL.parse(String(url))?.origin ?? null
}
