/** Settings lie in the page's storage, each record as JSON under its key. */

export type StoredRecord = Readonly<Partial<Record<string, unknown>>>

/** Nothing stands there, or nothing that can be read: undefined. Members are still of any type. */
export function readStoredRecord(storage: Pick<Storage, 'getItem'>, key: string): StoredRecord | undefined {
  try {
    const value = JSON.parse(storage.getItem(key) ?? 'null') as StoredRecord | null
    return typeof value === 'object' ? (value ?? undefined) : undefined
  } catch {
    return undefined
  }
}

export function writeStoredRecord(storage: Pick<Storage, 'setItem'>, key: string, record: object): void {
  storage.setItem(key, JSON.stringify(record))
}

/** A text that must be one of a few. */
export function oneOf<Value extends string>(values: readonly Value[], value: unknown): Value | undefined {
  return values.find((candidate) => candidate === value)
}
