import { ToolFailure } from '../../tool-contract/tool-failure.ts'

const MAX_TITLE = 200

/** On one line, since pages show no other. */
export function titleOf(text: string): string {
  // oxlint-disable-next-line no-control-regex
  const title = text.replace(/[\s\u0000-\u001f\u007f]+/g, ' ').trim()
  if (title === '') throw new ToolFailure('The title is empty')
  return Array.from(title.toWellFormed()).slice(0, MAX_TITLE).join('')
}
