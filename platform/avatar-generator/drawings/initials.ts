import * as colours from '../colours.ts'
import type { Choose } from '../seeded-choice.ts'
import { SIDE, ground } from '../shapes.ts'

const { PAPER, INK, MARIGOLD, CORAL, AZURITE, VERDIGRIS, VERDIGRIS_DEEP, MINT } = colours

/** The letters that stand for a name. */
export function drawInitials(choose: Choose, name: string): string {
  const { back, letter } = choose('colours', [
    { back: VERDIGRIS_DEEP, letter: PAPER },
    { back: VERDIGRIS, letter: PAPER },
    { back: AZURITE, letter: PAPER },
    { back: MARIGOLD, letter: INK },
    { back: CORAL, letter: INK },
    { back: MINT, letter: VERDIGRIS_DEEP },
    { back: colours.PALE_AZURITE, letter: AZURITE },
    { back: AZURITE, letter: MARIGOLD },
  ])
  const letters = initialsOf(name)
  const size = [0, 50, 42, 32][graphemes(letters).length] ?? 32
  // The baseline lies so that capitals stand in the middle, whatever the typeface says of its own height.
  const baseline = SIDE / 2 + size * 0.36
  return (
    ground(back) +
    `<text x="${SIDE / 2}" y="${baseline}" fill="${letter}" font-family="${TYPEFACES}" font-size="${size}" ` +
    `font-weight="600" text-anchor="middle">${escapeText(letters)}</text>`
  )
}

/** "Mara Lindqvist" gives ML; a short name stands as it is, a long one gives its first letter. */
function initialsOf(name: string): string {
  const words = name.split(/[\s_.-]+/u).filter(Boolean)
  if (words.length > 1)
    return [words[0], words.at(-1)]
      .map((word = '') => graphemes(word)[0])
      .join('')
      .toUpperCase()
  const letters = graphemes(words[0] ?? name)
  return letters
    .slice(0, letters.length > 3 ? 1 : 3)
    .join('')
    .toUpperCase()
}

function graphemes(text: string): string[] {
  return Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment)
}

/** Names come from outside. What XML can't hold, control characters and halves of letters, is left out. */
function escapeText(text: string): string {
  return text
    .replace(/[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu, '')
    .replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}

/** An image can't load fonts: the product's own where it is installed, else what the system writes its names with. */
const TYPEFACES =
  'Quillstead Sans, Commissioner, Segoe UI, PingFang SC, Microsoft YaHei, Noto Sans, Noto Sans CJK SC, sans-serif'
