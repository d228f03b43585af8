/*
 * Reads the loose metadata of an activity as texts, a percentage and rows. Several spellings of a
 * key are tried in turn, and a value that can't be used gives way to a fallback.
 */
import { asPercentage, firstMetadataText, type Metadata } from '../domain/activity-metadata.ts'
import type { JsonValue } from '../domain/snapshot.ts'

/** What an activity's producer wrote down, as the panel of the activity shows it. */

export interface ActivityResultRow {
  readonly key: string
  readonly value: string
}

const MAX_RESULT_ROWS = 8
const MAX_VALUE_LENGTH = 320

/** Zero and false say nothing here. */
export function metadataText(metadata: Metadata | undefined, ...keys: string[]): string {
  return firstMetadataText(metadata, keys, (value) =>
    typeof value === 'string' || (typeof value === 'number' && value !== 0) || value === true ? String(value) : '',
  )
}

/** From 0 to 100. */
export function activityProgress(metadata: Metadata): number | undefined {
  for (const key of ['progress_percent', 'progressPercent', 'progress']) {
    const value = metadata[key]
    // Number([5]) would be 5, so lists and objects are ruled out first. Null and blank text become
    // 0, which ends the search.
    const progress = typeof value === 'object' && value !== null ? Number.NaN : Number(value)
    if (Number.isFinite(progress)) return asPercentage(progress)
  }
  return undefined
}

export function activityResultData(metadata: Metadata): ActivityResultRow[] {
  // Only null and undefined give way here, so false and 0 are results.
  const result = metadata.result_json ?? metadata.resultJson ?? metadata.result
  if (result === undefined || result === null) return []
  // A list is one value and not a row for each member: ["a"] gives a single row.
  if (typeof result !== 'object' || Array.isArray(result)) return [{ key: 'result', value: shortText(result) }]
  return Object.entries(result as Metadata)
    .slice(0, MAX_RESULT_ROWS)
    .map(([key, value]) => ({ key, value: shortText(value) }))
}

function shortText(value: JsonValue): string {
  if (value === null) return ''
  // The cut comes after writing as JSON, so a long value may end in the middle.
  return (typeof value === 'object' ? JSON.stringify(value) : String(value)).slice(0, MAX_VALUE_LENGTH)
}
