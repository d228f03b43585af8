import type { ModelProviderRow } from './model-connections.ts'

/** Whether the user has connected the provider, and nothing but the network may be in the way. */
export function isConnectedProvider({
  is_connection_template: isTemplate,
  connection_revision: revision,
  availability,
}: ModelProviderRow): boolean {
  return !isTemplate && revision > 0 && (availability === 'ready' || availability === 'unreachable')
}

/** Whether messages may go to its models. */
export function isUsableProvider(row: ModelProviderRow): boolean {
  const { credential_status: key, configuration } = row
  const hasKeyItNeeds = key.configured || (configuration.credential.mode !== 'required' && key.status === 'missing')
  return isConnectedProvider(row) && hasKeyItNeeds
}
