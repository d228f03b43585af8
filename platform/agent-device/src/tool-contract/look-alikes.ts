/**
 * Names that nobody can tell apart get the same letters here: umlauts of one sign or two, blanks of another width,
 * typographer's quotes, signs that take no room.
 */
export function looksOf(name: string): string {
  // Most have nothing of that, and searches ask for many.
  if (/^[ -~]*$/.test(name)) return name
  return name
    .normalize('NFC')
    .replace(/[\u00ad\u200b-\u200d\u2060\ufeff]/g, '')
    .replace(/\p{Zs}/gu, ' ')
    .replace(/[‘’ʼ]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/[‐‑]/g, '-')
}
