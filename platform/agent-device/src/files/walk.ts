import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { createContext, Script } from 'node:vm'
import ignore, { type Ignore } from 'ignore'
import { isWithin, type Workplace } from '../tool-contract/workplace.ts'

export interface WalkedFile {
  real: string
  /** From where the walk began, with slashes. */
  relative: string
}

/** Nobody looks for anything in there, and it may be most of a workspace. */
const NEVER_ENTERED = new Set(['.git', 'node_modules', '.quillstead'])

/** What the system shows as files there may be endless. */
const SYSTEM_FOLDERS = new Set(['/proc', '/sys', '/dev'])

type Verdict = ReturnType<Ignore['test']>

interface Rules {
  folder: string
  verdictOn(relative: string): Verdict
}

/**
 * All files below a folder, but for those that Git ignores and what lies behind links. In the order of their names.
 * Outside of the workspace hidden ones are left out too: whoever allows a folder doesn't mean the keys in there.
 */
export async function* walk(start: string, { folder: workspace, ownFolder }: Workplace): AsyncGenerator<WalkedFile> {
  const isInside = workspace !== null && isWithin(workspace, start)

  async function* walkFolder(folder: string, above: readonly Rules[]): AsyncGenerator<WalkedFile> {
    const rules = [...above, ...(await rulesOf(folder))]
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    entries.sort((one, other) => (one.name < other.name ? -1 : 1))
    for (const entry of entries) {
      const real = path.join(folder, entry.name)
      const isFolder = entry.isDirectory()
      if (!isInside && entry.name.startsWith('.')) continue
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
  return text === '' ? [] : [{ folder, verdictOn: readRules(text) }]
}

/** With several of these in a line, a rule may take longer than a lifetime for a file in many folders. */
const MAY_TAKE_LONG = /\*\*.*\*\*/
/** For all files together. Then the rules count no more. */
const MAX_MS = 500
const TEST = new Script('test(file)')

/** Whoever wrote them may want to hold the device up. Only scripts with a time limit can be stopped. */
function readRules(text: string): Rules['verdictOn'] {
  const rules = ignore().add(text)
  const test = (file: string): Verdict => rules.test(file)
  if (!MAY_TAKE_LONG.test(text)) return test
  const scope = { test, file: '' }
  const context = createContext(scope)
  let leftMs = MAX_MS
  return (file) => {
    if (leftMs < 1) return { ignored: false, unignored: false }
    const startedAt = performance.now()
    scope.file = file
    try {
      return TEST.runInContext(context, { timeout: Math.ceil(leftMs) }) as Verdict
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error
      leftMs = 0
      return { ignored: false, unignored: false }
    } finally {
      leftMs -= performance.now() - startedAt
    }
  }
}

/** The rules nearest to a file have the last word. */
function isIgnored(rules: readonly Rules[], file: string, isFolder: boolean): boolean {
  for (const { folder, verdictOn } of rules.toReversed()) {
    const relative = path.relative(folder, file).replaceAll(path.sep, '/')
    if (relative === '') continue
    const verdict = verdictOn(isFolder ? `${relative}/` : relative)
    if (verdict.ignored || verdict.unignored) return verdict.ignored
  }
  return false
}
