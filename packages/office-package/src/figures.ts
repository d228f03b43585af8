/** Whether a cell holds a number, alone or with its unit. */
export function isFigure(text: string): boolean {
  return /^[\s\d.,%\p{Sc}+−–-]*$/u.test(text) || (WITH_UNIT.test(text) && !MONTH.test(text))
}

/** Such as "€ 6.2 M", "1.250 MWh" and "3 Mio. €". */
const WITH_UNIT =
  /^[<>≈~±+−–-]?\s*(\p{Sc}|[A-Z]{3})?\s*\d([\d\s.,’']*\d)?\s*([%‰]|\p{Sc}|[\p{L}°][\p{L}/²³]{0,4}\.?(\s?\p{Sc})?)?$/u
const MONTH = /\d\s+(jan|feb|m[aä]r|apr|ma[iy]|jun|jul|aug|sep|o[ck]t|nov|de[cz])/i
