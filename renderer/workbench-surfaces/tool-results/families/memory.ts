/*
 * Shows what memory tools return as a list of entries followed by rows, among them a total.
 * Answers shaped like search results are handed to the search family first.
 */
import { toolKey } from '../presentations.ts'
import type { Family, ToolResultEntryItem } from '../types/blocks.ts'
import { itemsOf } from '../values/entry-items.ts'
import { amountIn } from '../values/members.ts'
import { dataRecord, listIn } from '../values/readers.ts'
import { commonRow, rowBlocks } from '../values/tones-and-rows.ts'
import { genericEntryItem } from './generic-rows.ts'
import { webSearchBlocks } from './searches.ts'

const MEMORY_TOOLS = ['memory', 'memory_search', 'recall', 'session_search']

/** What the agent remembers. */
export const memoryToolBlocks: Family = (call, value) => {
  const record = dataRecord(value)
  // Plain text has no members to read, so it is left to others even when the tool is a memory
  // tool.
  if (!record || !MEMORY_TOOLS.includes(toolKey(call))) return null
  // Has to come first; null means that the answer doesn't look like search results.
  const found = webSearchBlocks(call, value)
  if (found) return found
  const items = itemsOf(listIn(value, ['entries', 'memories', 'items', 'results']), memoryEntryItem)
  // A stated count wins, even 0; otherwise the shown entries are counted.
  return [
    ...(items.length > 0 ? [{ kind: 'entryList', titleKey: 'entries', count: items.length, items } as const] : []),
    ...rowBlocks(
      commonRow('target', 'target', record.target),
      commonRow('usage', 'usage', record.usage),
      commonRow('count', 'total', amountIn(record, 'entry_count', 'count') ?? items.length),
      commonRow('message', 'message', record.message),
    ),
  ]
}

function memoryEntryItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const item = genericEntryItem(element, index)
  // Plain strings have no identity of their own, so "n" at index 1 gets the key memory-1.
  return item && typeof element === 'string' ? { ...item, key: `memory-${index}` } : item
}
