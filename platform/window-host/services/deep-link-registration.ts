import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { HostApp } from '../../../shell/host/desktop-host.ts'
import { createRunNow, type RunNow } from './run-now.ts'

export type DeepLinkRegistration = Pick<
  HostApp,
  'isDeepLinkHandler' | 'setDeepLinkHandler' | 'removeLostDeepLinkHandler'
>

export interface DeepLinkRegistrationDependencies {
  /** The application's name as the system shows it. */
  name(): string
  log(message: string): void
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  run?: RunNow
}

/**
 * Tells the system which program opens links of a scheme. On macOS only an application bundle can say so, in its own
 * property list: there both answer false.
 */
export function createDeepLinkRegistration(dependencies: DeepLinkRegistrationDependencies): DeepLinkRegistration {
  const { name, log, platform = process.platform, env = process.env } = dependencies
  const run = dependencies.run ?? createRunNow({ timeoutMs: 5000, env })
  const handlers = platform === 'linux' ? desktopFiles(name, env, run) : platform === 'win32' ? registryKeys(run) : null

  function attempt(action: (handlers: LinkHandlers) => boolean): boolean {
    try {
      return handlers ? action(handlers) : false
    } catch (error) {
      log(`The system's link handlers are out of reach: ${String(error)}`)
      return false
    }
  }

  return {
    isDeepLinkHandler: (scheme, program = process.execPath, args = []) =>
      attempt((system) => system.isSet(scheme, [program, ...args])),
    setDeepLinkHandler: (scheme, program = process.execPath, args = []) =>
      attempt((system) => {
        system.set(scheme, [program, ...args])
        return system.isSet(scheme, [program, ...args])
      }),
    removeLostDeepLinkHandler: (scheme) => attempt((system) => system.removeLost(scheme)),
  }
}

interface LinkHandlers {
  isSet(scheme: string, command: string[]): boolean
  set(scheme: string, command: string[]): void
  /** Answers whether there was one whose program is gone. */
  removeLost(scheme: string): boolean
}

function desktopFiles(name: () => string, env: NodeJS.ProcessEnv, run: RunNow): LinkHandlers {
  const folder = join(env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const fileOf = (scheme: string) => `${scheme}-link-handler.desktop`
  const mediaType = (scheme: string) => `x-scheme-handler/${scheme}`

  function entry(scheme: string, command: string[]): string {
    return [
      '[Desktop Entry]',
      'Type=Application',
      `Name=${escapeValue(name())}`,
      `Exec=${escapeValue(command.map(quoteArgument).join(' '))} %u`,
      `MimeType=${mediaType(scheme)};`,
      'NoDisplay=true',
      'Terminal=false',
      '',
    ].join('\n')
  }

  return {
    isSet(scheme, command) {
      if (run('xdg-mime', ['query', 'default', mediaType(scheme)]).trim() !== fileOf(scheme)) return false
      return readFileSync(join(folder, fileOf(scheme)), 'utf8') === entry(scheme, command)
    },
    set(scheme, command) {
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, fileOf(scheme)), entry(scheme, command))
      run('xdg-mime', ['default', fileOf(scheme), mediaType(scheme)])
    },
    removeLost(scheme) {
      const file = join(folder, fileOf(scheme))
      const program = existsSync(file) ? programOf(readFileSync(file, 'utf8')) : null
      if (program === null || existsSync(program)) return false
      rmSync(file)
      return true
    },
  }
}

/**
 * An argument of a desktop file's command, with the sign of its placeholders doubled. Where no desktop is known,
 * `xdg-open` takes quotes for a part of the program's name, so only what needs them has them.
 */
function quoteArgument(text: string): string {
  const argument = text.replaceAll('%', '%%')
  return text === '' || RESERVED.test(text) ? `"${argument.replace(/["`$\\]/g, '\\$&')}"` : argument
}

const RESERVED = /[\s"'`\\<>~|&;$*?#()]/

/** Null when the desktop file isn't one of ours, which name their program by its whole path. */
function programOf(entry: string): string | null {
  const command = /^Exec=(.*)$/m.exec(entry)?.[1]?.replaceAll('\\\\', '\\') ?? ''
  const [, quoted, plain = ''] = /^(?:"((?:[^"\\]|\\.)*)"|(\S+))/.exec(command) ?? []
  const program = (quoted?.replace(/\\(.)/g, '$1') ?? plain).replaceAll('%%', '%')
  return isAbsolute(program) ? program : null
}

/** Every value of a desktop file is one line with escapes of its own. */
function escapeValue(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\r', '\\r')
}

function registryKeys(run: RunNow): LinkHandlers {
  const keyOf = (scheme: string) => `HKCU\\Software\\Classes\\${scheme}`
  const commandKeyOf = (scheme: string) => `${keyOf(scheme)}\\shell\\open\\command`
  const commandLine = (command: string[]) => [...command, '%1'].map((part) => `"${part}"`).join(' ')

  return {
    isSet: (scheme, command) => run('reg.exe', ['query', commandKeyOf(scheme), '/ve']).includes(commandLine(command)),
    set(scheme, command) {
      run('reg.exe', ['add', keyOf(scheme), '/ve', '/d', `URL:${scheme}`, '/f'])
      run('reg.exe', ['add', keyOf(scheme), '/v', 'URL Protocol', '/d', '', '/f'])
      run('reg.exe', ['add', commandKeyOf(scheme), '/ve', '/d', commandLine(command), '/f'])
    },
    // There is no package for Windows yet, so nobody could have removed one.
    removeLost: () => false,
  }
}
