import type { FontRun } from './shaper.ts'

/** The names in the order of preference, each followed by fonts of the same widths. */
export function familiesOf(list = 'sans-serif'): string[] {
  const names = list.split(',').map((name) => name.trim().replace(/^'(.*)'$/, '$1'))
  return names.flatMap((name) => [name, ...(SAME_WIDTHS[name.toLowerCase()] ?? [])])
}

const SAME_WIDTHS: Record<string, readonly string[]> = {
  arial: ['Liberation Sans', 'Arimo', 'Helvetica'],
  helvetica: ['Arial', 'Liberation Sans', 'Arimo'],
  'arial narrow': ['Liberation Sans Narrow'],
  'times new roman': ['Liberation Serif', 'Tinos', 'Times'],
  'courier new': ['Liberation Mono', 'Cousine', 'Courier'],
  calibri: ['Carlito'],
  cambria: ['Caladea'],
  georgia: ['Gelasio', 'DejaVu Serif'],
  serif: ['Times New Roman', 'Liberation Serif', 'Times', 'DejaVu Serif'],
  'sans-serif': ['Arial', 'Liberation Sans', 'Helvetica', 'DejaVu Sans'],
}

/** Lines were broken by the widths of the font that was asked for, so one that is wider gets narrower. */
export function stretchOf({ face }: FontRun, family = ''): number {
  const isWide = face !== undefined && face.families.some((name) => WIDE_FAMILIES.includes(name))
  return isWide ? (NARROW_FAMILIES[family.toLowerCase()] ?? 1) : 1
}

const WIDE_FAMILIES = ['arial', 'liberation sans', 'helvetica']
/** How wide they are beside those. */
const NARROW_FAMILIES: Record<string, number> = { calibri: 0.89, 'calibri light': 0.88, 'gill sans mt': 0.92 }

/** Bullets name symbol fonts that few computers have, in which letters stand for signs. */
export function readableSigns(text: string, families: readonly string[]): string {
  const signs = families.map((family) => SYMBOL_SIGNS[family.toLowerCase()]).find((known) => known !== undefined)
  if (!signs) return text
  // The same letters also stand in the private area.
  const letterOf = (sign: string): string =>
    /[\uf000-\uf0ff]/.test(sign) ? String.fromCharCode(sign.charCodeAt(0) & 0xff) : sign
  return Array.from(text, (sign) => signs[letterOf(sign)] ?? sign).join('')
}

const SYMBOL_SIGNS: Record<string, Record<string, string>> = {
  wingdings: signsFor('lmnopqrstuvw§¨ØàüûþŸ\u009f¡«ÿèð', '●❍■□❐❑❒⬧⧫◆❖⬥▪◻➢→✓✗☑••○★⊞➔⇨'),
  symbol: signsFor('·¨Þ®-', '•♦⇒→−'),
}

function signsFor(letters: string, signs: string): Record<string, string> {
  const each = Array.from(signs)
  return Object.fromEntries(Array.from(letters, (letter, index) => [letter, each[index]!]))
}
