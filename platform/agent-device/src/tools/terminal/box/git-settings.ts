import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { programEnvironment } from '../../../terminals/program-start.ts'

/**
 * What commits need of the user's own settings: the name that they carry, and how files are stored. The rest may hold keys,
 * or programs that want some.
 */
export async function gitSettings(folder: string, commandPath: string): Promise<string> {
  const options = { cwd: folder, env: programEnvironment(commandPath), timeout: 5000 }
  const listed = promisify(execFile)('git', ['config', '--global', '--includes', '--list', '--null'], options)
  const { stdout } = await listed.catch(() => ({ stdout: '' }))
  return stdout
    .split('\0')
    .filter((entry) => NEEDED.test(entry))
    .map((entry) => {
      const [, section, part, name, value = 'true'] = /^([^.\n]+)\.(?:([^\n]*)\.)?([^.\n]+)(?:\n(.*))?$/s.exec(entry)!
      return `[${section}${part === undefined ? '' : ` ${quoted(part)}`}]\n\t${name} = ${quoted(value)}\n`
    })
    .join('')
}

const NEEDED =
  /^(user\.(name|email)|author\.|committer\.|filter\.|safe\.directory|init\.defaultbranch|core\.(autocrlf|eol|safecrlf))/

function quoted(text: string): string {
  return `"${text.replaceAll(/["\\]/g, String.raw`\$&`).replaceAll('\n', String.raw`\n`)}"`
}
