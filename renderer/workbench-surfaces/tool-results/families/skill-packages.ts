/*
 * Finds the drafts of skills that tool calls have answered and picks the latest one for each
 * skill. Conversation entries go in; each finished entry is searched block by block, tool blocks
 * become call views, and their results are unwrapped and checked. Incomplete drafts are dropped
 * rather than repaired, while details of their resources get defaults. What was found in an entry
 * is remembered for as long as that entry object lives.
 */
import type { ConversationEntry } from '../../../conversation/domain/entry.ts'
import { isEntryInProgress } from '../../../conversation/domain/status-tests.ts'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty, trimmedText } from '@quillstead/types/untested-values'
import { isToolEntry, toToolCallView } from '../call-view.ts'
import type { ToolCallView } from '../types/calls.ts'
import type { LatestSkillPackagePreview, SkillPackagePreview, SkillPackageResource } from '../types/results.ts'
import { firstNumeric, isPositiveInteger, nonNegativeInteger } from '../values/numbers.ts'
import { recordOrEmpty } from '../values/readers.ts'

// The agent drafts a skill by several calls, each of which answers the draft as it is then.

const TOOLS = new Set([
  'create_skill_package_preview',
  'update_skill_package_preview',
  'skill.package.preview.create',
  'skill.package.preview.create@1',
  'skill.package.preview.update',
  'skill.package.preview.update@1',
])

/**
 * A status must equal one of these words exactly; any other word makes the draft unreadable.
 */
const STATUSES = ['invalid', 'ready', 'archived'] as const

/**
 * Names are compared whole, version included, so create_skill_package_preview@2 is not accepted.
 */
function isSkillPackagePreviewTool({ name }: Pick<ToolCallView, 'name'>): boolean {
  return TOOLS.has(name)
}

/**
 * Gives undefined unless the id, the key, a known status and a positive revision are all there.
 * Members are read in snake case first and in camel case when that gives no text.
 */
export function parseSkillPackagePreview(call: ToolCallView): SkillPackagePreview | undefined {
  if (!isSkillPackagePreviewTool(call)) return undefined
  const record = previewRecord(call.result ?? call.resultText)
  const previewId = trimmedText(record.preview_id) || trimmedText(record.previewId)
  const identityKey = trimmedText(record.identity_key) || trimmedText(record.identityKey)
  const revision = firstNumeric(record.revision)
  const status = STATUSES.find((word) => word === record.status)
  if (!previewId || !identityKey || !status || !isPositiveInteger(revision)) return undefined
  return {
    previewId,
    identityKey,
    revision,
    status,
    validationPassed: record.validation_passed === true || record.validationPassed === true,
    resources: listOrEmpty(record.resources).flatMap((resource) => skillPackageResource(resource) ?? []),
  }
}

/** One draft for each skill, the latest, where the first one of it stands. */
export function latestSkillPackagePreviews(entries: readonly ConversationEntry[]): LatestSkillPackagePreview[] {
  // Setting a key that a Map already has replaces the value but keeps its place. Drafts for tax,
  // garden and tax again therefore come out as the second tax draft, then garden.
  const latest = new Map<string, LatestSkillPackagePreview>()
  for (const entry of entries) {
    for (const preview of previewsIn(entry)) latest.set(preview.result.identityKey, preview)
  }
  return [...latest.values()]
}

/** The calls that show their draft as a card. */
export function skillPackagePreviewToolIds(entries: readonly ConversationEntry[]): string[] {
  return latestSkillPackagePreviews(entries).map(({ toolId }) => toolId)
}

/** The timeline asks with each change of the conversation, and most entries stay the same. */
const previews = new WeakMap<ConversationEntry, readonly LatestSkillPackagePreview[]>()

/**
 * The cache goes by the identity of the entry, so a changed entry must arrive as a new object; one
 * changed in place would keep showing its old drafts.
 */
function previewsIn(entry: ConversationEntry): readonly LatestSkillPackagePreview[] {
  let found = previews.get(entry)
  if (!found) {
    // An entry in progress gives nothing yet. An entry without blocks is treated as its own single
    // block, so a tool call that stands alone is found too.
    found = isEntryInProgress(entry.status, entry.runStatus)
      ? []
      : (entry.blocks ?? [entry]).flatMap((block) => previewOf(entry, block))
    previews.set(entry, found)
  }
  return found
}

/**
 * Answers a list of one or none so that flatMap drops the blocks without a draft. The response id
 * comes from the outer entry and the tool id from the block.
 */
function previewOf(entry: ConversationEntry, block: ConversationEntry): LatestSkillPackagePreview[] {
  const result = isToolEntry(block) ? parseSkillPackagePreview(toToolCallView(block)) : undefined
  return result ? [{ responseId: entry.id, toolId: block.id, result }] : []
}

/**
 * Only the path is required. A length that is no whole number from zero up, such as -1, becomes 0.
 */
function skillPackageResource(value: unknown): SkillPackageResource | undefined {
  const record = recordOrEmpty(value)
  const path = trimmedText(record.path)
  if (!path) return undefined
  return {
    path,
    mediaType: trimmedText(record.media_type) || trimmedText(record.mediaType) || 'application/octet-stream',
    byteLength: nonNegativeInteger(record.byte_length ?? record.byteLength) ?? 0,
    sha256: trimmedText(record.sha256),
    role: trimmedText(record.role) || 'other',
  }
}

/** The draft may be wrapped. */
function previewRecord(value: unknown): JsonObject {
  const answer = recordOrEmpty(value)
  const result = recordOrEmpty(answer.result)
  // The innermost place comes first, and empty records are passed over. With a draft under
  // result.data and {a: 1} under data, the draft wins; a bare draft has no wrapper and is returned
  // as the answer itself.
  const wrapped = [result.data, answer.data, result].filter(isJsonObject)
  return wrapped.find((record) => Object.keys(record).length > 0) ?? answer
}
