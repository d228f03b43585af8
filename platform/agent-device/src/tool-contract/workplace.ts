import { readdir, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { isProjectPath } from '@quillstead/project-codec/project-path'
import type { LastingLeave, Leave } from './leave.ts'
import { looksOf } from './look-alikes.ts'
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
  const place = await locate(name, workplace)
  if (isAllowed || isFreeToRead(place)) return place
  throw liesOutside(place)
}

export async function placeToWrite(name: string, workplace: Workplace, isAllowed: boolean): Promise<Place> {
  const place = await locate(name, workplace)
  requireNoSkill(place)
  if (isAllowed || isFreeToWrite(place)) return place
  throw liesOutside(place)
}

export async function leaveToRead(...places: Place[]): Promise<Leave | null> {
  const outside = places.filter((place) => !isFreeToRead(place))
  if (outside.length === 0) return null
  return {
    ...questionAbout(outside, 'Reads'),
    title: 'Read outside the workspace?',
    question: 'readOutside',
    lasting: await lastingToRead(outside),
  }
}

export function leaveToWrite(...places: Place[]): Leave | null {
  places.forEach(requireNoSkill)
  const delicate = places.filter((place) => !isFreeToWrite(place))
  if (delicate.length === 0) return null
  return {
    ...questionAbout(delicate, 'Changes'),
    title: 'Change files outside the workspace?',
    question: 'changeOutside',
  }
}

function questionAbout(places: Place[], verb: string): Pick<Leave, 'reach' | 'description' | 'effect'> {
  const names = places.map(({ real }) => real).join(', ')
  return { reach: 'outside', description: names, effect: `${verb} ${names}` }
}

/**
 * A "yes" to a file counts for those beside it, and one to a folder for all that is in there. Keys lie in hidden files,
 * so each of those is asked about.
 */
async function lastingToRead(places: Place[]): Promise<LastingLeave> {
  const asked = await Promise.all(places.map(async ({ real }) => ({ real, isFolder: await isFolder(real) })))
  const files = asked.map(({ real }) => real)
  const subject = files.some(isHidden) ? 'file' : asked.every((one) => one.isFolder) ? 'folder' : 'files'
  const names = subject === 'files' ? [...new Set(files.map((file) => path.dirname(file)))] : files
  return {
    needs: asked.map(({ real, isFolder: isWhole }) => {
      const itself = `read-file:${real}`
      if (isHidden(real)) return [itself]
      const beside = isWhole ? `read-folder:${real}` : `read-files:${path.dirname(real)}`
      return [itself, beside, ...foldersAbove(real).map((folder) => `read-folder:${folder}`)]
    }),
    gives: names.map((name) => `read-${subject}:${name}`),
    told: { for: subject, names },
  }
}

async function isFolder(file: string): Promise<boolean> {
  const found = await stat(file).catch(() => null)
  return found?.isDirectory() ?? false
}

function foldersAbove(file: string): string[] {
  const parent = path.dirname(file)
  return parent === file ? [] : [parent, ...foldersAbove(parent)]
}

export function isHidden(file: string): boolean {
  return file.split(path.sep).some((part) => part.startsWith('.'))
}

export function isFreeToRead({ isInside, isInSkill }: Place): boolean {
  return isInside || isInSkill
}

export function isFreeToWrite({ isInside, real }: Place): boolean {
  return isInside && !isRunByGit(real)
}

function requireNoSkill({ isInSkill, shown }: Place): void {
  if (isInSkill) throw new ToolFailure(`${shown} belongs to a skill, which can’t be changed there`)
}

function liesOutside({ shown }: Place): ToolFailure {
  return new ToolFailure(`${shown} lies outside the workspace`)
}

/** What stands in Git's own folder may be run by its next command, so changing it is as good as running one. */
export function isRunByGit(file: string): boolean {
  return file.split(path.sep).some((part) => part.toLowerCase() === '.git')
}

export function isWithin(folder: string, file: string): boolean {
  const relative = path.relative(folder, file)
  return relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative)
}

async function realPath(file: string): Promise<string> {
  try {
    return await realpath(file)
  } catch (error) {
    const parent = path.dirname(file)
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || parent === file) throw error
    const folder = await realPath(parent)
    const name = path.basename(file)
    const lookAlike = await findLookAlike(folder, name)
    return lookAlike === undefined ? path.join(folder, name) : realPath(path.join(folder, lookAlike))
  }
}

/** Models write names as they are usually typed. The only one that looks the same is meant. */
async function findLookAlike(folder: string, name: string): Promise<string | undefined> {
  const looks = looksOf(name)
  const names = await readdir(folder).catch(() => [])
  const found = names.filter((other) => looksOf(other) === looks)
  // The very name may be there, too: a link that leads nowhere.
  return found.length === 1 && found[0] !== name ? found[0] : undefined
}
