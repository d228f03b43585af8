/**
 * Moves files without taking the place of any other. Whatever ends the process meanwhile, nothing is lost, and the same
 * move can be begun again.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { link, lstat, unlink } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import {
  contentOf,
  copyIntoPlace,
  replaceFile,
  syncDirectory,
  temporarySibling,
} from '@quillstead/desktop-host-storage/durable-files'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { mapAtOnce } from './at-once.ts'
import { BROKE_OFF, type OnDiskThread, createDiskThreads } from './disk-threads.ts'
import type { NameWork } from './name-work.ts'
import { readFolder } from './read-folder.ts'

export interface FileMove {
  source: string
  target: string
  /** Whether anything has the name. */
  hasSource: boolean
  hasTarget: boolean
}

export type MovingThreads = OnDiskThread<NameWork>

/** For all folders of one move. They start only if there is much to move, and end soon after it. */
export function createMovingThreads(): MovingThreads {
  return createDiskThreads({ loadScript: () => import('./name-work.ts?script'), idleMs: 1000 })
}

/** Moves these regular files of a folder. Answers the names of those that stay, since their place is taken. */
export async function moveFiles(
  source: string,
  target: string,
  names: readonly string[],
  threads: MovingThreads,
): Promise<string[]> {
  try {
    return await moveInSteps(source, target, names, threads)
  } catch (error) {
    if (!hasCode(error, BROKE_OFF)) throw error
  }
  // Threads only save time: what they have left is moved without them.
  const left = await toSet((await readFolder(source)).map(({ name }) => name))
  return moveInSteps(
    source,
    target,
    names.filter((name) => left.has(name)),
  )
}

/**
 * Moves each family whole or, when one of its places is taken, not at all: the log of one database beside another would
 * destroy that one. All files lie in the two folders.
 */
export async function moveFamilies(
  source: string,
  target: string,
  families: readonly (readonly FileMove[])[],
): Promise<boolean[]> {
  const haveNewNames = await mapAtOnce(families, FILES_AT_ONCE, giveNewNames)
  await syncDirectory(target)
  const moved = families.filter((_family, index) => haveNewNames[index]).flat()
  await mapAtOnce(moved, FILES_AT_ONCE, removeOldName)
  await syncDirectory(source)
  return haveNewNames
}

const FILES_AT_ONCE = 16
/** In a large folder, a step with all of them would hold up everything else. */
const NAMES_IN_A_STEP = 2000
const WORTH_A_THREAD = 256

const DATABASE_FILES = ['', '-wal', '-shm', '-journal']
const DATABASE_LOG = /-(wal|shm|journal)$/

async function moveInSteps(
  source: string,
  target: string,
  names: readonly string[],
  threads?: MovingThreads,
): Promise<string[]> {
  const present = await toSet(names)
  const taken = await toSet((await readFolder(target)).map(({ name }) => name))
  const databases = new Set<string>()
  const staying: string[] = []
  for (let start = 0; start < names.length; start += NAMES_IN_A_STEP) {
    const step = names.slice(start, start + NAMES_IN_A_STEP).flatMap(familyOf)
    const plain = step.flatMap((family) => (family.length === 1 && !taken.has(family[0]!) ? family : []))
    const isBulk = threads && plain.length >= WORTH_A_THREAD
    const gone = new Set(isBulk ? await moveInBulk(source, target, plain, threads) : [])
    const families = step.filter(([name]) => !gone.has(name!))
    if (families.length === 0) continue
    const moves = families.map((family) =>
      family.map((name) => ({
        source: path.join(source, name),
        target: path.join(target, name),
        hasSource: present.has(name),
        hasTarget: taken.has(name),
      })),
    )
    const haveMoved = await moveFamilies(source, target, moves)
    staying.push(...families.filter((_family, index) => !haveMoved[index]).flat())
  }
  return staying.filter((name) => present.has(name))

  /** None for a file of a database that has had its turn. */
  function familyOf(name: string): string[][] {
    const database = name.replace(DATABASE_LOG, '')
    const files = DATABASE_FILES.map((ending) => database + ending)
    if (!files.some((file) => file !== database && (present.has(file) || taken.has(file)))) return [[name]]
    if (databases.has(database)) return []
    databases.add(database)
    return [files]
  }
}

