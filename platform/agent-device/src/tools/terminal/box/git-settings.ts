import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { deviceEnvironment } from '../../../terminals/program-start.ts'

/**
 * What commits need of the user's own settings: the name that they carry, and how files are stored. The rest may hold keys,
 * or programs that want some.
 */
export async function gitSettings(folder: string): Promise<string> {
  const entries = await readSettings(['--global', '--includes'], folder)
  return textOf(entries.filter((entry) => NEEDED.test(entry)))
}

const NEEDED =
  /^(user\.(name|email)|author\.|committer\.|filter\.|safe\.directory|init\.defaultbranch|core\.(autocrlf|eol|safecrlf))/

/** The settings of a repository, without those by which Git would run something. Null if it has none of these. */
export async function harmlessSettings(file: string): Promise<string | null> {
  const entries = await readSettings(['--file', file, '--no-includes'], '/')
  const harmless = entries.filter((entry) => HARMLESS.test(entry))
  return harmless.length === entries.length && entries.length > 0 ? null : textOf(harmless)
}

const HARMLESS =
  /^(core\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|worktree|autocrlf)|user\.(name|email)|remote\..*\.(url|fetch|tagopt|promisor|partialclonefilter)|branch\..*|submodule\..*\.(url|active|branch)|extensions\.(objectformat|partialclone|refstorage)|pull\.\w+|lfs\.repositoryformatversion)\n/s

/** Each is a name, and behind the end of that line its value. */
async function readSettings(from: readonly string[], folder: string): Promise<string[]> {
  const options = { cwd: folder, env: deviceEnvironment(), timeout: 5000 }
  const listed = promisify(execFile)('git', ['config', ...from, '--list', '--null'], options)
  const { stdout } = await listed.catch(() => ({ stdout: '' }))
  return stdout.split('\0').filter(Boolean)
}

function textOf(entries: readonly string[]): string {
  return entries
    .map((entry) => {
      const [, section, part, name, value = 'true'] = /^([^.\n]+)\.(?:([^\n]*)\.)?([^.\n]+)(?:\n(.*))?$/s.exec(entry)!
      return `[${section}${part === undefined ? '' : ` ${quoted(part)}`}]\n\t${name} = ${quoted(value)}\n`
    })
    .join('')
}

function quoted(text: string): string {
  return `"${text.replaceAll(/["\\]/g, String.raw`\$&`).replaceAll('\n', String.raw`\n`)}"`
}
