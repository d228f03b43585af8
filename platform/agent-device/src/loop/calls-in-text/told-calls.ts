import type { ModelRequest } from '../providers/model-format.ts'
import type { WrittenCall } from './written-calls.ts'

/**
 * Whether the model may only repeat a call that it has been told: one that stands in a file, a page, a result, a
 * message, or in a picture, where nobody can look for it.
 */
export function mayBeRepeated(
  calls: readonly WrittenCall[],
  { instructions, exchanges }: ModelRequest,
  isShortened: boolean,
): boolean {
  const parts = exchanges.flatMap(({ message }) => message)
  const rounds = exchanges.flatMap((exchange) => exchange.rounds)
  const results = rounds.flatMap((round) => round.calls)
  if (parts.some((part) => 'image' in part) || results.some(({ pictures = [] }) => pictures.length > 0)) return true
  const told = [
    instructions,
    ...parts.map((part) => ('text' in part ? part.text : '')),
    ...results.map(({ result }) => result),
    // What it has quoted earlier may come from something that isn't told any more.
    ...(isShortened ? rounds.map(({ text }) => text) : []),
  ].map(lettersOf)
  return calls.some((call) => told.some((text) => standsIn(call, text)))
}

/** Also with the same arguments in another form or order. */
function standsIn({ name, arguments: args, written }: WrittenCall, told: string): boolean {
  if (told.includes(lettersOf(written))) return true
  const telling = Object.entries(args).flatMap(([key, value]) => {
    const text = typeof value === 'string' ? value.trimStart() : JSON.stringify(value)
    return text === '' ? [] : `${key}: ${text}`.split('\n').map(lettersOf)
  })
  return telling.length > 0 && [lettersOf(name), ...telling].every((part) => told.includes(part))
}

/** Quotations differ in blanks, signs, escapes and the numbers of lines. */
function lettersOf(text: string): string {
  return text
    .replace(/\\+u([0-9a-f]{4})/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)))
    .replace(/&(?:amp;)*#(x?)([0-9a-f]{1,5});/gi, (_, isHex: string, code: string) =>
      String.fromCodePoint(parseInt(code, isHex === '' ? 10 : 16)),
    )
    .replace(/\\+[nr]/g, '\n')
    .replace(/\\+[bft]|&(?:amp;)*[a-z]+;/g, ' ')
    .replace(/^\s*\d+\s/gm, '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')
}
