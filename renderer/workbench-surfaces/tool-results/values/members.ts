import type { JsonObject } from '@quillstead/types/json-object'
import { firstNumber, firstNumeric } from './numbers.ts'
import { firstList, firstRawText, firstScalarText, firstTrimmedText, recordOrEmpty } from './readers.ts'

// Some tools write "mission_id", others "missionId". Whoever asks for the first finds the second too.

/** All that stands under these names. */
export function members(record: JsonObject, ...names: string[]): unknown[] {
  return names.flatMap((name) => {
    if (!name.includes('_')) return [record[name]]
    return [record[name], record[name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())]]
  })
}

export function textIn(record: JsonObject, ...names: string[]): string {
  return firstScalarText(...members(record, ...names))
}

export function rawTextIn(record: JsonObject, ...names: string[]): string {
  return firstRawText(...members(record, ...names))
}

/** Numbers and booleans don't count. */
export function wordsIn(record: JsonObject, ...names: string[]): string {
  return firstTrimmedText(...members(record, ...names))
}

/** Null counts as missing. */
export function amountIn(record: JsonObject, ...names: string[]): number | undefined {
  return firstNumber(...members(record, ...names))
}

/** Null is 0. */
export function numberIn(record: JsonObject, ...names: string[]): number | undefined {
  return firstNumeric(...members(record, ...names))
}

export function recordIn(record: JsonObject, ...names: string[]): JsonObject {
  return recordOrEmpty(presentIn(record, ...names))
}

export function listsIn(record: JsonObject, ...names: string[]): readonly unknown[] {
  return firstList(...members(record, ...names)) ?? []
}

/** The first that is there, whatever it is. */
export function presentIn(record: JsonObject, ...names: string[]): unknown {
  return members(record, ...names).find((value) => value !== undefined && value !== null)
}

export function isEmptyRecord(record: JsonObject): boolean {
  return Object.keys(record).length === 0
}
