import { type HarmlessOptions, operandsOf } from './command-options.ts'
import type { CommandWord } from './command-parts.ts'

/** Programs that speak for the user with a service. Three words say what they do there, but not yet with whom. */
export function isAccountProgram(name: string): boolean {
  return name === 'gh' || name === 'aws'
}

/** Whether they reach only what belongs to this repository, or to the user's own account. */
export function staysInAccount(name: string, words: readonly CommandWord[]): boolean {
  const [group, action, ...more] = words
  if (name === 'aws') return operandsOf(more, HOW_IT_IS_TOLD)?.length === 0
  const namesAnother = more.some(({ text }) => /^-[a-zA-Z]*R|^--[\w-]*repo/.test(text))
  return OF_REPOSITORY.test(group?.text ?? '') && action?.text !== 'transfer' && !namesAnother
}

const OF_REPOSITORY = /^(issue|label|pr|release|run|workflow)$/

const HOW_IT_IS_TOLD: HarmlessOptions = {
  flags: '',
  more: /^--(no-cli-pager|no-paginate|(output|query|region|profile|max-items)=.*)$/,
  moreWithValue: /^--(output|query|region|profile|max-items)$/,
}
