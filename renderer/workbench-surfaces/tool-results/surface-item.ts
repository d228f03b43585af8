/*
 * Turns the blocks of a finished tool result into one frozen item with plain text for copying.
 * Each block is flattened to strings by its kind, these are joined into a text with a label, and
 * the ids and status of the call are added. No item comes out when there is no text, when the call
 * lacks an id or a name, or when it isn't completed.
 */
import { isCompletedToolCall, toolCallStatus } from './call-view.ts'
import { buildToolResultBlocks } from './result-blocks.ts'
import type { KeyValueRow, ToolResultBlock } from './types/blocks.ts'
import type { ToolCallView } from './types/calls.ts'
import type { ToolResultBlocks, ToolResultSurfaceItem, ToolResultText } from './types/results.ts'
import { joinParts, labelled } from './values/formats.ts'

/** A finished result as it is copied. Whoever has its blocks already hands them over. */
export function buildToolResultSurfaceItem(
  call: ToolCallView,
  result: ToolResultBlocks | undefined = buildToolResultBlocks(call),
): ToolResultSurfaceItem | undefined {
  const text = result && toolResultSurfaceText(result)
  if (!text || !call.id || !call.name || !isCompletedToolCall(call)) return undefined
  // Absent ids become null, so that items have the same keys whatever the call lacks.
  return Object.freeze({
    kind: 'toolResult',
    entryId: call.id,
    toolName: call.name,
    invocationId: call.invocationId ?? null,
    toolCallId: call.toolCallId ?? null,
    runId: call.runId ?? null,
    status: toolCallStatus(call),
    ...text,
  })
}

/**
 * Compares members by identity and walks the keys of the first item only, which relies on both
 * having the same keys.
 */
export function sameToolResultSurfaceItem(one: ToolResultSurfaceItem, other: ToolResultSurfaceItem): boolean {
  return (Object.keys(one) as Array<keyof ToolResultSurfaceItem>).every((name) => one[name] === other[name])
}

/** A file is its lines; anything else is all that it says. */
export function toolResultSurfaceText({ blocks }: ToolResultBlocks): ToolResultText | undefined {
  const file = blocks.find((block) => block.kind === 'fileContent')
  const presentation = blocks.find((block) => block.kind === 'presentation')
  // Blank lines belong to a file and are kept. Elsewhere blank strings are dropped, which is why
  // blockPlainText may return '' for an absent title.
  const lines = file ? blockPlainText(file) : blocks.flatMap(blockPlainText).filter((line) => line.trim())
  // The result may hold half a character.
  const text = lines.join('\n').toWellFormed()
  if (!text) return undefined
  // A presentation is content only when it has pages; without them, what is left is labelled as
  // the outcome of a check.
  if (file || (presentation && presentation.pages.length > 0)) return Object.freeze({ text, label: 'content' })
  return Object.freeze({ text, label: presentation ? 'checkResult' : 'result' })
}

function blockPlainText(block: ToolResultBlock): string[] {
  // There is no default, so under strict null checks a new kind of block doesn't compile until it
  // has a case here.
  switch (block.kind) {
    case 'text':
    case 'code':
      return [block.text]
    case 'document':
      return [block.title ?? '', block.content]
    case 'keyValues':
      return rowTexts(block.rows)
    case 'entryList':
      return block.items.map(({ title, subtitle, body, url }) => joinParts(title, subtitle, body, url))
    case 'searchResults':
      // A hit is one string of up to three lines, without a gap for a missing part.
      return block.items.map(({ title, url, snippet }) => [title, url, snippet].filter(Boolean).join('\n'))
    case 'fileContent':
      return block.lines.map(({ text }) => text)
    case 'diff':
      return block.files.flatMap(({ path, lines }) => [path ?? '', ...lines.map(({ text }) => text)])
    case 'taskList':
      return block.items.map(({ status, content }) => `[${status}] ${content}`)
    case 'audio':
      return [block.title, ...rowTexts(block.rows)]
    case 'image':
      // An empty alt text doesn't fall back to the title, as ?? passes over null and undefined
      // only.
      return [block.alt ?? block.title ?? '', ...rowTexts(block.rows)]
    case 'video':
      return [block.title ?? '', ...rowTexts(block.rows)]
    case 'decision':
      return block.questions.map(({ title, result }) => labelled(title, result))
    case 'presentation': {
      const pages = block.pages.map(({ title, detail }) => joinParts(title, detail))
      return block.hasDetails ? [...pages, ...block.notices] : []
    }
    case 'orvandel':
      return [
        block.title,
        ...block.items.flatMap(({ title, subtitle, priceLabel = '', description = '', facts }) => {
          return [title, subtitle, priceLabel, description, ...facts.map(({ label, value }) => labelled(label, value))]
        }),
      ]
    // These add no text, so a result made of nothing else can't be copied.
    case 'structured':
    case 'progress':
      return []
  }
}

function rowTexts(rows: readonly KeyValueRow[] = []): string[] {
  return rows.map(({ label, value }) => labelled(label, value))
}
