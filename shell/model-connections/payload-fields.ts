/** What commands send. Pages may write each field in camel or snake case. */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { text } from '../environment/shared-helpers.ts'

export type ConnectionPayload = JsonObject

export function connectionIdOf({ connectionId, connection_id, connection }: ConnectionPayload): string {
  const nested = isJsonObject(connection) ? connection.connection_id : undefined
  const id = text(connectionId) || text(connection_id) || text(nested)
  if (!id) throw new Error('model connection id is required')
  return id
}

/** Null: whatever is there may be changed. */
export function expectedRevisionOf({ expectedRevision, expected_revision }: ConnectionPayload): number | null {
  const revision = expectedRevision ?? expected_revision ?? null
  if (revision === null) return null
  if (typeof revision === 'number' && Number.isInteger(revision) && revision >= 0) return revision
  throw new Error('expected revision must be a non-negative integer')
}

export function modelIdOf({ modelId, model_id }: ConnectionPayload): string {
  return text(modelId) || text(model_id)
}

export function operationIdOf({ operationId, operation_id }: ConnectionPayload, prefix: string): string {
  return text(operationId) || text(operation_id) || `${prefix}-${crypto.randomUUID()}`
}

export function secretOf({ secret, apiKey, api_key }: ConnectionPayload): string {
  return text(secret) || text(apiKey) || text(api_key)
}

export function timeoutSecondsOf({ timeoutSeconds, timeout_seconds }: ConnectionPayload): unknown {
  return timeoutSeconds ?? timeout_seconds
}
