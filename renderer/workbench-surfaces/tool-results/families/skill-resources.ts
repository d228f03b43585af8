/*
 * Shows the reading of a skill's resources, either as one file or as a list of files. One set of
 * rules serves the result blocks, the name of the step and the detail beside it: the call must
 * resolve to the right tool, and a path in the answer or the arguments decides that it is about a
 * file. Blocks and counts wait until the call has completed without error, but a label can be
 * given earlier. Long files and long lists are cut, with a note that says so.
 */
import { type JsonObject, ownMember } from '@quillstead/types/json-object'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { resolveToolPresentation } from '../presentations.ts'
import type { Family, ToolResultBlock } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipText } from '../values/clipping.ts'
import { counted } from '../values/formats.ts'
import { payloadData } from '../values/json.ts'
import { listOrNothing, recordOrEmpty } from '../values/readers.ts'
import { note } from '../values/tones-and-rows.ts'

// Files that come with a skill.

const MAX_TEXT = 16_000
/**
 * Limits the rows that are drawn; the count shown beside the list is still that of the full list.
 */
const MAX_RESOURCES = 40

/** What highlighters call the files that end so. */
const LANGUAGES: Readonly<Record<string, string>> = {
  py: 'python',
  js: 'javascript',
  ts: 'typescript',
  json: 'json',
  css: 'css',
  html: 'html',
  sh: 'bash',
  yaml: 'yaml',
  yml: 'yaml',
}

/**
 * The comparison uses the resolved key rather than the raw name, so names and aliases that resolve
 * to the same tool are treated alike.
 */
function isSkillResourceReadTool({ name, presentationAlias }: ToolCallView): boolean {
  return resolveToolPresentation(name, presentationAlias)?.canonicalKey === 'skills.resource.read@1'
}

/** A file, or the list of all of them. */
export const skillResourceResultBlocks: Family = (call, value) => {
  // Null means that this family has nothing to do with the call or that it has not finished well.
  // A finished call whose answer holds no usable text or list gives an empty array instead.
  if (!isSkillResourceReadTool(call) || !hasAnswered(call)) return null
  const record = payloadData(value)
  const path = skillResourcePath(call, record)
  return path ? fileBlocks(path, record.text) : listBlocks(record.resources)
}

/** The name of the step; empty for other tools. */
export function skillResourceLabel(call: ToolCallView): string {
  if (!isSkillResourceReadTool(call)) return ''
  const record = payloadData(call.result ?? call.resultText)
  // A skill_ref argument is enough to call the step a listing before any answer has come. A path
  // overrules it, so a call with both is labelled as reading a file.
  const isListing = call.arguments?.skill_ref || Array.isArray(record.resources)
  const isList = !skillResourcePath(call, record) && isListing
  return translate(`desktop.toolResults.skillFiles.${isList ? 'list' : 'read'}`)
}

/** What stands beside the step. Nothing for other tools. */
export function skillResourceDetail(call: ToolCallView): string | undefined {
  if (!isSkillResourceReadTool(call)) return undefined
  const record = payloadData(call.result ?? call.resultText)
  // A path may come from the arguments and show at once, but files are counted only after the call
  // has completed. With neither, the detail is empty text, while other tools get undefined.
  const resources = hasAnswered(call) ? listOrNothing(record.resources) : undefined
  return skillResourcePath(call, record) || (resources ? counted('skillFiles', resources.length) : '')
}

function hasAnswered({ phase, error, executionStatus }: ToolCallView): boolean {
  return phase === 'complete' && !error && executionStatus === 'complete'
}

function skillResourcePath(call: ToolCallView, record: JsonObject): string {
  // The path in the answer goes before the one that was asked for.
  return textOrEmpty(record.path) || textOrEmpty(call.arguments?.path)
}

function fileBlocks(path: string, text: unknown): ToolResultBlock[] {
  // Text that is missing or no string gives no block, while an empty string is a real, empty file
  // and gets a note.
  if (typeof text !== 'string') return []
  if (!text) return [note(translate('desktop.toolResults.skillFiles.empty'))]
  const content = clipText(text, MAX_TEXT)
  // Without a dot lastIndexOf gives -1, so the slice starts at 0 and the whole path is the ending:
  // Makefile becomes makefile, which has no language and is shown as plain text.
  const ending = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
  const isDocument = ending === 'md' || ending === 'markdown'
  return [
    isDocument
      ? { kind: 'document', title: path, content }
      : { kind: 'code', language: ownMember(LANGUAGES, ending) ?? 'text', text: content },
    ...(text.length > MAX_TEXT ? [note(translate('desktop.toolResults.skillFiles.partialFile'))] : []),
  ]
}

function listBlocks(resources: unknown): ToolResultBlock[] {
  const list = listOrNothing(resources)
  if (!list) return []
  // The cut comes before entries without a path are dropped. Of 45 resources the first 40 are
  // looked at, the count says 45, and the note about a partial list follows.
  const items = list.slice(0, MAX_RESOURCES).flatMap((resource, index) => {
    const path = textOrEmpty(recordOrEmpty(resource).path)
    return path ? [{ key: `skill-resource-${index}`, title: path }] : []
  })
  return [
    items.length > 0
      ? { kind: 'entryList', title: translate('desktop.toolResults.skillFiles.title'), count: list.length, items }
      : note(translate('desktop.toolResults.skillFiles.none')),
    ...(list.length > MAX_RESOURCES ? [note(translate('desktop.toolResults.skillFiles.partialList'))] : []),
  ]
}
