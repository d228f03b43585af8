/*
 * Turns answers of browser tools into blocks. A record goes through seenBlocks, which picks the
 * part that matters for the tool, and is then handed with those blocks to recordSummaryBlocks; a
 * bare text goes through textBlocksOf. Lists of tabs, images and logs become entries, and an
 * element that is no record still gets a plain form. The local block helpers return an empty array
 * for empty content, so callers can pass on or spread their result without checking.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { toolKey } from '../presentations.ts'
import type { Family, ToolResultBlock, ToolResultEntryItem, ToolResultTextKey } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { parseRecordText } from '../values/json.ts'
import { amountIn, rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord, firstRawText, listIn } from '../values/readers.ts'
import { genericEntryItem, printedBlocks, recordSummaryBlocks } from './generic-rows.ts'

const TAB_TOOLS = ['browser_tabs', 'browser_select_tab', 'browser_new_tab', 'browser_close_tab']

/** What the agent has seen in its browser, and done there. */
export const browserToolBlocks: Family = (call, value) => {
  const tool = toolKey(call)
  // Takes 'browser' itself and whatever begins with 'browser_'; null leaves the call unclaimed.
  if (tool !== 'browser' && !tool.startsWith('browser_')) return null
  const record = dataRecord(value)
  return record ? recordSummaryBlocks(record, seenBlocks(tool, record, value)) : textBlocksOf(tool, firstRawText(value))
}

function textBlocksOf(tool: string, text: string): ToolResultBlock[] {
  if (!text) return []
  if (tool === 'browser_snapshot') return documentBlocks('snapshot', text)
  if (tool === 'browser_vision') return documentBlocks('analysis', text)
  // Console text is kept as code, and the remaining tools leave the form to printedBlocks.
  return tool === 'browser_console' ? [{ kind: 'code', text }] : printedBlocks(text)
}

function seenBlocks(tool: string, record: JsonObject, value: unknown): ToolResultBlock[] {
  // The lists are looked up in the raw value and not in the record, so listIn gets the answer in
  // the form the tool gave it.
  if (TAB_TOOLS.includes(tool)) return listBlocks('tabs', itemsOf(listIn(value, ['tabs', 'items', 'results']), tabItem))
  switch (tool) {
    case 'browser_snapshot':
      return documentBlocks('snapshot', rawTextIn(record, 'snapshot', 'content', 'text', 'aria_tree', 'output'))
    case 'browser_vision':
      return documentBlocks('analysis', rawTextIn(record, 'analysis', 'description', 'text', 'output', 'result'))
    case 'browser_get_images':
      return listBlocks('images', itemsOf(listIn(value, ['images', 'items', 'results']), imageItem))
    case 'browser_console': {
      // Log entries and printed text are read separately, and an answer that has both shows both,
      // the entries first.
      const logs = listIn(value, ['logs', 'messages', 'entries', 'items', 'results'])
      const text = rawTextIn(record, 'output', 'result', 'text')
      return [...listBlocks('consoleLogs', itemsOf(logs, logItem)), ...(text ? [{ kind: 'code', text } as const] : [])]
    }
    // Other tools add no block of their own, which leaves only what recordSummaryBlocks makes of
    // the record.
    default:
      return []
  }
}

function documentBlocks(titleKey: ToolResultTextKey, content: string): ToolResultBlock[] {
  return content ? [{ kind: 'document', titleKey, content }] : []
}

function listBlocks(titleKey: ToolResultTextKey, items: readonly ToolResultEntryItem[]): ToolResultBlock[] {
  // The count is that of the items kept, so elements dropped on the way are not included.
  return items.length > 0 ? [{ kind: 'entryList', titleKey, count: items.length, items }] : []
}

function imageItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const image = parseRecordText(element)
  if (!image) return genericEntryItem(element, index)
  const source = wordsIn(image, 'src', 'url', 'href')
  // The address stands in for a missing description; an image with neither is dropped.
  const title = wordsIn(image, 'alt', 'title', 'name') || source
  if (!title) return undefined
  const width = amountIn(image, 'width', 'natural_width')
  const height = amountIn(image, 'height', 'natural_height')
  // A size needs both numbers and neither may be 0: 640 and 480 give '640 x 480', while a width
  // alone gives nothing.
  return entryItem({
    key: wordsIn(image, 'id') || source || title,
    title,
    body: source,
    url: source,
    meta: [width && height ? `${width} x ${height}` : '', wordsIn(image, 'type', 'mime')],
  })
}

function tabItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const tab = parseRecordText(element)
  if (!tab) return genericEntryItem(element, index)
  const id = wordsIn(tab, 'id', 'tab_id')
  const url = wordsIn(tab, 'url', 'href')
  const title = wordsIn(tab, 'title', 'name') || url
  // The flag may arrive as a boolean or as the text 'true'; other values such as 1 do not mark the
  // tab.
  const isActive = tab.active === true || tab.active === 'true'
  // Unlike an image, a tab record is kept even when it is empty: at index 0 it gets the key
  // 'tab-0' and a title with the number 1. The address is left out of body and link when it
  // already serves as the title.
  return entryItem({
    key: id || url || title || `tab-${index}`,
    title: title || translate('desktop.toolResults.items.tab', { number: index + 1 }),
    body: url === title ? '' : url,
    url: url === title ? '' : url,
    meta: [isActive ? translate('desktop.toolResults.items.activeTab') : '', id],
  })
}

function logItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const log = parseRecordText(element)
  // A log that is no record is shown as the text it is, and dropped if it is empty or no text.
  if (!log) return textOrEmpty(element) ? { key: `log-${index}`, title: textOrEmpty(element) } : undefined
  const level = wordsIn(log, 'type', 'level', 'severity')
  const text = wordsIn(log, 'text', 'message', 'value', 'content')
  if (!text && !level) return undefined
  // A log with only a level uses it as the title. `text && level` then leaves the subtitle empty,
  // so the level does not appear twice.
  return entryItem({
    key: wordsIn(log, 'id', 'timestamp') || text || `log-${index}`,
    title: text || level,
    subtitle: text && level,
    meta: [wordsIn(log, 'timestamp', 'time')],
  })
}
