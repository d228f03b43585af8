/*
 * Sorts what was entered into plain configuration and secrets, led by the platform's own field
 * list. Nothing partial comes out: the first unknown, missing or ill-typed entry throws, and the
 * payload is returned once the whole list has passed.
 */
import type { ChannelProvider } from '@quillstead/types/channel-records'
import type { RemoteFormValue, RemoteFormValues } from './page-runtime-types.ts'

export interface ProviderCredentialPayload {
  configuration: Record<string, RemoteFormValue>
  /** Secrets travel apart from the rest. */
  secret: Record<string, string>
}

/** What the user has entered, as a platform's set-up takes it. */
export function providerCredentialPayload(
  { id, configuration_fields: fields }: ChannelProvider,
  values: RemoteFormValues,
): ProviderCredentialPayload {
  const keys = new Set(fields.map(({ key }) => key))
  if (Object.keys(values).some((key) => !keys.has(key))) {
    throw new Error(`Channel platform '${id}' configuration contains unknown fields`)
  }
  const payload: ProviderCredentialPayload = { configuration: {}, secret: {} }
  for (const { key, required, sensitive } of fields) {
    const value = values[key] ?? ''
    // Null and undefined have become '' above, so they count as not entered, and an optional one
    // is left out; false is kept as a value.
    if (value === '') {
      if (required) throw new Error(`Channel platform '${id}' requires '${key}'`)
    } else if (!sensitive) payload.configuration[key] = value
    else if (typeof value === 'string') payload.secret[key] = value
    else throw new Error(`Channel platform '${id}' secret '${key}' is invalid`)
  }
  return payload
}
