import { commandParts } from './command-parts.ts'
import { isKnownGit } from './git-commands.ts'

/** Whether nothing but Git is at work in a command, and what shows or shortens its output. */
export function usesGitAlone(command: string): boolean {
  const programs = partsOf(command).map(({ words }) => words[0]?.text ?? '')
  return programs.includes('git') && programs.every((program) => program === 'git' || BESIDE.test(program))
}

/** Whether a command makes a repository, and neither runs nor writes anything else meanwhile. */
export function onlyMakesRepository(command: string): boolean {
  const [first, ...more] = partsOf(command)
  if (!first || first.words[1]?.text !== 'init') return false
  return [first, ...more].every(({ words: [program, ...rest], isOpen }) => {
    return program?.text === 'git' && !isOpen && isKnownGit(rest)
  })
}

const BESIDE = /^(cat|cd|date|echo|grep|head|ls|printf|pwd|sort|tail|true|wc)$/

function partsOf(command: string) {
  return commandParts(command.replaceAll(MADE_TEXT, 'text')) ?? []
}

/** The usual ways to hand over a longer message, or today's date. Nothing in there is run. */
const MADE_TEXT = /\$\(cat <<-?\s*'(\w+)'\n[^]*?\n\s*\1\s*\)|\$\(date[\w\s+%:'"-]*\)/g
