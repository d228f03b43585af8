import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { QUILLSTEAD_CLOUD, type ModelSelection } from './model-records.ts'

/** The cloud's models have no connection of the user's. */
const CLOUD_CONNECTION_ID = 'quillstead-cloud'
export const CLOUD_PROVIDER_ID = 'quillstead-cloud'

/**
 * Reads a selection whose members may be spelled in camelCase or snake_case. One model of the cloud has one form only,
 * whatever the value says about its connection.
 */
export function normalizeModelSelection(value: unknown): ModelSelection {
  const record = isJsonObject(value) ? value : {}
  if (toNumber(record.schemaVersion ?? record.schema_version) !== 1) {
    throw new Error('Unsupported model selection schema')
  }
  const connectionRevision = readRevision(record.connectionRevision ?? record.connection_revision)
  const catalogModelId = readText(record, 'catalogModelId', 'catalog_model_id')
  const expectedRouteKind = requireText(record, 'expectedRouteKind', 'expected_route_kind')
  const modelId = requireText(record, 'modelId', 'model_id')

  if (expectedRouteKind === QUILLSTEAD_CLOUD) {
    return {
      schemaVersion: 1,
      expectedRouteKind,
      connectionId: CLOUD_CONNECTION_ID,
      providerId: CLOUD_PROVIDER_ID,
      modelId,
      catalogModelId: catalogModelId || modelId,
      connectionRevision: 0,
    }
  }
  return {
    schemaVersion: 1,
    expectedRouteKind,
    connectionId: requireText(record, 'connectionId', 'connection_id'),
    providerId: requireText(record, 'providerId', 'provider_id'),
    modelId,
    ...(catalogModelId && { catalogModelId }),
    ...(connectionRevision !== undefined && { connectionRevision }),
  }
}

/** A selection made against another revision of its connection is another one. */
export function sameModelSelection(
  one: ModelSelection | null | undefined,
  other: ModelSelection | null | undefined,
): boolean {
  if (!one || !other) return one === other
  return equalSelections(normalizeModelSelection(one), normalizeModelSelection(other))
}

/** The same for selections that are normalised already, such as those of the catalog. */
export function equalSelections(one: ModelSelection, other: ModelSelection): boolean {
  return isSameModel(one, other) && (one.connectionRevision ?? -1) === (other.connectionRevision ?? -1)
}

/** Whether both name one model, whatever has happened to its connection since. */
export function isSameModel(one: ModelSelection, other: ModelSelection): boolean {
  return (
    one.modelId === other.modelId &&
    one.connectionId === other.connectionId &&
    one.providerId === other.providerId &&
    one.expectedRouteKind === other.expectedRouteKind &&
    (one.catalogModelId ?? '') === (other.catalogModelId ?? '')
  )
}

function readRevision(value: unknown): number | undefined {
  if (value === undefined || value === null) return undefined
  const revision = toNumber(value)
  if (Number.isSafeInteger(revision) && revision >= 0) return revision
  throw new Error('connectionRevision must be a non-negative integer')
}

function requireText(record: JsonObject, name: string, snakeName: string): string {
  const text = readText(record, name, snakeName)
  if (!text) throw new Error(`Model selection needs a ${name}`)
  return text
}

function readText(record: JsonObject, name: string, snakeName: string): string {
  const value = record[name] ?? record[snakeName]
  return typeof value === 'string' ? value.trim() : ''
}

function toNumber(value: unknown): number {
  if (typeof value === 'string' && value.trim()) return Number(value)
  return typeof value === 'number' ? value : Number.NaN
}
