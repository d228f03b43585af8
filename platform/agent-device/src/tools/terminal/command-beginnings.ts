import path from 'node:path'
import { isFreeToRead, isFreeToWrite, isRunByGit, type Place } from '../../tool-contract/workplace.ts'
import { isAccountProgram, staysInAccount } from './account-commands.ts'
import type { CommandPart, CommandWord } from './command-parts.ts'
import { exists, leadsInside, type Standpoint, wordLeadsInside } from './command-places.ts'
import { changesFilesInside, isFileProgram } from './file-commands.ts'
import { isPlainGit } from './git-commands.ts'
import { isReader } from './reading-commands.ts'

/**
 * The words by which a lasting "yes" to a command counts for others, too. Null when it counts only for the very command:
 * they say too little, or it reaches another computer or a place outside. The standpoint is null where nobody can tell
 * in which folder it runs.
 */
export async function beginningOf(part: CommandPart, at: Standpoint | null): Promise<string | null> {
  const telling = part.words.slice(0, countOfTelling(part.words.map(({ text }) => text)))
  if (part.isOpen || telling.length === 0 || telling.some((word) => word.isPattern)) return null
  return (await staysAtHome(part.words, at)) ? telling.map(({ text }) => text).join(' ') : null
}

/**
 * Their first words don't say what happens: they run another command, reach somebody elsewhere, or make links. What a
 * picture is shows in its content only, and some name others to load.
 */
const SAY_LITTLE: ReadonlySet<string> = new Set(
  `env exec eval command builtin source . sudo doas su nice nohup setsid stdbuf time timeout xargs watch parallel find
  pnpx bunx uvx busybox tar sed awk perl
  curl wget nc ncat socat telnet ftp sftp ssh scp rsync ping dig host nslookup cd pushd popd
  ln link convert magick mogrify montage composite identify compare animate display import
  ! [[ if then elif else fi for select while until do done case esac function coproc
  concurrently cross-env dotenv nodemon code pdb timeit trace profile cProfile runpy`.split(/\s+/),
)

/** The same for two words. */
const RUNS_ANOTHER = /^(\S+ (exec|dlx|x|eval)|(uv|poetry|pipenv|pipx|conda|docker|podman|kubectl|nix|deno) run)$/

/** They change what all that follows does, and take more than one change. */
const SETS_THE_SHELL = /^(export|declare|typeset|readonly|alias|hash|enable|trap|set|shopt)$/

/** Their name says it all. */
const SAYS_ALL = /^(pytest|jest|vitest|mocha|tsc|eslint|prettier|ruff|black|mypy|sleep|cal)$/

/** Also where another program starts them, their name isn't enough. */
const DOES_MANY_THINGS = /^(node|tsx|ts-node|deno|bun|npm|pnpm|yarn|pip|python[\d.]*)$/

/** How many words say what a command does. */
function countOfTelling([program = '', second = '', ...more]: readonly string[], isStarted = false): number {
  const name = path.basename(program)
  if (name === '' || program.includes('=') || program.startsWith('-') || SAY_LITTLE.has(name)) return 0
  // What they do without harm needs no question.
  if (isReader(program)) return 0
  if (name === 'npx') return behind(1, [second, ...more])
  if (/^python[\d.]*$/.test(name) && second === '-m') return behind(2, more)
  if (SAYS_ALL.test(name) || isFileProgram(program) || (isStarted && !DOES_MANY_THINGS.test(name))) return 1
  if (second === '' || second.startsWith('-') || RUNS_ANOTHER.test(`${name} ${second}`)) return 0
  if (SETS_THE_SHELL.test(name) && more.length > 0) return 0
  if (!isAccountProgram(name)) return 2
  return /^\w/.test(more[0] ?? '') ? 3 : 0
}

function behind(starters: number, started: readonly string[]): number {
  const count = countOfTelling(started, true)
  return count === 0 ? 0 : starters + count
}

async function staysAtHome(words: readonly CommandWord[], at: Standpoint | null): Promise<boolean> {
  const [program, ...more] = words as [CommandWord, ...CommandWord[]]
  const name = path.basename(program.text)
  if ((await Promise.all(words.map((word) => isAddress(word, at)))).includes(true)) return false
  if (isFileProgram(program.text)) return at !== null && changesFilesInside(program.text, more, at)
  if (name === 'git' && !(at && (await isPlainGit(more, at)))) return false
  if (isAccountProgram(name) && !staysInAccount(name, more)) return false
  // What they are given, others may get to see. The rest runs files of the workspace anyway.
  const stays = name === 'git' || isAccountProgram(name) ? onlyNamesInside : staysInside
  return (await Promise.all(words.map((word) => stays(word, at)))).every(Boolean)
}

/** Git and others take "host:path" and "host/path" too. What is there as a file is none. */
async function isAddress({ text }: CommandWord, at: Standpoint | null): Promise<boolean> {
  if (/:\/\/|^[\w.-]+@[\w.-]+:|\[[\da-f]*:[\da-f:]+\]/i.test(text)) return true
  const hosts = text.split(/[=,]/).flatMap((name) => /^(?:[\w-]+\.)+[\w-]+(?=[:/])/.exec(name)?.[0] ?? [])
  if (!at) return hosts.length > 0
  const areFiles = await Promise.all(hosts.map((name) => exists(path.join(at.folder, name))))
  return areFiles.includes(false)
}

async function onlyNamesInside(word: CommandWord, at: Standpoint | null): Promise<boolean> {
  if (word.isPattern && !(at && (await wordLeadsInside(word, at, isFreeToWrite)))) return false
  return staysInside(word, at, isFreeToWrite)
}

/** Names may also stand behind an option, or behind a sign such as "=". */
async function staysInside(
  { text, isFromHome }: CommandWord,
  at: Standpoint | null,
  isFree = (place: Place) => isFreeToRead(place) && !isRunByGit(place.real),
): Promise<boolean> {
  if (isFromHome) return false
  // Any letter of "-qCfolder" may be the one with a value.
  const letters = /^-([a-z]+)/i.exec(text)?.[1] ?? ''
  const behindLetters = Array.from(letters, (_, index) => text.slice(index + 2))
  const names = [text, ...behindLetters].flatMap((name) => name.split(/[=:,@]/))
  // What has no slash may still be a link.
  const stay = names.map(async (name) => {
    if (!at || at.made === 'links') return !/\/|^\.\.$|^\.git$/i.test(name)
    return name === '' || leadsInside(name, at, isFree)
  })
  return (await Promise.all(stay)).every(Boolean)
}
