export interface KeyMigrationResult {
  copied: number
  removed: number
  /** Entries that failed and stay as they were. */
  skipped: number
}

/** Moves what was stored under the product's former name to its present one, where a newer value wins. */
export function migrateLegacyStorageKeys(storage: Storage | null | undefined): KeyMigrationResult {
  const result: KeyMigrationResult = { copied: 0, removed: 0, skipped: 0 }
  if (!storage) return result
  let legacyKeys: string[]
  try {
    legacyKeys = listKeys(storage).filter((key) => LEGACY_PREFIX.test(key))
  } catch {
    return { ...result, skipped: 1 }
  }
  for (const key of legacyKeys) {
    try {
      const value = storage.getItem(key)
      if (value === null) continue
      const newKey = key.replace(LEGACY_PREFIX, 'quillstead')
      if (storage.getItem(newKey) === null) {
        storage.setItem(newKey, value)
        result.copied++
      }
      storage.removeItem(key)
      result.removed++
    } catch {
      result.skipped++
    }
  }
  return result
}

const LEGACY_PREFIX = /^tavel/i

function listKeys(storage: Storage): string[] {
  return Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '')
}
