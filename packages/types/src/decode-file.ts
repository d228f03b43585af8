/**
 * The text of a file, whoever wrote it. Keeps a byte order mark, which would else be lost at the next save. Some programs
 * of Windows write two bytes for each sign, and old ones what was usual in their country.
 */
export function decodeFile(bytes: Uint8Array, language?: string): string {
  return new TextDecoder(encodingOf(bytes, language), { ignoreBOM: true }).decode(bytes)
}

/** By the name that `TextDecoder` has for it. Where the bytes don't tell, the language does: it is that of the system. */
export function encodingOf(bytes: Uint8Array, language = new Intl.DateTimeFormat().resolvedOptions().locale): string {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  if (first === 0xfe && second === 0xff) return 'utf-16be'
  const text = new TextDecoder('utf-8').decode(bytes)
  const unknown = text.match(/\ufffd/g)?.length ?? 0
  // A few damaged signs leave the rest as it is.
  if (unknown === 0 || (text.match(/[^\0-\x7f\ufffd]/gu)?.length ?? 0) > unknown) return 'utf-8'

  const { language: name, script = '' } = new Intl.Locale(language).maximize()
  const own = SCRIPTS.get(script)
  if (own && isWrittenIn(own.signs, new TextDecoder(own.encoding).decode(bytes))) return own.encoding
  if (isChinese(bytes)) return 'gb18030'
  return LATIN.find(({ languages }) => script === 'Latn' && languages.includes(name))?.encoding ?? 'windows-1252'
}

/** What programs write in countries with a script of their own. Simplified Chinese is known without. */
const SCRIPTS: ReadonlyMap<string, { encoding: string; signs: string }> = new Map([
  ['Cyrl', { encoding: 'windows-1251', signs: '\\p{Script=Cyrillic}' }],
  ['Grek', { encoding: 'windows-1253', signs: '\\p{Script=Greek}' }],
  ['Hebr', { encoding: 'windows-1255', signs: '\\p{Script=Hebrew}' }],
  ['Arab', { encoding: 'windows-1256', signs: '\\p{Script=Arabic}' }],
  ['Thai', { encoding: 'windows-874', signs: '\\p{Script=Thai}' }],
  ['Jpan', { encoding: 'shift_jis', signs: '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}ー]' }],
  ['Kore', { encoding: 'euc-kr', signs: '[\\p{Script=Hangul}\\p{Script=Han}]' }],
  ['Hant', { encoding: 'big5', signs: '\\p{Script=Han}' }],
])

/** Latin letters that Western Europe doesn't have. */
const LATIN = [
  { encoding: 'windows-1250', languages: ['pl', 'cs', 'sk', 'hu', 'sl', 'hr', 'bs', 'sr', 'ro', 'sq'] },
  { encoding: 'windows-1254', languages: ['tr', 'az'] },
  { encoding: 'windows-1257', languages: ['lt', 'lv', 'et'] },
  { encoding: 'windows-1258', languages: ['vi'] },
]

/** Whether that is what it says, and not a text with accents, whose letters stand alone within Western words. */
function isWrittenIn(signs: string, text: string): boolean {
  const count = (pattern: string): number => text.match(new RegExp(pattern, 'gu'))?.length ?? 0
  const alone = count(`(?<=[a-z])${signs}{1,2}(?!${signs})|(?<!${signs})${signs}{1,2}(?=[a-z])`)
  return count(signs) > 2 * (alone + count('\ufffd'))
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
