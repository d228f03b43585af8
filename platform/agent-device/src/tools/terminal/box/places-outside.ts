import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { isWithin, locate, type Place, type Workplace } from '../../../tool-contract/workplace.ts'
import { type CommandWord, commandParts } from '../command-parts.ts'
import { isInstalled, mayShow } from './box-programs.ts'
import type { KeptFolder } from './kept-folders.ts'

/** What a command names outside the folder. What lies behind a link in there counts, too. */
export async function placesOutside(command: string, workplace: Workplace, kept: KeptFolder): Promise<Place[]> {
  const words = (commandParts(command) ?? []).flatMap((part) => wordsRead(part.words))
  const names = new Set(words.flatMap(namesIn))
  const places = await Promise.all([...names].map((name) => placeOutside(name, workplace)))
  const found = new Map(places.flatMap((place) => (place ? [[place.real, place]] : [])))
  const areOwn = await Promise.all([...found.keys()].map((real) => isOfCommands(real, kept)))
  return [...found.values()].filter((_, index) => !areOwn[index])
}

/** Nothing outside can be changed from a box, so it makes no sense to ask for it. */
function wordsRead(words: readonly CommandWord[]): readonly CommandWord[] {
  const program = words[0]?.text ?? ''
  if (program === 'cp') return words.slice(0, -1)
  return /^(chmod|chown|ln|mkdir|mv|rm|rmdir|tee|touch)$/.test(program) ? [] : words
}

/** A name may stand behind a sign such as "=". For names that the shell fills in, their folder counts. */
function namesIn({ text, isPattern, isFromHome }: CommandWord): string[] {
  const behind = /^[\w-]+=(.+)$/s.exec(text)?.[1]
  const names = [text, ...(behind === undefined ? [] : [behind])]
  const plain = isPattern ? names.map((name) => name.replace(/[^/]*[*?[].*$/s, '')) : names
  return plain.filter((name) => name !== '').map((name) => (isFromHome ? name.replace(/^~(?=$|\/)/, homedir()) : name))
}

async function placeOutside(name: string, workplace: Workplace): Promise<Place | null> {
  try {
    const place = await locate(name, workplace)
    if (place.isInside || place.isInSkill || isInstalled(place.real) || !mayShow(place.real, workplace)) return null
    const found = await stat(place.real)
    return (found.isFile() || found.isDirectory()) && !/^\/(dev|proc)\//.test(`${place.real}/`) ? place : null
  } catch {
    // It isn't there, or belongs to the agent itself.
    return null
  }
}

/** Commands have a home and temporary files of their own, where earlier ones may have left something of that name. */
async function isOfCommands(place: string, { home, temporary }: KeptFolder): Promise<boolean> {
  for (const [real, own] of [
    [homedir(), home],
    ['/tmp', temporary],
  ] as const) {
    if (place === real || (path.dirname(place) === homedir() && (await holdsSettings(place)))) return true
    if (isWithin(real, place) && (await holdsSomething(path.join(own, path.relative(real, place))))) return true
  }
  return false
}

async function holdsSettings(place: string): Promise<boolean> {
  return path.basename(place).startsWith('.') && (await stat(place)).isDirectory()
}

/** What was shown before leaves an empty one. */
async function holdsSomething(place: string): Promise<boolean> {
  const found = await stat(place).catch(() => null)
  return found?.isDirectory() ? (await readdir(place)).length > 0 : (found?.size ?? 0) > 0
}
