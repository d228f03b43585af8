import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import ignore, { type Ignore } from 'ignore'
import type { Workplace } from '../workplace.ts'

export interface WalkedFile {
  real: string
  /** From where the walk began, with slashes. */
  relative: string
}

/** Nobody looks for anything in there, and it may be most of a workspace. */
const NEVER_ENTERED = new Set(['.git', 'node_modules', '.quillstead'])

/** What the system shows as files there may be endless. */
const SYSTEM_FOLDERS = new Set(['/proc', '/sys', '/dev'])

interface Rules {
  folder: string
  ignored: Ignore
}

/** All files below a folder, but for those that Git ignores and what lies behind links. In the order of their names. */
export async function* walk(start: string, { folder: workspace, ownFolder }: Workplace): AsyncGenerator<WalkedFile> {
  async function* walkFolder(folder: string, above: readonly Rules[]): AsyncGenerator<WalkedFile> {
    const rules = [...above, ...(await rulesOf(folder))]
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    entries.sort((one, other) => (one.name < other.name ? -1 : 1))
    for (const entry of entries) {
      const real = path.join(folder, entry.name)
      const isFolder = entry.isDirectory()
      if (isFolder && (NEVER_ENTERED.has(entry.name) || SYSTEM_FOLDERS.has(real) || real === ownFolder)) continue
      if (isIgnored(rules, real, isFolder)) continue
      if (isFolder) yield* walkFolder(real, rules)
      else if (entry.isFile()) yield { real, relative: path.relative(start, real).replaceAll(path.sep, '/') }
    }
  }

  const above = workspace === null ? [] : await rulesAbove(start, workspace)
  // Whoever looks into an ignored folder means it.
  yield* walkFolder(start, isIgnored(above, start, true) ? [] : above)
}

async function rulesAbove(start: string, workspace: string): Promise<Rules[]> {
  const steps = path.relative(workspace, start).split(path.sep)
  const folders = steps.map((_, count) => path.join(workspace, ...steps.slice(0, count)))
  return (await Promise.all(folders.filter((folder) => folder !== start).map(rulesOf))).flat()
}

async function rulesOf(folder: string): Promise<Rules[]> {
  const text = await readFile(path.join(folder, '.gitignore'), 'utf8').catch(() => '')
  return text === '' ? [] : [{ folder, ignored: ignore().add(text) }]
}

/** The rules nearest to a file have the last word. */
function isIgnored(rules: readonly Rules[], file: string, isFolder: boolean): boolean {
  for (const { folder, ignored } of rules.toReversed()) {
    const relative = path.relative(folder, file).replaceAll(path.sep, '/')
    if (relative === '') continue
    const verdict = ignored.test(isFolder ? `${relative}/` : relative)
    if (verdict.ignored || verdict.unignored) return verdict.ignored
  }
  return false
}
