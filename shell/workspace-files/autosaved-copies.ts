import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { openConfinedFolder } from './confined-file.ts'

export interface FinishedSave {
  /** Where the replaced text is kept, among the earlier copies of that file. */
  previousVersionPath: string
  replacedSha256: string
  savedSha256: string
  isAutosave: boolean
}

/**
 * An hour of typing would leave hundreds of copies. So of those that hold what an autosave wrote only the last of each
 * minute, hour or day stays, the older the fewer. Copies of what anybody else wrote are never touched.
 */
export async function thinOutAutosaves(workspaceRoot: string, save: FinishedSave): Promise<void> {
  using folder = await openConfinedFolder(path.dirname(save.previousVersionPath), workspaceRoot)
  const listPath = folder.at(LIST_NAME)
  const known = await readList(listPath)
  if (!known && !save.isAutosave) return

  const newest = path.basename(save.previousVersionPath)
  const isAutosaved = known?.writtenSha256 === save.replacedSha256
  const copies = [...(known?.copies ?? []), ...(isAutosaved ? [newest] : [])]
  const kept = copiesToKeep(copies, Date.now())
  const surplus = copies.filter((name) => !kept.has(name) && name !== newest)
  await Promise.all(surplus.map((name) => rm(folder.at(name), { force: true })))
  const list: AutosaveList = {
    writtenSha256: save.isAutosave ? save.savedSha256 : null,
    copies: copies.filter((name) => !surplus.includes(name)),
  }
  await replaceFile(listPath, JSON.stringify(list))
}

/** The names of copies begin with the time at which they were made, and so sort by it. */
export function copiesToKeep(names: readonly string[], now: number): Set<string> {
  const lastOf = new Map<string, string>()
  for (const name of names.toSorted()) {
    for (const span of [DAY, HOUR, MINUTE]) lastOf.set(name.slice(0, span.prefix), name)
  }
  return new Set(
    names.filter((name) => {
      const age = now - timeOf(name)
      return [DAY, HOUR, MINUTE].some(
        ({ prefix, keptMs }) => age < keptMs && lastOf.get(name.slice(0, prefix)) === name,
      )
    }),
  )
}

const LIST_NAME = 'autosaves.json'

/** How much of "2026-01-31T12-30-00-000Z" names the span, and for how long its last copy stays. */
const MINUTE = { prefix: 16, keptMs: 60 * 60_000 }
const HOUR = { prefix: 13, keptMs: 24 * 60 * 60_000 }
const DAY = { prefix: 10, keptMs: Infinity }

interface AutosaveList {
  /** What the file holds, if an autosave wrote that: the next copy. */
  writtenSha256: string | null
  copies: string[]
}

/** Null when no autosave has happened. A damaged list only means that the copies in it stay. */
async function readList(listPath: string): Promise<AutosaveList | null> {
  let text: string
  try {
    text = await readFile(listPath, 'utf8')
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null
    throw error
  }
  try {
    const { writtenSha256, copies } = JSON.parse(text) as Partial<AutosaveList>
    const names = Array.isArray(copies) ? copies.filter((name) => COPY_NAME.test(name)) : []
    return { writtenSha256: typeof writtenSha256 === 'string' ? writtenSha256 : null, copies: names }
  } catch {
    return { writtenSha256: null, copies: [] }
  }
}

/** Nothing else may be removed by what a file in the user's folder says. */
const COPY_NAME = /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-[0-9a-f]{64}-[^/\\]+$/

function timeOf(name: string): number {
  return Date.parse(name.slice(0, 24).replace(/T(\d\d)-(\d\d)-(\d\d)-/, 'T$1:$2:$3.'))
}
