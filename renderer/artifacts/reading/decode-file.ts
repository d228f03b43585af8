/**
 * The text of a file, whoever wrote it. Keeps a byte order mark, which would else be lost at the next save. Some programs
 * of Windows write two bytes for each sign, and old ones what was usual in their country.
 */
export function decodeFile(bytes: Uint8Array): string {
  const [first, second] = bytes
  const marked = first === 0xff && second === 0xfe ? 'utf-16le' : first === 0xfe && second === 0xff ? 'utf-16be' : ''
  if (marked) return new TextDecoder(marked, { ignoreBOM: true }).decode(bytes)
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
  const unknown = text.match(/\ufffd/g)?.length ?? 0
  if (unknown === 0) return text
  // A few damaged signs leave the rest as it is.
  const known = text.match(/[^\0-\x7f\ufffd]/gu)?.length ?? 0
  if (known > unknown) return text
  return new TextDecoder(isChinese(bytes) ? 'gb18030' : 'windows-1252').decode(bytes)
}

/** Chinese signs take two bytes each and stand together. Western letters with accents stand alone, between others. */
function isChinese(bytes: Uint8Array): boolean {
  let [together, alone] = [0, 0]
  let start = 0
  for (let end = 0; end <= bytes.length; end++) {
    if (bytes[end]! >= FIRST_SIGN) continue
    const length = end - start
    // As in "Größe".
    const isWithinWord = length === 2 && (isLetter(bytes[start - 1]) || isLetter(bytes[end]))
    if (length % 2 === 0 && !isWithinWord) together += length
    else alone += length
    start = end + 1
  }
  return together > alone
}

const FIRST_SIGN = 0xa1

function isLetter(byte = 0): boolean {
  return /[a-z]/i.test(String.fromCharCode(byte))
}
