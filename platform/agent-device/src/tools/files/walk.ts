import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import ignore, { type Ignore } from 'ignore'

export interface WalkedFile {
  real: string
  /** From where the walk began, with slashes. */
  relative: string
}

/** Nobody looks for anything in there, and it may be most of a workspace. */
const NEVER_ENTERED = new Set(['.git', 'node_modules', '.quillstead'])

interface Rules {
  folder: string
  ignored: Ignore
}

/** All files below a folder, but for those that Git ignores and what lies behind links. In the order of their names. */
export async function* walk(start: string, workspace: string | null): AsyncGenerator<WalkedFile> {
  const above: Rules[] = []
  if (workspace !== null) {
    const steps = path.relative(workspace, start).split(path.sep)
    for (const count of steps.keys()) {
      const folder = path.join(workspace, ...steps.slice(0, count))
      if (folder !== start) above.push(...(await rulesOf(folder)))
    }
  }
  // Whoever looks into an ignored folder means it.
  yield* walkFolder(start, start, isIgnored(above, start, true) ? [] : above)
}

async function* walkFolder(folder: string, start: string, above: readonly Rules[]): AsyncGenerator<WalkedFile> {
  const rules = [...above, ...(await rulesOf(folder))]
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  entries.sort((one, other) => (one.name < other.name ? -1 : 1))
  for (const entry of entries) {
    const real = path.join(folder, entry.name)
    const isFolder = entry.isDirectory()
    if ((isFolder && NEVER_ENTERED.has(entry.name)) || isIgnored(rules, real, isFolder)) continue
    if (isFolder) yield* walkFolder(real, start, rules)
    else if (entry.isFile()) yield { real, relative: path.relative(start, real).replaceAll(path.sep, '/') }
  }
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
