import { parseJson } from '@quillstead/types/untested-values'

/**
 * Small models leave line breaks in texts as they are, write a comma or a fence too many, or a text that holds the JSON.
 * What broke off is never completed: half a file would be written.
 */
export function parseLoosely(text: string): unknown {
  const value = parseJson(text) ?? parseJson(text.replace(FENCE, '').replace(ODD_PARTS, mended))
  return typeof value === 'string' ? parseJson(value) : value
}

const FENCE = /^\s*```\w*\s|```\s*$/g
/** Texts, and commas behind the last member. */
const ODD_PARTS = /"[^"\\]*(?:\\.[^"\\]*)*(?:"|$)|,(?=\s*[}\]])/gs

function mended(part: string): string {
  return part === ',' ? '' : part.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1))
}
