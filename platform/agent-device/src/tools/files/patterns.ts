import path from 'node:path'
import { createContext, Script } from 'node:vm'
import picomatch from 'picomatch'
import type { WalkedFile } from '../../files/walk.ts'
import { looksOf } from '../../tool-contract/look-alikes.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'

export interface Matcher {
  /** Answers the places of the texts that match, list by list. */
  matching(lists: readonly (readonly string[])[]): number[][]
  /** Where in a text the first match begins; -1 where there is none. */
  find(text: string): number
}

const MAX_MS = 500
/** Of one list, so that a long text isn't taken for a slow pattern where the machine is busy. */
const MAX_TEXTS = 20_000

const MATCH = new Script('lists.map((texts) => texts.flatMap((text, index) => (regex.test(text) ? index : [])))')
const FIND = new Script('lists[0][0].search(regex)')

/**
 * Some patterns take longer than a lifetime, and nothing else of the device would run meanwhile. Only scripts with a
 * time limit can be stopped, and each costs a little: better few of them with many texts.
 */
export function createMatcher(regex: RegExp): Matcher {
  const scope = { regex, lists: [] as readonly (readonly string[])[] }
  const context = createContext(scope)
  function run(script: Script, lists: readonly (readonly string[])[]): unknown {
    scope.lists = lists
    try {
      return script.runInContext(context, { timeout: MAX_MS })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error
      throw new ToolFailure('This pattern takes too long. Use a simpler one.')
    }
  }

  const match = (lists: readonly (readonly string[])[]) => run(MATCH, lists) as number[][]
  return {
    matching(lists) {
      if (lists.every(({ length }) => length <= MAX_TEXTS)) return match(lists)
      return lists.map((texts) => {
        const places: number[] = []
        for (let from = 0; from < texts.length; from += MAX_TEXTS) {
          const [found] = match([texts.slice(from, from + MAX_TEXTS)])
          for (const place of found!) places.push(from + place)
        }
        return places
      })
    },
    find: (text) => run(FIND, [[text]]) as number,
  }
}

const PORTION = 1000

/** Those whose path fits, as people see it. A pattern without a slash means names in any folder. */
export async function* filesNamed(glob: string, files: AsyncIterable<WalkedFile>): AsyncGenerator<WalkedFile> {
  const pattern = looksOf(glob.replace(/^\.?\//, ''))
  const nameOf = pattern.includes('/') ? (file: string) => file : path.posix.basename
  const { matching } = createMatcher(compileGlob(pattern))
  let portion: WalkedFile[] = []

  function* chosen(): Generator<WalkedFile> {
    const [places] = matching([portion.map(({ relative }) => looksOf(nameOf(relative)))])
    for (const place of places!) yield portion[place]!
    portion = []
  }

  for await (const file of files) {
    portion.push(file)
    if (portion.length === PORTION) yield* chosen()
  }
  yield* chosen()
}

function compileGlob(pattern: string): RegExp {
  try {
    return picomatch.makeRe(pattern, { dot: true })
  } catch (error) {
    throw new ToolFailure((error as Error).message)
  }
}
