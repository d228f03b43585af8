import { toggleLinkCommand } from '@milkdown/kit/component/link-tooltip'
import { commandsCtx } from '@milkdown/kit/core'
import type { Ctx } from '@milkdown/kit/ctx'
import {
  toggleEmphasisCommand,
  toggleInlineCodeCommand,
  toggleStrongCommand,
  wrapInHeadingCommand,
} from '@milkdown/kit/preset/commonmark'
import { toggleStrikethroughCommand } from '@milkdown/kit/preset/gfm'
import type { EditorState } from '@milkdown/kit/prose/state'

/** How the selected text is written. */
export interface TextFormat {
  /** Of a heading, or 0 for a paragraph. Undefined in a code block. */
  level?: number
  marks: TextMark[]
}

export type TextMark = 'bold' | 'italic' | 'strike' | 'code' | 'link'

/** Their names in the editor's documents. */
const MARKS: Record<TextMark, string> = {
  bold: 'strong',
  italic: 'emphasis',
  strike: 'strike_through',
  code: 'inlineCode',
  link: 'link',
}

export function formatOf({ doc, schema, selection, storedMarks }: EditorState): TextFormat {
  const { $from, from, to, empty } = selection
  const typed = storedMarks ?? $from.marks()
  const marks = (Object.keys(MARKS) as TextMark[]).filter((name) => {
    const type = schema.marks[MARKS[name]]
    return type && (empty ? type.isInSet(typed) !== undefined : doc.rangeHasMark(from, to, type))
  })
  const { type, attrs } = $from.parent
  if (type.name === 'heading') return { level: Number(attrs['level']), marks }
  return type.name === 'paragraph' ? { level: 0, marks } : { marks }
}

/** Gives the selected text that mark, or takes it away. A link asks for its address. */
export function toggleMark(ctx: Ctx, mark: TextMark): void {
  const commands = ctx.get(commandsCtx)
  if (mark === 'bold') commands.call(toggleStrongCommand.key)
  else if (mark === 'italic') commands.call(toggleEmphasisCommand.key)
  else if (mark === 'strike') commands.call(toggleStrikethroughCommand.key)
  else if (mark === 'code') commands.call(toggleInlineCodeCommand.key)
  else commands.call(toggleLinkCommand.key)
}

/** Makes the paragraph a heading of that level, or with 0 a paragraph again. */
export function setLevel(ctx: Ctx, level: number): void {
  ctx.get(commandsCtx).call(wrapInHeadingCommand.key, level)
}
