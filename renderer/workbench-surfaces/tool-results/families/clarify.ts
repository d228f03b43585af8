/*
 * Shows a question from the agent, followed by the choices it offers. Only the tool 'clarify' with
 * a record as its answer is claimed, and the list is left out when no choice has a title.
 */
import { trimmedText } from '@quillstead/types/untested-values'
import { toolKey } from '../presentations.ts'
import type { Family, ToolResultEntryItem } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { parseRecordText } from '../values/json.ts'
import { rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord, listIn } from '../values/readers.ts'
import { textBlocks } from '../values/tones-and-rows.ts'

/** What the agent wanted to know, with the answers to choose from. */
export const clarifyBlocks: Family = (call, value) => {
  const record = dataRecord(value)
  if (!record || toolKey(call) !== 'clarify') return null
  const items = itemsOf(listIn(value, ['choices', 'options', 'items']), choiceItem)
  return [
    ...textBlocks(rawTextIn(record, 'question', 'prompt', 'message', 'text')),
    ...(items.length > 0 ? [{ kind: 'entryList', titleKey: 'choices', count: items.length, items } as const] : []),
  ]
}

function choiceItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const choice = parseRecordText(element)
  // A choice is either a record, with `label` tried before its other names, or a plain text.
  const title = choice ? wordsIn(choice, 'label', 'title', 'text', 'value', 'id') : trimmedText(element)
  if (!title) return undefined
  // Plain choices are keyed by position, so two equal texts still differ.
  if (!choice) return { key: `choice-${index}`, title }
  // The id or value is the preferred key, and the title, never empty at this point, closes the
  // gap.
  return entryItem({
    key: wordsIn(choice, 'id', 'value') || title,
    title,
    body: wordsIn(choice, 'description', 'help'),
  })
}
