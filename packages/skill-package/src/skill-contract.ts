/*
 * Turns untyped data about skills and their files into frozen, typed descriptors, and holds the
 * limits and path rules that reading an archive shares. A validator first makes sure of an object,
 * then narrows each member with the small helpers at the end, and last compares members that
 * depend on each other. The list of files is checked file by file before its total size and its
 * paths. File content goes its own way: it is brought to bytes, compared with the size given for
 * it and decoded.
 */
import { type Dashed, dashed, type WordOf, wordOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/local_runtime'
import { invalid, MAX_U64, POSITIVE_DECIMAL_U64_PATTERN } from '@quillstead/agent-runtime-product-client/scalars'
import { isJsonObject, type Untested } from '@quillstead/types/json-object'
import { utf8Length } from '@quillstead/types/utf8'
import { isCanonicalUuid } from '@quillstead/types/uuid'

/**
 * What skills and their files must be like. The device tests what it answers by it, and pages what they get: the first
 * rule that is broken refuses the whole.
 */

export type SkillOrigin = WordOf<typeof device.SkillOrigin>
export type SkillTrust = WordOf<typeof device.SkillTrust>
/** As "ui-metadata". */
export type SkillRole = Dashed<WordOf<typeof device.SkillResourceRole>>
export type SkillImportSource = WordOf<typeof device.SkillImportSource>

export const INSTRUCTIONS_PATH = 'SKILL.md'

const MIB = 1024 * 1024
export const MAX_RESOURCE_BYTES = 16 * MIB
export const MAX_SKILL_BYTES = 64 * MIB
export const MAX_RESOURCES = 512
export const MAX_INSTRUCTIONS_BYTES = MIB
export const MAX_ICON_BYTES = 512 * 1024
/**
 * Both path limits count bytes of UTF-8, not characters: a segment of 128 "é" takes 256 bytes and
 * is too long.
 */
const MAX_PATH_BYTES = 2048
const MAX_SEGMENT_BYTES = 255
/**
 * Of the whole reference, with "@" and version.
 */
const MAX_REF_LENGTH = 192
const MAX_VERSION = 2 ** 32 - 1

export interface RuntimeSkillItem {
  readonly skillId: string
  /** Its key, "@" and its version. */
  readonly skillRef: string
  readonly title: string
  readonly description: string
  readonly whenToUse: string
  readonly origin: SkillOrigin
  readonly trust: SkillTrust
  /**
   * Decimal text, the same digits that follow the "@" in skillRef.
   */
  readonly version: string
  /** Counts the changes of availability. A builtin skill has none. */
  readonly pointerVersion?: string
  readonly saved: boolean
  readonly installed: boolean
  /**
   * An enabled skill is also installed, and an installed one is also saved.
   */
  readonly enabled: boolean
  /**
   * False for builtin skills and true for the others.
   */
  readonly mutable: boolean
  /**
   * References such as "read_file@1", each listed once.
   */
  readonly requiredTools: readonly string[]
  readonly optionalTools: readonly string[]
  /** Chosen by the user; empty for none. */
  readonly category: string
}

export interface SkillResourceDescriptor {
  readonly path: string
  readonly mediaType: string
  readonly size: number
  readonly sha256: string
  readonly role: SkillRole
  readonly modelReadable: boolean
}

export function isSkillRef(text: string): boolean {
  const version = SKILL_REF.exec(text)?.groups!.version
  // The pattern lets ten digits through, so 4294967296 matches and is stopped only by the
  // comparison with MAX_VERSION.
  return text.length <= MAX_REF_LENGTH && version !== undefined && Number(version) <= MAX_VERSION
}

export function isSkillKey(text: string): boolean {
  // Borrows the rules of a reference by adding the shortest version. A key can therefore have 190
  // characters at most, and no "@" of its own.
  return isSkillRef(`${text}@1`)
}

/** The key of a reference. */
export function keyOfSkillRef(skillRef: string): string {
  // Needs a valid reference: without an "@", the index is -1 and the last character would be cut
  // off.
  return skillRef.slice(0, skillRef.lastIndexOf('@'))
}

/**
 * Parts between dots each start with a small letter. A version has no leading zero, so each number
 * has one spelling and can be compared as text.
 */
const SKILL_REF = /^[a-z][a-z0-9_-]*(?:\.[a-z][a-z0-9_-]*)*@(?<version>[1-9]\d{0,9})$/

/** As decimal text. */
export function skillCounter(value: unknown): string {
  // A number above 2 ** 53 - 1 may already be rounded, so larger counters have to arrive as bigint
  // or text.
  const isNumber = typeof value === 'bigint' || Number.isSafeInteger(value)
  const text = isNumber || typeof value === 'string' ? String(value) : ''
  // The pattern comes first because BigInt throws its own error on text that is no number.
  return POSITIVE_DECIMAL_U64_PATTERN.test(text) && BigInt(text) <= MAX_U64 ? text : invalid('Skill counter')
}

export function validateRuntimeSkillItem(value: unknown): RuntimeSkillItem {
  // Only says that this is an object. Its members stay untested until the lines below.
  const item = requireMembers<device.SkillItem>(value, 'item')
  const skillId = requireText(item.skillId, 'skillId')
  if (!isCanonicalUuid(skillId)) invalid('Skill skillId')
  const skillRef = versionedKey(item.skillRef)
  const version = skillCounter(item.version)
  // Compared as text: "notes.outline@2" goes with version 2n, which has become "2".
  if (skillRef.slice(skillRef.lastIndexOf('@') + 1) !== version) invalid('Skill version')
  // Null and undefined both mean that there is none.
  const pointerVersion = item.pointerVersion == null ? undefined : skillCounter(item.pointerVersion)
  const origin = named(device.SkillOrigin, item.origin, 'origin')
  const trust = named(device.SkillTrust, item.trust, 'trust')
  // The names on the left have to keep the order of the list on the right; nothing else ties them
  // together.
  const [saved, installed, enabled, mutable] = [item.saved, item.installed, item.enabled, item.mutable].map(flag) as [
    boolean,
    boolean,
    boolean,
    boolean,
  ]
  const isBuiltin = origin === 'builtin'
  // For a builtin skill this leaves one state: saved, installed, enabled, not mutable, without a
  // pointerVersion. Any other skill is mutable, needs a pointerVersion, and may be unsaved, saved,
  // installed or enabled, each step including those before it.
  const isAvailabilitySound =
    (!enabled || installed) &&
    (!installed || saved) &&
    mutable === !isBuiltin &&
    (pointerVersion === undefined) === isBuiltin &&
    (!isBuiltin || enabled)
  if (!isAvailabilitySound) invalid('Skill availability')
  // Without a pointerVersion the member is absent, not undefined. A category that is no text
  // becomes empty instead of refusing the skill.
  return Object.freeze({
    skillId,
    skillRef,
    title: requireText(item.title, 'title'),
    description: requireText(item.description, 'description'),
    whenToUse: requireText(item.whenToUse, 'whenToUse'),
    origin,
    trust,
    version,
    ...(pointerVersion !== undefined && { pointerVersion }),
    saved,
    installed,
    enabled,
    mutable,
    requiredTools: toolReferences(item.requiredTools),
    optionalTools: toolReferences(item.optionalTools),
    category: typeof item.category === 'string' ? item.category : '',
  })
}

export function isSkillPath(path: string): boolean {
  if (path.trim() === '' || path.includes('\\') || utf8Length(path) > MAX_PATH_BYTES) return false
  // A slash at the start or end, or two in a row, gives an empty segment and is refused: "/etc/x"
  // splits into "", "etc" and "x".
  return path.split('/').every((segment) => {
    const isName = segment !== '' && segment !== '.' && segment !== '..'
    return isName && utf8Length(segment) <= MAX_SEGMENT_BYTES && !CONTROL_CHARACTER.test(segment)
  })
}

/** Whether a model may be told what is in a file. */
export function isDisclosed(role: SkillRole, mediaType: string): boolean {
  // The role goes first, so a script stays undisclosed even as text/plain.
  if (role === 'script' || role === 'asset' || role === 'ui-metadata') return false
  return mediaType.startsWith('text/') || mediaType === 'application/json' || mediaType === 'application/yaml'
}

export function validateSkillResource(value: unknown): SkillResourceDescriptor {
  const resource = requireMembers<device.SkillResource>(value, 'resource')
  const path = requireText(resource.path, 'resource.path')
  if (!isSkillPath(path)) invalid('Skill resource.path')
  const mediaType = requireText(resource.mediaType, 'resource.mediaType')
  const role = dashed(named(device.SkillResourceRole, resource.role, 'resource.role'))
  const modelReadable = flag(resource.modelReadable)
  // The flag has to match the rule in both directions: hiding a readable text is refused like
  // disclosing a script.
  if (modelReadable !== isDisclosed(role, mediaType)) invalid('Skill resource.disclosure')
  const size = byteLength(resource.byteLength)
  const { sha256 } = resource
  if (typeof sha256 !== 'string' || !SHA256.test(sha256)) return invalid('Skill resource.sha256')
  return Object.freeze({ path, mediaType, size, sha256, role, modelReadable })
}

export function validateSkillResources(values: unknown): readonly SkillResourceDescriptor[] {
  if (!Array.isArray(values) || values.length === 0 || values.length > MAX_RESOURCES) return invalid('Skill resources')
  const resources = values.map(validateSkillResource)
  // At most 512 files of 16 MiB each, so the sum stays exact.
  const bytes = resources.reduce((sum, { size }) => sum + size, 0)
  const isDistinct = new Set(resources.map(({ path }) => path)).size === resources.length
  return isDistinct && bytes <= MAX_SKILL_BYTES ? Object.freeze(resources) : invalid('Skill resources')
}

/** The one file that says what the skill is; null when it isn't as it has to be. */
export function instructionsAmong(resources: readonly SkillResourceDescriptor[]): SkillResourceDescriptor | null {
  // The role picks the file, and two files with this role are as wrong as none.
  const [instructions, ...others] = resources.filter(({ role }) => role === 'instructions')
  if (!instructions || others.length > 0) return null
  const { path, modelReadable, size } = instructions
  return path === INSTRUCTIONS_PATH && modelReadable && size <= MAX_INSTRUCTIONS_BYTES ? instructions : null
}

/** Bytes as they arrive, which depends on the way that they have taken. */
export function skillContentBytes(content: unknown): Uint8Array {
  // Returned as it is, without a copy, so the caller's later changes to it show in the result.
  if (content instanceof Uint8Array) {
    return content.length <= MAX_RESOURCE_BYTES ? content : invalid('Skill content bytes')
  }
  const wrapped = content as { type?: unknown; data?: unknown } | null | undefined
  // A Node Buffer that went through JSON arrives as an object with its type and a list of numbers.
  const list = wrapped?.type === 'Buffer' ? wrapped.data : content
  const isList = Array.isArray(list) && list.length <= MAX_RESOURCE_BYTES
  return isList && list.every(isByte) ? Uint8Array.from(list as number[]) : invalid('Skill content bytes')
}

export function skillText(content: unknown, size: number): string {
  const bytes = skillContentBytes(content)
  if (bytes.length !== size) invalid('Skill content size')
  // An empty file decodes to empty text, which ?? lets pass and || would refuse.
  return decodeUtf8(bytes) ?? invalid('Skill content UTF-8')
}

/** Null when it is none. */
export function decodeUtf8(bytes: Uint8Array): string | null {
  try {
    // Without fatal, broken bytes would turn into replacement characters. A byte order mark at the
    // start is dropped.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return null
  }
}

// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f-\u009f]/
const SHA256 = /^[0-9a-f]{64}$/

function requireMembers<Message>(value: unknown, field: string): Untested<Message> {
  return isJsonObject(value) ? value : invalid(`Skill ${field}`)
}

function requireText(value: unknown, field: string): string {
  return typeof value === 'string' && value.trim() !== '' ? value : invalid(`Skill ${field}`)
}

function flag(value: unknown): boolean {
  return typeof value === 'boolean' ? value : invalid('Skill boolean')
}

function named<Enumeration extends object>(
  enumeration: Enumeration,
  value: unknown,
  field: string,
): WordOf<Enumeration> {
  return wordOf(enumeration, value) ?? invalid(`Skill ${field}`)
}

function versionedKey(value: unknown): string {
  return typeof value === 'string' && isSkillRef(value) ? value : invalid('Skill versionedKey')
}

function toolReferences(value: unknown): readonly string[] {
  // A set drops duplicates, so a smaller size means that something is listed twice.
  const isList = Array.isArray(value) && new Set(value).size === value.length
  const isSound = isList && value.every((one) => typeof one === 'string' && isSkillRef(one))
  // Copied first, so that freezing doesn't reach the caller's list.
  return isSound ? Object.freeze([...(value as string[])]) : invalid('Skill tool references')
}

function byteLength(value: unknown): number {
  // skillCounter takes only positive numbers, but a file may be empty.
  const isNothing = value === 0 || value === 0n || value === '0'
  // Rounding in Number only starts far above the limit below, so it can't let a larger file
  // through.
  const length = isNothing ? 0 : Number(skillCounter(value))
  return length <= MAX_RESOURCE_BYTES ? length : invalid('Skill resource.byteLength')
}

function isByte(value: unknown): boolean {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 255
}
