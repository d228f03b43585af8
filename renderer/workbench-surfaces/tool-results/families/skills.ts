/*
 * Turns the answers of the skill tools into blocks: a list of skills, or the particulars, text and
 * files of one skill. The value is first read as a record, then the key of the tool chooses the
 * builder. Both builders also receive the raw value, since their lists are looked up in it rather
 * than in the unwrapped record. Parts with nothing to show are left out, so a builder may return
 * an empty list.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty } from '@quillstead/types/untested-values'
import { toolKey } from '../presentations.ts'
import type { Family, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { parseRecordText } from '../values/json.ts'
import { amountIn, rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord, listIn, scalarText } from '../values/readers.ts'
import { commonRow, rowBlocks, textBlocks } from '../values/tones-and-rows.ts'
import { namedRow } from '../values/words.ts'
import { genericEntryItem } from './generic-rows.ts'

/** The skills that there are, or what one of them says. */
export const skillToolBlocks: Family = (call, value) => {
  // An answer that cannot be read as a record gives null whatever the tool is.
  const record = dataRecord(value)
  if (!record) return null
  switch (toolKey(call)) {
    case 'skills_list':
      return skillListBlocks(record, value)
    case 'skill_view':
    case 'skill_manage':
      return skillBlocks(record, value)
    default:
      return null
  }
}

function skillListBlocks(record: JsonObject, value: unknown): ToolResultBlock[] {
  const items = itemsOf(listIn(value, ['skills', 'items', 'results']), skillItem)
  // The tool's own count goes first, as it may have sent only some of its skills: a count of 30
  // with 10 items shows 30. The length of the list serves only when no count is given.
  const count = amountIn(record, 'count') ?? items.length
  return [
    ...(items.length > 0 ? [{ kind: 'entryList', titleKey: 'skills', count, items } as const] : []),
    ...textBlocks(wordsIn(record, 'hint', 'message'), 'muted'),
  ]
}

function skillBlocks(record: JsonObject, value: unknown): ToolResultBlock[] {
  // Several names are accepted for the text, so a skill that has only a description can still show
  // it as its document.
  const content = rawTextIn(record, 'content', 'markdown', 'text', 'description', 'instructions')
  const title = wordsIn(record, 'name', 'title')
  const files = itemsOf(listIn(value, ['files', 'linked_files', 'linkedFiles']), genericEntryItem)
  // The order here is the order on screen: rows, then the document, then the files. The title is
  // added only when there is one, so the document never carries an empty title.
  return [
    ...rowBlocks(
      namedRow('name', record.name),
      commonRow('category', 'category', record.category),
      commonRow('path', 'path', wordsIn(record, 'skill_dir', 'path')),
      commonRow('status', 'status', record.status),
      namedRow('tags', listOrEmpty(record.tags).map(scalarText).filter(Boolean).join(', ')),
    ),
    ...(content ? [{ kind: 'document', content, ...(title && { title }) } as const] : []),
    ...(files.length > 0
      ? [{ kind: 'entryList', titleKey: 'entries', count: files.length, items: files } as const]
      : []),
  ]
}

/**
 * Accepts a record, a record as JSON text, or a plain name. The plain name tax at index 2 becomes
 * the key skill-2 with the title tax.
 */
export function skillItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const skill = parseRecordText(element)
  const title = skill ? wordsIn(skill, 'name', 'title', 'id') : scalarText(element)
  // An element without a title is dropped, since a row would have nothing to say.
  if (!title) return undefined
  if (!skill) return { key: `skill-${index}`, title }
  // The key prefers the skill's own id or name and uses the position only when both are missing.
  return entryItem({
    key: wordsIn(skill, 'id', 'name') || `skill-${index}`,
    title,
    subtitle: wordsIn(skill, 'category'),
    body: wordsIn(skill, 'description', 'summary'),
    meta: [wordsIn(skill, 'skill_dir', 'path')],
  })
}
