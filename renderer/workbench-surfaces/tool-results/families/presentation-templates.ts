/*
 * Shows presentation templates, either as a list to choose from or as the contents of a single
 * one. The entry function unwraps the payload and picks the branch by canonical key. Both branches
 * clip titles, build a limited number of entries and pass the full list length along with them.
 * Scopes, layout families and capabilities go through one word lookup that gives an empty string
 * for unknown words, which the branches then filter out of their lists.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { hasText, translate, translateValue, type MessageGroup } from '../../../shell/text/translate.ts'
import type { ToolResultBlock } from '../types/blocks.ts'
import { clipWithEllipsis } from '../values/clipping.ts'
import { counted, listSeparator } from '../values/formats.ts'
import { isPositiveInteger, nonNegativeInteger } from '../values/numbers.ts'
import { dataRecord, firstRawText, firstScalarText, listOrNothing, recordOrEmpty } from '../values/readers.ts'
import { entryBlocks, keyValueRow, note, rowBlocks } from '../values/tones-and-rows.ts'

/**
 * Limits the entries that are built, for templates and layouts alike, not the totals passed with
 * them.
 */
const MAX_ITEMS = 20

/** The templates that were found, or what one of them holds. */
export function presentationTemplateCatalogBlocks(
  payload: JsonObject,
  canonicalKey: 'presentation.template.list@1' | 'presentation.template.inspect@1',
): ToolResultBlock[] {
  // A payload without data is treated as an empty record, so both branches still end in a note
  // instead of failing.
  const data = dataRecord(payload) ?? {}
  return canonicalKey === 'presentation.template.list@1' ? listBlocks(data) : inspectBlocks(data)
}

function listBlocks({ selected_template, items, next_cursor }: JsonObject): ToolResultBlock[] {
  const list = listOrEmpty(items)
  // Entries without a name are dropped before the cut, so they don't use up places. Of 25 items
  // with 3 nameless ones, 22 remain and 20 are shown, while 25 is passed as the total.
  const templates = list
    .map(recordOrEmpty)
    .filter(({ name }) => firstScalarText(name))
    .slice(0, MAX_ITEMS)
    .map(({ name, description, scope, layout_count }, index) => {
      const body = firstRawText(description)
      // Only a positive whole number is worth showing. Otherwise the empty string is filtered out
      // of meta.
      const layouts = isPositiveInteger(layout_count) ? counted('layouts', layout_count) : ''
      return {
        key: `template-${index}`,
        title: clipWithEllipsis(firstScalarText(name)),
        ...(body && { body: clipWithEllipsis(body) }),
        meta: [scopeLabel(scope), layouts].filter(Boolean),
      }
    })
  const selected = firstScalarText(recordOrEmpty(selected_template).name)
  // The note about more templates depends on the cursor alone, so it can follow the note that
  // there are none.
  return [
    ...rowBlocks(
      keyValueRow('selected_template', translate('desktop.toolResults.presentationTemplates.selected'), selected),
    ),
    ...(templates.length > 0
      ? entryBlocks(translate('desktop.toolResults.presentationTemplates.available'), templates, list.length)
      : [note(translate('desktop.toolResults.presentationTemplates.none'))]),
    ...(next_cursor ? [note(translate('desktop.toolResults.presentationTemplates.more'))] : []),
  ]
}

function inspectBlocks(data: JsonObject): ToolResultBlock[] {
  const manifest = recordOrEmpty(data.manifest)
  const layouts = listOrEmpty(manifest.layouts)
  // Unlike templates, layouts without a name keep their place. The title falls back to the family
  // word and then to the number, so the third layout can become layout 3.
  const items = layouts.slice(0, MAX_ITEMS).map((layout, index) => {
    const { name, family, slot_count, slots } = recordOrEmpty(layout)
    const kind = wordOf('desktop.toolResults.presentationTemplates.families', family)
    const number = translate('desktop.toolResults.presentationTemplates.layout', { number: index + 1 })
    // A stated count of 0 is kept and shown. The slots are counted only when no usable count is
    // given, and with neither, the part is left out.
    const places = nonNegativeInteger(slot_count) ?? listOrNothing(slots)?.length
    return {
      key: `layout-${index}`,
      title: clipWithEllipsis(firstScalarText(name, kind) || number),
      meta: [kind, places === undefined ? '' : counted('places', places)].filter(Boolean),
    }
  })
  // Unknown capabilities become empty strings here and are removed below. Duplicates are removed
  // after translation, so two names that share a label appear once.
  const capabilities = listOrEmpty(manifest.editable_capabilities).map((name) => {
    return wordOf('desktop.toolResults.presentationTemplates.capabilities', name)
  })
  const blocks: ToolResultBlock[] = [
    ...rowBlocks(
      keyValueRow('name', translate('desktop.toolResults.presentationTemplates.name'), data.name),
      keyValueRow('scope', translate('desktop.toolResults.presentationTemplates.scope'), scopeLabel(data.scope)),
      keyValueRow(
        'layout_count',
        translate('desktop.toolResults.presentationTemplates.layoutCount'),
        nonNegativeInteger(data.total_layout_count),
      ),
      keyValueRow(
        'editable',
        translate('desktop.toolResults.presentationTemplates.editable'),
        [...new Set(capabilities.filter(Boolean))].join(listSeparator()),
      ),
    ),
    ...entryBlocks(translate('desktop.toolResults.presentationTemplates.layouts'), items, layouts.length),
    ...(data.next_layout_cursor || data.next_slot_cursor
      ? [note(translate('desktop.toolResults.presentationTemplates.partial'))]
      : []),
  ]
  // Reached with no blocks when neither rows, layouts nor a cursor gave anything. The note keeps
  // the result from being blank.
  return blocks.length > 0 ? blocks : [note(translate('desktop.toolResults.presentationTemplates.empty'))]
}

function scopeLabel(scope: unknown): string {
  return wordOf('desktop.toolResults.presentationTemplates.scopes', scope)
}

/** Only words that people know. */
function wordOf(group: MessageGroup, word: unknown): string {
  // The lookup is checked before translating, so an unknown word stays hidden instead of reaching
  // the user in its raw form.
  const name = textOrEmpty(word)
  return hasText(group, name) ? translateValue(group, name) : ''
}
