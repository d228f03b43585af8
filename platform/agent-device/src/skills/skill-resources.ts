/*
 * Works out what is known of a skill from its files and front matter: a record for each file, a
 * digest of them all, the words shown to people, and a key. `describeFiles` is the start for the
 * digest and for the messages to pages, so role and media type are settled once and then kept. The
 * import and the previews both derive digests and keys here; if they did so differently, the same
 * skill would be taken for another.
 */
import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import path from 'node:path'
import type { MessageInitShape } from '@bufbuild/protobuf'
import { dashed, wordOf } from '@quillstead/agent-protocol/enum-words'
import { SkillResourceRole as Role, type SkillResourceSchema } from '@quillstead/agent-protocol/local_runtime'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import type { SkillFiles, SkillPackage } from '@quillstead/skill-package/skill-archive'
import { INSTRUCTIONS_PATH, isDisclosed, isSkillKey } from '@quillstead/skill-package/skill-contract'
import { isText } from '../files/text-file.ts'

/** A file of a skill as the ledger keeps it, in JSON. */
export interface KeptResource {
  path: string
  mediaType: string
  size: number
  sha256: string
  role: Role
}

/** What people and models read of a skill before they open it. */
export interface SkillWords {
  title: string
  description: string
  whenToUse: string
  shortDescription: string
  /** The path of a picture in the package. */
  icon: string | null
  /** Chosen by the user. */
  category?: string
}

export function describeFiles(files: SkillFiles): KeptResource[] {
  return [...files].map(([file, bytes]) => ({
    path: file,
    mediaType: mediaTypeOf(file, bytes),
    size: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
    role: roleOf(file),
  }))
}

/** The same for the same files, however they were packed. */
export function payloadDigest(resources: readonly KeptResource[]): string {
  // A renamed file changes the digest, a different role or media type doesn't.
  const lines = resources.map(({ path: file, sha256 }) => `${sha256} ${file}\n`)
  return createHash('sha256').update(lines.join('')).digest('hex')
}

/**
 * `modelReadable` isn't kept with the file but worked out for each message, from its role and
 * media type.
 */
export function resourceMessage(resource: KeptResource): MessageInitShape<typeof SkillResourceSchema> {
  const { size, role, mediaType } = resource
  return {
    path: resource.path,
    mediaType,
    byteLength: BigInt(size),
    sha256: resource.sha256,
    role,
    modelReadable: isDisclosed(dashed(wordOf(Role, role)!), mediaType),
  }
}

/** Lists carry them of all skills. */
const MAX_WORDS = 2000

export function wordsOf({ frontMatter, files }: SkillPackage, key: string, displayName?: string): SkillWords {
  // Takes the first name with any text. Cutting at 2000 can split a character of two halves, and
  // `toWellFormed` replaces the lone half, which couldn't be written as UTF-8.
  const say = (...names: string[]) =>
    names.map((name) => textIn(frontMatter[name]).slice(0, MAX_WORDS).toWellFormed()).find((text) => text !== '')
  // Each word falls back on the one before: the key for the title, the title for the description,
  // the description for when to use it.
  const title = displayName?.trim() || (say('title', 'display_name', 'display-name', 'name') ?? key)
  const description = say('description') ?? title
  const icon = say('icon')
  return {
    title,
    description,
    whenToUse: say('when_to_use', 'when-to-use', 'whenToUse') ?? description,
    shortDescription: say('short_description', 'short-description') ?? '',
    icon: icon !== undefined && files.has(icon) ? icon : null,
  }
}

const MAX_KEY = 128

