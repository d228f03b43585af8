const FENCE = /^[ \t>]*(?:```|~~~)/gm
const QUOTED_LINE = /^(?: {0,3}>| {4}|\t)|(?<!\w)'$/
/** What ends a quotation, by the sign that begins it. */
const CLOSING = new Map([...'``""“”„“‘’«»「」『』'.matchAll(/(.)(.)/g)].map(([, begin, end]) => [begin!, end!]))

/** Whether what follows this text stands in code or a quotation. */
export function isQuoted(before: string): boolean {
  const line = before.slice(before.lastIndexOf('\n') + 1)
  if ((before.match(FENCE) ?? []).length % 2 === 1 || QUOTED_LINE.test(line)) return true
  let closing: string | undefined
  for (const sign of line) closing = closing === undefined ? CLOSING.get(sign) : closing === sign ? undefined : closing
  return closing !== undefined
}
