import { unpack } from '@quillstead/office-package/unpack'
import { PackageError } from '@quillstead/office-package/package-error'
import { unzipSync, zipSync } from 'fflate'
import { parse } from 'yaml'
import {
  decodeUtf8,
  INSTRUCTIONS_PATH,
  isSkillPath,
  MAX_INSTRUCTIONS_BYTES,
  MAX_RESOURCE_BYTES,
  MAX_RESOURCES,
  MAX_SKILL_BYTES,
} from './skill-contract.ts'

export type SkillFiles = ReadonlyMap<string, Uint8Array<ArrayBuffer>>

export interface SkillPackage {
  /** In the order of their paths. */
  files: SkillFiles
  /** The text of SKILL.md. */
  instructions: string
  /** What SKILL.md says of the skill in front of its text; empty without any. */
  frontMatter: Readonly<Record<string, unknown>>
}

/** Pages word them in the language of the user. */
export type SkillPackageReason =
  | 'archive_too_large'
  | 'archive_unreadable'
  | 'unsafe_path'
  | 'path_twice'
  | 'no_instructions'
  | 'instructions_unreadable'

/** Nobody can use these files as a skill. */
export class SkillPackageError extends Error {
  override readonly name = 'SkillPackageError'
  readonly reason: SkillPackageReason

  constructor(reason: SkillPackageReason, message: string) {
    super(message)
    this.reason = reason
  }
}

export function readSkillArchive(archive: Uint8Array): SkillPackage {
  const limits = { maxFiles: MAX_RESOURCES, maxBytes: MAX_SKILL_BYTES, maxFileBytes: MAX_RESOURCE_BYTES }
  try {
    const files = unpack(archive, limits, isWanted)
    // What it lists twice is unpacked once.
    requireDistinct(pathsIn(archive))
    return toSkillPackage(withoutOuterFolder(files))
  } catch (error) {
    if (!(error instanceof PackageError)) throw error
    throw error.code === 'too_large'
      ? new SkillPackageError('archive_too_large', TOO_LARGE)
      : new SkillPackageError('archive_unreadable', 'This is no ZIP archive, or it is damaged')
  }
}

/** Refuses what no page could ever show. */
export function toSkillPackage(files: SkillFiles): SkillPackage {
  const paths = [...files.keys()]
  const unsafe = paths.find((path) => !isSkillPath(path))
  if (unsafe !== undefined) {
    const name = JSON.stringify(unsafe.slice(0, MAX_TOLD))
    throw new SkillPackageError('unsafe_path', `A file of the skill can’t have this name: ${name}`)
  }
  requireDistinct(paths)
  const sizes = [...files.values()].map(({ length }) => length)
  const isTooLarge =
    sizes.length > MAX_RESOURCES ||
    sizes.some((size) => size > MAX_RESOURCE_BYTES) ||
    sizes.reduce((sum, size) => sum + size, 0) > MAX_SKILL_BYTES
  if (isTooLarge) throw new SkillPackageError('archive_too_large', TOO_LARGE)

  const main = files.get(INSTRUCTIONS_PATH)
  if (!main) throw new SkillPackageError('no_instructions', `A skill needs a file ${INSTRUCTIONS_PATH}`)
  const instructions = main.length <= MAX_INSTRUCTIONS_BYTES ? decodeUtf8(main) : null
  if (instructions === null || instructions.trim() === '') {
    const message = `${INSTRUCTIONS_PATH} must be a text in UTF-8 of 1 MB at most`
    throw new SkillPackageError('instructions_unreadable', message)
  }
  const inOrder = [...files].sort(([one], [other]) => (one < other ? -1 : 1))
  return { files: new Map(inOrder), instructions, frontMatter: frontMatterOf(instructions) }
}

/** The same files give the same bytes, whatever the time and its zone. */
export function packSkill(files: SkillFiles): Uint8Array<ArrayBuffer> {
  const inOrder = [...files].sort(([one], [other]) => (one < other ? -1 : 1))
  return zipSync(Object.fromEntries(inOrder), { mtime: new Date(2000, 0, 1) })
}

/** One file of what `packSkill` has packed. */
export function readPackedFile(archive: Uint8Array, path: string): Uint8Array<ArrayBuffer> | undefined {
  const limits = { maxFiles: 1, maxBytes: MAX_RESOURCE_BYTES }
  return unpack(archive, limits, (name) => name === path).get(path)
}

const TOO_LARGE = `A skill may have ${MAX_RESOURCES} files, of 16 MB each and 64 MB together`
/** Of a name that nobody can use. */
const MAX_TOLD = 200
/** A megabyte of brackets takes half a minute to parse. */
const MAX_FRONT_MATTER = 32 * 1024
const FRONT_MATTER = /^---[ \t]*\r?\n(?<yaml>[^]*?)\r?\n---[ \t]*(?:\r?\n|$)/

function frontMatterOf(instructions: string): Record<string, unknown> {
  const yaml = FRONT_MATTER.exec(instructions)?.groups!.yaml
  if (yaml === undefined || yaml.length > MAX_FRONT_MATTER) return {}
  try {
    const value: unknown = parse(yaml, { maxAliasCount: 0, logLevel: 'error' })
    return typeof value === 'object' && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : {}
  } catch {
    // People write colons into descriptions. The text is of use all the same.
    return Object.fromEntries(
      yaml.split(/\r?\n/).flatMap((line) => {
        const pair = /^(?<name>[\w-]+):\s+(?<value>\S.*)$/.exec(line)?.groups
        return pair ? [[pair.name!, pair.value!]] : []
      }),
    )
  }
}

/** What systems add to archives by themselves. */
function isWanted(path: string): boolean {
  return !path.split('/').some((part) => part === '__MACOSX' || part === '.DS_Store')
}

function pathsIn(archive: Uint8Array): string[] {
  const paths: string[] = []
  unzipSync(archive, {
    filter({ name }) {
      if (!name.endsWith('/') && isWanted(name)) paths.push(name)
      return false
    },
  })
  return paths
}

/** Some systems don't tell large letters from small ones. */
function requireDistinct(paths: readonly string[]): void {
  const seen = new Set<string>()
  for (const path of paths) {
    const same = path.normalize('NFC').toLowerCase()
    if (seen.has(same)) throw new SkillPackageError('path_twice', `${path} is in the skill twice`)
    seen.add(same)
  }
  for (const path of seen) {
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
      const folder = path.slice(0, end)
      if (seen.has(folder)) throw new SkillPackageError('path_twice', `${folder} is both a file and a folder`)
    }
  }
}

function withoutOuterFolder(files: SkillFiles): SkillFiles {
  if (files.has(INSTRUCTIONS_PATH)) return files
  const [first = ''] = files.keys()
  const folder = first.slice(0, first.indexOf('/') + 1)
  const isAround =
    folder !== '' && isSkillPath(folder.slice(0, -1)) && [...files.keys()].every((path) => path.startsWith(folder))
  return isAround ? new Map([...files].map(([path, bytes]) => [path.slice(folder.length), bytes])) : files
}
