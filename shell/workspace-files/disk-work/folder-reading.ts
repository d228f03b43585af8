import type { BigIntStats, Dirent } from 'node:fs'

/** Without links, so that nothing leads out of the workspace or in a circle. Hidden entries only on request. */
export function visibleEntries(folderPath: string, showsHidden: boolean): Dirent[] {
  const entries = process.getBuiltinModule('node:fs').readdirSync(folderPath, { withFileTypes: true })
  return entries.filter(
    (entry) => !entry.isSymbolicLink() && entry.name !== '.DS_Store' && (showsHidden || !entry.name.startsWith('.')),
  )
}

/** Folders first, then by name as people count: "file2" before "file10". */
export function sortedNames(entries: readonly Dirent[]): string[] {
  const { compare } = (collator ??= new Intl.Collator(undefined, { sensitivity: 'base', numeric: true }))
  const namesOf = (isDirectory: boolean) =>
    entries
      .filter((entry) => entry.isDirectory() === isDirectory)
      .map(({ name }) => name)
      .sort(compare)
  return namesOf(true).concat(namesOf(false))
}

/** Made when it is first needed, since that takes a while. */
let collator: Intl.Collator | undefined

/** Links are not followed. Null for an entry that has vanished since its folder was read. */
export function statusOf(entryPath: string): BigIntStats | null {
  try {
    return process.getBuiltinModule('node:fs').lstatSync(entryPath, { bigint: true })
  } catch {
    return null
  }
}
