/*
 * Recognises the answers of web and file searches and turns them into result lists. Both block
 * builders return null when an answer isn't theirs to show. File searches are known by tool name
 * alone, while web searches are also known by the shape of the answer. Search services name the
 * same thing differently, so lists, links and texts are looked up under several names. The item
 * functions give undefined for elements with nothing to show.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty, trimmedText } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { toolKey } from '../presentations.ts'
import type { Family, SearchResultItem, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { parseRecordText } from '../values/json.ts'
import { amountIn, members, wordsIn } from '../values/members.ts'
import { dataRecord, firstList, firstTrimmedText, recordOrEmpty } from '../values/readers.ts'

/**
 * The names are offered in this order, so earlier ones take precedence.
 */
const RESULT_LISTS = ['results', 'organic', 'organic_results', 'items', 'web_pages']
/**
 * One of these counts is enough to recognise a search answer, even without a result list.
 */
const COUNTS = ['organic_count', 'total_results', 'result_count']

/** What a search has found, or that it has found nothing. */
export const webSearchBlocks: Family = (call, value) => {
  // A part of the name is enough here, whereas file searches need an exact match.
  const isSearch = toolKey(call).includes('search')
  const outer = parseRecordText(value)
  const asked = firstTrimmedText(call.arguments?.query, call.arguments?.q)
  // Text that holds no record is shown line by line, but only for a search tool. Any other tool's
  // text would be mistaken for results.
  if (!outer) return isSearch && typeof value === 'string' ? lineBlocks(value, asked) : null

  // The answer may be wrapped in an outer record. Both are kept, because list, query and total may
  // stand beside the wrapped data instead of inside it.
  const answer = dataRecord(outer) ?? outer
  const parameters = recordOrEmpty(answer.search_parameters)
  const list = firstList(...RESULT_LISTS.map((name) => answer[name]), outer.results, outer.organic)
  const isAnswer =
    isSearch || list || isJsonObject(answer.search_parameters) || members(answer, ...COUNTS).some(isPresent)
  // A failure at either level ends the attempt, so an error is not presented as a search that
  // found nothing.
  if (!isAnswer || [answer, outer].some(hasFailed)) return null

  const items = itemsOf(list, webSearchResultItem)
  // Some searches call their results "memories", "skills" or "products". Others know better how to show these.
  if (items.length === 0 && Object.values(answer).some((member) => listOrEmpty(member).length > 0)) return null
  const query = wordsIn(answer, 'query') || wordsIn(outer, 'query') || wordsIn(parameters, 'q')
  // The stated total may be larger than the list: 120 results with 10 items gives 120. A stated 0
  // is kept, because ?? passes over only missing values.
  const total = amountIn(answer, 'organic_count', 'total_results', 'total', 'result_count')
  return [
    {
      kind: 'searchResults',
      items,
      ...(query && { query }),
      total: total ?? amountIn(outer, 'total_results') ?? items.length,
      ...(items.length === 0 && { emptyTextKey: 'noSearchResults' }),
    },
  ]
}

/** Files in a plain list. */
export const fileSearchBlocks: Family = (call, value) => {
  if (!['search_files', 'search'].includes(toolKey(call))) return null
  const record = dataRecord(value)
  const lists = ['matches', 'results', 'items', 'files'].map((name) => record?.[name])
  // The value may itself be the list, so it is tried before the named members.
  const items = itemsOf(firstList(value, ...lists), fileSearchItem)
  // An empty file search gives null, unlike a web search, which says that nothing was found.
  return items.length > 0 ? [{ kind: 'entryList', titleKey: 'searchResults', count: items.length, items }] : null
}

export function webSearchResultItem(element: unknown, index: number): SearchResultItem | undefined {
  const result = parseRecordText(element) ?? {}
  const title = wordsIn(result, 'title', 'name')
  const url = wordsIn(result, 'link', 'url', 'href')
  const snippet = wordsIn(result, 'snippet', 'description', 'content')
  // One of title, link or snippet is enough for a result.
  if (!title && !url && !snippet) return undefined
  const date = wordsIn(result, 'date', 'time')
  const source = wordsIn(result, 'source', 'site')
  const position = amountIn(result, 'position', 'position_overall')
  const sitelinks = itemsOf(result.sitelinks, sitelink)
  // The key prefers what identifies the result by itself and uses the index last. A result with
  // only a snippet at index 2 is titled as result 3 and keyed result-2. A position of 0 is left
  // out.
  return {
    key: wordsIn(result, 'id') || url || title || `result-${index}`,
    title: title || url || translate('desktop.toolResults.items.result', { number: index + 1 }),
    ...(url && { url }),
    ...(snippet && { snippet }),
    ...(date && { date }),
    ...(source && { source }),
    ...(position && { position }),
    ...(sitelinks.length > 0 && { sitelinks }),
  }
}

function sitelink(element: unknown): { title: string; url: string } | undefined {
  const link = recordOrEmpty(element)
  const title = wordsIn(link, 'title', 'name')
  const url = wordsIn(link, 'link', 'url', 'href')
  // A sitelink needs both parts, since there is no fallback title here.
  return title && url ? { title, url } : undefined
}

export function fileSearchItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const match = parseRecordText(element)
  // An element that is no record may still be a plain string, such as a bare path, which then
  // becomes the title.
  if (!match) {
    const title = trimmedText(element)
    return title ? { key: `file-result-${index}`, title } : undefined
  }
  const path = wordsIn(match, 'path', 'file', 'file_path', 'filename')
  const line = amountIn(match, 'line', 'line_number')
  const text = wordsIn(match, 'text', 'content', 'match', 'preview', 'snippet')
  const title = path || wordsIn(match, 'title', 'name') || text
  if (!title) return undefined
  return entryItem({
    key: wordsIn(match, 'id') || path || `file-result-${index}`,
    title,
    subtitle: line ? `L${line}` : '',
    body: text === title ? '' : text,
  })
}

/** Some searches answer with a line for each result. */
function lineBlocks(text: string, query: string): ToolResultBlock[] | null {
  // A blank line trims to an empty string, and the empty list in its place makes flatMap drop it.
  // Three lines with a blank one in the middle give two items.
  const lines = text.split('\n').flatMap((line) => line.trim() || [])
  if (lines.length === 0) return null
  const items = lines.map((title, index) => ({ key: `legacy-search-result-${index}`, title }))
  return [{ kind: 'searchResults', items, ...(query && { query }), total: items.length }]
}

/**
 * Only an explicit false counts as failure. A missing success flag says nothing, but an error text
 * that isn't blank is enough.
 */
function hasFailed({ success, error }: JsonObject): boolean {
  return success === false || trimmedText(error) !== ''
}

/**
 * A count of 0 is present too, so a search without hits is still recognised.
 */
function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null
}