/** A key that looks like the name. What it can't show, such as Chinese or the signs of C++, still makes it another. */
export function skillKeyFrom(name: string): string {
  // A name that is a key already stays as it is.
  if (name.length <= MAX_KEY && isSkillKey(name)) return name
  // Takes letters and accents apart and drops the accents, so `Café Notes` becomes `cafe-notes`
  // without a digest.
  const plain = name.normalize('NFKD').replaceAll(/\p{M}/gu, '').toLowerCase()
  // At most 113 characters, so that `skill-`, a dash and the eight digits of a digest still fit
  // into 128.
  const letters = plain
    .replaceAll(/[^a-z0-9_]+/g, '-')
    .replaceAll(/^[-_]+|[-_]+$/g, '')
    .slice(0, MAX_KEY - 'skill--01234567'.length)
  // Spaces and commas may get lost, but a letter, digit or symbol outside a to z and 0 to 9 calls
  // for a digest. `C++` keeps only `c` and gets one added.
  const isWhole = letters !== '' && !/(?![a-z0-9])[\p{L}\p{N}\p{S}#]/u.test(plain)
  const digest = isWhole ? '' : nameDigest(name)
  const key = [letters, digest].filter(Boolean).join('-')
  // Keys made here start with a letter: `3d` turns into `skill-3d`, and a name without any Latin
  // letters into `skill-` and its digest.
  return /^[a-z]/.test(letters) ? key : `skill-${key}`
}

export function nameDigest(name: string): string {
  return createHash('sha256').update(name).digest('hex').slice(0, 8)
}

/**
 * A name such as 2048 may come out of the front matter as a number. Lists, objects and missing
 * values count as empty.
 */
export function textIn(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
}

const ROLES_BY_FOLDER: Readonly<Record<string, Role>> = {
  references: Role.REFERENCE,
  reference: Role.REFERENCE,
  docs: Role.REFERENCE,
  scripts: Role.SCRIPT,
  assets: Role.ASSET,
  workflows: Role.WORKFLOW,
  prompts: Role.PROMPT,
  examples: Role.EXAMPLE,
}
const SCRIPTS = new Set(['.py', '.sh', '.bash', '.js', '.mjs', '.cjs', '.ts', '.rb', '.pl', '.ps1', '.bat', '.cmd'])
const TYPES_BY_EXTENSION: Readonly<Record<string, string>> = {
  '.yaml': 'application/yaml',
  '.yml': 'application/yaml',
  '.xml': 'application/xml',
  '.py': 'text/x-python',
  '.sh': 'text/x-shellscript',
  '.bash': 'text/x-shellscript',
}

function roleOf(file: string): Role {
  // The first match wins. A licence is one in any folder, and the folder goes before the
  // extension: `references/a.py` is a reference, `tools/a.py` a script.
  if (file === INSTRUCTIONS_PATH) return Role.INSTRUCTIONS
  const [folder = '', ...rest] = file.split('/')
  if (/^licen[cs]e(\.\w+)?$/i.test(path.posix.basename(file))) return Role.LICENSE
  // Folder names come from the package, and one called `constructor` would find something
  // inherited without `hasOwn`.
  const role = rest.length > 0 && Object.hasOwn(ROLES_BY_FOLDER, folder) ? ROLES_BY_FOLDER[folder] : undefined
  if (role !== undefined) return role
  if (SCRIPTS.has(path.posix.extname(file).toLowerCase())) return Role.SCRIPT
  return guessMime(file).startsWith('image/') ? Role.ASSET : Role.OTHER
}

function mediaTypeOf(file: string, bytes: Uint8Array): string {
  // The table goes before the general guess, so these extensions have the same type wherever this
  // runs.
  const guessed = TYPES_BY_EXTENSION[path.posix.extname(file).toLowerCase()] ?? guessMime(file)
  if (guessed === UNKNOWN) return isText(bytes) ? 'text/plain' : UNKNOWN
  // Pages refuse a whole skill with a text that they can't read.
  const claimsText = guessed.startsWith('text/') || guessed === 'application/json' || guessed === 'application/yaml'
  // A `.md` file in Latin-1 with an accented letter is usually no valid UTF-8, and then counts as
  // plain bytes.
  return claimsText && !isUtf8(bytes) ? UNKNOWN : guessed
}

const UNKNOWN = 'application/octet-stream'