async function toSet(names: readonly string[]): Promise<Set<string>> {
  const set = new Set<string>()
  for (const name of names) if (set.add(name).size % NAMES_IN_A_STEP === 0) await yieldToEventLoop()
  return set
}

/** The steps of `moveFamilies`, for files that can simply get a second name. Answers those that have moved. */
async function moveInBulk(source: string, target: string, names: string[], threads: MovingThreads): Promise<string[]> {
  const refused = new Set(await threads('link', source, target, names))
  const linked = names.filter((name) => !refused.has(name))
  await syncDirectory(target)
  await mapAtOnce(await threads('unlink', source, linked), FILES_AT_ONCE, (name) =>
    removeOldName({ source: path.join(source, name), target: path.join(target, name), hasSource: true }),
  )
  await syncDirectory(source)
  return linked
}

/** The old names stay too, until all of the new ones are there. */
async function giveNewNames(given: readonly FileMove[]): Promise<boolean> {
  const arePlaceholders = await Promise.all(given.map(isPlaceholder))
  const family = given.map((file, index) => (arePlaceholders[index] ? { ...file, hasTarget: false } : file))
  const waiting = family.filter((file) => file.hasSource && !file.hasTarget)
  if (family.some((file) => file.hasTarget) && !(await isHalfMoved(family, waiting))) return false
  for (const { target } of given.filter((_file, index) => arePlaceholders[index])) await unlink(target)
  const named: string[] = []
  try {
    for (const { source, target } of waiting) {
      await linkOrCopy(source, target)
      named.push(target)
    }
    return true
  } catch (error) {
    for (const target of named) await unlink(target)
    if (hasCode(error, 'EEXIST')) return false
    throw error
  }
}

/** Whether an earlier move was cut short after it had taken the place, as `moveWithoutOverwrite` does without links. */
async function isPlaceholder({ source, target, hasSource, hasTarget }: FileMove): Promise<boolean> {
  if (!hasSource || !hasTarget) return false
  const [from, to] = await Promise.all([lstat(source), lstat(target)])
  return to.isFile() && to.size === 0 && from.size > 0 && !(await canHaveSecondName(target, target))
}

/** Whether an earlier move was cut short: while it gave new names, or while it removed old ones. */
async function isHalfMoved(family: readonly FileMove[], waiting: readonly FileMove[]): Promise<boolean> {
  const doubles = family.filter((file) => file.hasSource && file.hasTarget)
  const hasLostOldNames = family.some((file) => !file.hasSource && file.hasTarget)
  if (doubles.length === 0 || (hasLostOldNames && waiting.length > 0)) return false
  return (await Promise.all(doubles.map(isSameFile))).every(Boolean)
}

async function isSameFile({ source, target }: FileMove): Promise<boolean> {
  const [from, to] = await Promise.all([lstat(source, { bigint: true }), lstat(target, { bigint: true })])
  if (!from.isFile() || !to.isFile()) return false
  if (from.dev === to.dev && from.ino === to.ino) return true
  // Where a file can't have two names, an earlier move has made a copy.
  if (from.size !== to.size || (await canHaveSecondName(source, target))) return false
  return (await digestOf(source)) === (await digestOf(target))
}

async function removeOldName({ source, target, hasSource }: Omit<FileMove, 'hasTarget'>): Promise<void> {
  if (!hasSource) return
  try {
    await unlink(source)
  } catch (error) {
    if (!hasCode(error, 'EACCES', 'EPERM', 'EROFS')) throw error
    // A folder that can't be changed keeps its file, and then the new one must be another.
    await replaceFile(target, contentOf(source), { mode: (await lstat(source)).mode })
  }
}

async function linkOrCopy(source: string, target: string): Promise<void> {
  try {
    await link(source, target)
  } catch (error) {
    if (hasCode(error, 'EEXIST', 'ENOENT')) throw error
    await copyIntoPlace(source, target)
  }
}

/** Whether the file can have a name beside the target too. */
async function canHaveSecondName(source: string, target: string): Promise<boolean> {
  const probe = temporarySibling(target)
  try {
    await link(source, probe)
  } catch {
    return false
  }
  await unlink(probe)
  return true
}

async function digestOf(filePath: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(filePath), hash)
  return hash.digest('hex')
}
