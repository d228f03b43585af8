import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import { isProjectPath } from '@quillstead/project-codec/project-path'
import { ToolFailure } from './tool-failure.ts'

/** Where the tools of one conversation work. */
export interface Workplace {
  workspaceId?: string
  /** The conversation's folder, without links on the way to it; null when it has none, or that is gone. */
  folder: string | null
  /** Whether it had one. */
  isFolderGone?: boolean
  /** Where commands find programs. */
  commandPath: string
  /**
   * What the device itself keeps, keys among it, without links too. No file tool goes there, whatever is allowed, but to
   * read skills.
   */
  ownFolder: string
  /** Whether the folder is a copy of a shared project's files. Then nothing else is within reach. */
  isShared?: boolean
}

/** What a tool may only do with somebody's leave, and how the user is asked for it. */
export interface Leave {
  reach: 'outside' | 'terminal' | 'web' | 'server' | 'browser' | 'computer'
  title: string
  description: string
  effect: string
  /** Whether one "yes" may count for all later calls of the tool in the conversation. */
  isLasting: boolean
  /** What a lasting "yes" counts for, if that isn't the tool's key. */
  lastsFor?: string
  /** The arguments as the question shows them, if not as they are. */
  shown?: object
  /** What else the question has to say, given the content that holds the arguments. */
  document?(request: ContentRef): object
}

/** A file or folder, which need not exist. */
export interface Place {
  /** Without links. */
  real: string
  /** As the user knows it: seen from the conversation's folder if it lies in there. */
  shown: string
  isInside: boolean
  /** Whether it belongs to a skill: that is read without a question, and never written. */
  isInSkill: boolean
}

/** Within the device's own folder. */
export const SKILLS_FOLDER = 'skills'

/** Where commands begin. What was meant for a folder that has gone could do harm elsewhere. */
export function folderForCommands({ folder, isFolderGone }: Workplace): string {
  if (isFolderGone) throw new ToolFailure(FOLDER_IS_GONE)
  return folder ?? homedir()
}

const FOLDER_IS_GONE = 'The folder of this conversation is gone'
const NO_FOLDER =
  'This conversation has no folder. Write files that stay in it with resource_file_create, or give the whole path.'

/** Links may lead anywhere, so only the real path tells where something lies. */
export async function locate(name: string, workplace: Workplace): Promise<Place> {
  const { folder, isFolderGone, ownFolder } = workplace
  if (workplace.isShared) return locateInProject(name, folder!)
  const fromHome = name.replace(/^~(?=$|[\\/])/, homedir)
  if (folder === null && !path.isAbsolute(fromHome)) {
    throw new ToolFailure(isFolderGone ? `${FOLDER_IS_GONE}. Give the whole path.` : NO_FOLDER)
  }
  const real = await realPath(path.resolve(folder ?? '', fromHome))
  const skills = path.join(ownFolder, SKILLS_FOLDER)
  const isInSkill = real !== skills && isWithin(skills, real)
  if (isWithin(ownFolder, real) && !isInSkill) throw new ToolFailure(`${name} belongs to the agent itself`)
  const isInside = folder !== null && isWithin(folder, real) && !isInSkill
  const shown = isInside ? path.relative(folder, real).replaceAll(path.sep, '/') || '.' : real
  return { real, shown, isInside, isInSkill }
}

/** Not even whether something is there can be learned of other folders. */
async function locateInProject(name: string, folder: string): Promise<Place> {
  const wanted = path.resolve(folder, name)
  const real = isWithin(folder, wanted) ? await realPath(wanted) : wanted
  if (!isWithin(folder, real)) throw new ToolFailure(`${name} lies outside the project`)
  const shown = path.relative(folder, real).replaceAll(path.sep, '/')
  if (shown !== '' && !isProjectPath(shown)) throw new ToolFailure(`Not every computer can hold the name ${name}`)
  return { real, shown: shown || '.', isInside: true, isInSkill: false }
}

/** Looks again, since links may have changed after the user was asked. */
export async function placeToRead(name: string, workplace: Workplace, isAllowed: boolean): Promise<Place> {
  return requireLeave(await locate(name, workplace), leaveToRead, isAllowed)
}

export async function placeToWrite(name: string, workplace: Workplace, isAllowed: boolean): Promise<Place> {
  return requireLeave(await locate(name, workplace), leaveToWrite, isAllowed)
}

function requireLeave(place: Place, leaveTo: (place: Place) => Leave | null, isAllowed: boolean): Place {
  if (leaveTo(place) === null || isAllowed) return place
  throw new ToolFailure(`${place.shown} lies outside the workspace`)
}

export function leaveToRead(...places: Place[]): Leave | null {
  const outside = places.filter(({ isInside, isInSkill }) => !isInside && !isInSkill)
  return leaveFor(outside, { title: 'Read outside the workspace?', effect: 'Reads', isLasting: true })
}

export function leaveToWrite(...places: Place[]): Leave | null {
  const skill = places.find(({ isInSkill }) => isInSkill)
  if (skill) throw new ToolFailure(`${skill.shown} belongs to a skill, which can’t be changed there`)
  const delicate = places.filter(({ isInside, real }) => !isInside || isRunByGit(real))
  return leaveFor(delicate, { title: 'Change files outside the workspace?', effect: 'Changes', isLasting: false })
}

function leaveFor(places: Place[], { effect, ...words }: Pick<Leave, 'title' | 'effect' | 'isLasting'>): Leave | null {
  if (places.length === 0) return null
  const names = places.map(({ real }) => real).join(', ')
  return { reach: 'outside', ...words, description: names, effect: `${effect} ${names}` }
}

/** What stands in Git's own folder may be run by its next command, so changing it is as good as running one. */
function isRunByGit(file: string): boolean {
  return file.split(path.sep).some((part) => part.toLowerCase() === '.git')
}

function isWithin(folder: string, file: string): boolean {
  const relative = path.relative(folder, file)
  return relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative)
}

async function realPath(file: string): Promise<string> {
  try {
    return await realpath(file)
  } catch (error) {
    const parent = path.dirname(file)
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || parent === file) throw error
    return path.join(await realPath(parent), path.basename(file))
  }
}
