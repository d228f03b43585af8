/*
 * Turns the answer of a known tool into the blocks below its call. The presentation found for the
 * name or alias decides the path: unknown tools give null, tools not shown inline give an empty
 * list, and the rest go by canonical key to a builder of their own or to a general layout. That
 * layout looks for a list, a few common members and one text under their usual names. Template
 * tools have a separate entry point, which other code can call directly with the raw value.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { translate } from '../../../shell/text/translate.ts'
import { resolveToolPresentation } from '../presentations.ts'
import type { Family, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipWithEllipsis } from '../values/clipping.ts'
import { parseRecordText, parseToolResultPayload } from '../values/json.ts'
import {
  dataRecord,
  firstList,
  firstRawText,
  firstScalarText,
  firstTrimmedText,
  scalarText,
} from '../values/readers.ts'
import {
  commonRow,
  entryBlocks,
  keyValueRow,
  rowBlocks,
  rowsOf,
  statusRow,
  textBlocks,
} from '../values/tones-and-rows.ts'
import { artifactStatusBlocks, buildImageGenerationBlocks, generatedVideoBlocks } from './generated-media.ts'
import { mediaInspectionResultBlocks } from './media-inspection.ts'
import { presentationTemplateCatalogBlocks } from './presentation-templates.ts'
import { pythonRunResultBlocks } from './python-run.ts'

/**
 * Limits the entries that are laid out, not the count that is shown with them.
 */
const MAX_ITEMS = 20

/** What a tool that we know shows below its call. Null for all others. */
export const buildInlineToolResultBlocks: Family = (call, value) => {
  const entry = resolveToolPresentation(call.name, call.presentationAlias)
  // Null lets other families try, while the empty list below means that the tool is known and
  // shows nothing here.
  if (!entry) return null
  if (!entry.timelineMode.startsWith('inline')) return []
  const payload = parseToolResultPayload(value)
  // The keys include a version, so a tool under another version of the same key falls through to
  // the general layout.
  switch (entry.canonicalKey) {
    case 'artifact.image.create@1':
      return buildImageGenerationBlocks(payload)
    case 'artifact.video.create@1':
      return generatedVideoBlocks(call, payload, entry)
    case 'artifact.presentation.build@3':
    case 'artifact.presentation.update@2':
      return artifactStatusBlocks(call, payload, entry)
    case 'presentation.template.list@1':
    case 'presentation.template.inspect@1':
      // Takes the raw value, not the payload, because this function also works on its own and
      // parses for itself.
      return buildPresentationTemplateResultBlocks(call, value)
    case 'data.python.run@5':
      return pythonRunResultBlocks(payload)
    case 'media.inspect@2':
      return mediaInspectionResultBlocks(payload)
    default:
      return genericResultBlocks(call, payload)
  }
}

/** Templates for presentations, or why there are none. Null for other tools. */
export const buildPresentationTemplateResultBlocks: Family = (call, value) => {
  const key = resolveToolPresentation(call.name, call.presentationAlias)?.canonicalKey
  // The switch above sends only these two keys, but direct callers may bring any tool.
  if (key !== 'presentation.template.list@1' && key !== 'presentation.template.inspect@1') return null
  const payload = parseToolResultPayload(value)
  // A failed call takes the general layout, which can give the reason. The catalog would merely
  // say that no templates were found.
  return call.error ? genericResultBlocks(call, payload) : presentationTemplateCatalogBlocks(payload, key)
}

/** Whatever can be told of any answer. */
function genericResultBlocks(call: ToolCallView, payload: JsonObject): ToolResultBlock[] {
  const data = dataRecord(payload) ?? {}
  // The lists inside the data come first; the last two cover a list that lies beside it.
  const list = firstList(
    ...['items', 'results', 'entries', 'files', 'goals', 'memories', 'skills', 'products', 'comments'].map(
      (key) => data[key],
    ),
    payload.items,
    payload.results,
  )
  // The cut comes before entries without a title are dropped, and nothing moves up to fill the
  // gaps: if 5 of the first 20 have no title, 15 are shown even when the list has 57.
  const items = (list ?? []).slice(0, MAX_ITEMS).flatMap((element, index) => toolResultEntryItem(element, index) ?? [])
  // ?? passes over null and undefined only, so a success of false or a count of 0 is still used.
  // Without a stated count or total, the length of the whole list stands in.
  const rows = rowsOf(
    statusRow(
      'status',
      translate('desktop.chat.timeline.toolResult.status'),
      data.status ?? data.state ?? data.success,
    ),
    keyValueRow('title', translate('desktop.toolResults.general.title'), data.title ?? data.name),
    commonRow('query', 'query', data.query ?? call.arguments?.query),
    keyValueRow('count', translate('desktop.toolResults.general.count'), data.count ?? data.total ?? list?.length),
    commonRow('path', 'path', data.path ?? data.file_path ?? data.fileName),
    commonRow('url', 'url', data.url ?? data.href),
  )
  const { summary, message, description, output, text, content } = data
  const said = firstRawText(summary, message, description, output, text, content)
  // Compares the whole text before clipping, so that a summary equal to, say, the title row is not
  // shown twice.
  const isSaid = rows.some(({ value }) => value === said.trim())
  const blocks: ToolResultBlock[] = [
    ...textBlocks(clipWithEllipsis(firstRawText(data.error, payload.error)), 'error'),
    ...entryBlocks(translate('desktop.toolResults.general.results'), items, list?.length),
    ...rowBlocks(...rows),
    ...(isSaid ? [] : textBlocks(clipWithEllipsis(said))),
  ]
  // Anything found in the answer is preferred. The detail of the call is used only when a failure
  // would otherwise show nothing.
  if (blocks.length > 0 || !call.error) return blocks
  return textBlocks(firstTrimmedText(call.detail) || translate('desktop.toolResults.general.failed'), 'error')
}

function toolResultEntryItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const record = parseRecordText(element)
  if (!record) {
    // Entries that are no records are shown as they are. Their key is made from the index, since
    // the same text may occur many times.
    const text = scalarText(element)
    return text ? { key: `result-${index}`, title: clipWithEllipsis(text) } : undefined
  }
  const title = firstScalarText(record.title, record.name, record.label)
  // An entry without a title is left out here but still counted by the caller.
  if (!title) return undefined
  const subtitle = firstScalarText(record.status, record.state, record.category, record.type)
  const { summary, description, message, snippet, content, text } = record
  const body = firstRawText(summary, description, message, snippet, content, text)
  const url = firstScalarText(record.url, record.href, record.link)
  // The index keeps keys apart when titles repeat. The url is not clipped, as a shortened address
  // would lead elsewhere.
  return {
    key: `${index}:${title}`,
    title: clipWithEllipsis(title),
    ...(subtitle && { subtitle: clipWithEllipsis(subtitle) }),
    ...(body && { body: clipWithEllipsis(body) }),
    ...(url && { url }),
  }
}
