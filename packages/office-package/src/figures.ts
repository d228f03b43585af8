/** Whether a cell holds a number, alone or with its unit. Spans and dates of numbers alone count, too. */
export function isFigure(text: string): boolean {
  // Accountants write what is less than nothing in brackets.
  const amount = text.trim().replace(/^(\p{Sc}?\s*)\((.+)\)$/u, '$1-$2')
  return ONLY_NUMBERS.test(amount) || (WITH_UNIT.test(amount) && !DAY.test(amount))
}

/** Whether there is no number, which a dash says as well. */
export function isEmptyCell(text: string): boolean {
  return /^[\s–—−-]*$/.test(text)
}

/** With blanks that no line breaks at between a number and its unit, and between a day and its month. */
export function withFirmBlanks(text: string): string {
  return BETWEEN_PARTS.reduce((firm, place) => firm.replace(place, '\u00a0'), text)
}

export function withUsualBlanks(text: string): string {
  return text.replace(/[\u00a0\u202f]/g, ' ')
}

const CURRENCY =
  '(?:\\p{Sc}|(?<!\\p{L})(?:EUR|USD|GBP|CHF|CNY|JPY|INR|KRW|SEK|NOK|DKK|PLN|CZK|HUF|RON|TRY|ILS|AED|SAR|ZAR|CAD|AUD|' +
  'NZD|SGD|HKD|BRL|MXN)(?!\\p{L}))'
const THOUSANDS = '(?:Mio|Mrd|Tsd|bn|[kM])'
const UNITS =
  '(?:[%‰°℃]|(?:[kMGT]?B|[kcm]?m[²³]?|ha|[km]?g|t|m?l|[kMG]?Wh?|[kMG]?Hz|k?V|A|h|min|m?s|Std|Uhr)(?![\\p{L}\\d]))'
const MONTHS = `(?:${(
  'January Jan February Feb March Mar April Apr May June Jun July Jul August Aug September Sept Sep October Oct November ' +
  'Nov December Dec Januar Jänner Februar März Mrz Mai Juni Juli Oktober Okt Dezember Dez janvier février mars avril mai ' +
  'juin juillet août septembre octobre novembre décembre gennaio febbraio marzo aprile maggio giugno luglio agosto ' +
  'settembre ottobre dicembre januari februari maart april mei juni juli augustus september oktober december januar ' +
  'februar marts maj augusti'
)
  .split(' ')
  .join('|')})(?!\\p{L})`

/** The signs for bold letters may stand there, too. */
function between(before: string, after: string): RegExp {
  return new RegExp(`(?<=${before}\\*{0,2}) (?=\\*{0,2}${after})`, 'gu')
}

const BETWEEN_PARTS = [
  between('\\d', `(?:${UNITS}|${CURRENCY}|${THOUSANDS}(?!\\p{L}))`),
  between(`\\d[ \u00a0]?${THOUSANDS}\\.?`, CURRENCY),
  between(`(?:${CURRENCY}|^\\s*[–−])`, '\\d'),
  // As in 12 500.
  between('(?<![\\d.,])\\d{1,3}', '\\d{3}(?!\\d)'),
  between('(?<!\\d)\\d{1,2}\\.?', MONTHS),
  between(`(?<!\\p{L})${MONTHS}\\.?`, '\\d{1,2}(?!\\d|[.,:]\\d)'),
]

const ONLY_NUMBERS = /^[\s.,%\p{Sc}+−–-]*\d[\s\d.,'’%\p{Sc}+−–-]*$/u

/** Such as "€ 6.2 M", "1.250 MWh" and "3 Mio. €". */
const WITH_UNIT = new RegExp(
  `^[<>≈~±+−–-]?\\s*(${CURRENCY}\\s*)?[+−–-]?\\d([\\s\\d.,'’]*\\d)?\\s*` +
    '([%‰]|\\p{Sc}|[\\p{L}°][\\p{L}/²³]{0,4}\\.?(\\s?\\p{Sc})?)?$',
  'u',
)
/** Its month may be shortened. */
const DAY = /\d\s+(jan|f[eé][bv]|m[aä]r|mrz|a[pv]r|ma[iy]|ju[iln]|aug|ao[uû]|sep|o[ck]t|nov|d[eé][cz])/i
