/** The colours and fonts of one template. Everything else is the same in all of them. */
export interface Look {
  name: string
  /** By their names in themes. */
  colours: Record<string, string>
  headings: string
  /** What lies below the title of cover and closing. Quiet ones have the accent in their band only. */
  cover: { ground: Colour; title: Colour; text: Colour; band: Colour }
}

/** "82% accent1" is darker than "accent1". */
export type Colour = 'bg1' | 'tx1' | 'bg2' | 'tx2' | 'accent1' | 'accent6' | '82% accent1'

const THEME_COLOURS = 'dk1 lt1 dk2 lt2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink'.split(' ')

const LOUD: Look['cover'] = { ground: 'accent1', title: 'bg1', text: 'bg1', band: '82% accent1' }
const quiet = (ground: Colour): Look['cover'] => ({ ground, title: 'tx1', text: 'tx2', band: 'accent1' })

/** By the names of their files. Dark ones have their light colour in `dk1`, as that is the colour of texts. */
export const LOOKS: Record<string, Look> = {
  ink: look('Ink', '1B1F27 FFFFFF 565E6C F2F4F7 2F5BD3 12A594 E5793A 8E5BD0 C9A227 C3CAD5', LOUD),
  forest: look('Forest', '1E2A24 FBFAF6 5B665F EEECE3 1F6B4A C8743A 4C8DA6 A9903A 84596B CBCABD', LOUD, 'Georgia'),
  clay: look('Clay', '2A211C FFFFFF 6B5E56 F6EFE9 B4472E 2F6F7E D9993B 7A5C8E 5E7F4E D8CCC3', LOUD),
  plain: look('Plain', '000000 FFFFFF 595959 F3F3F3 000000 E0A100 6E6E6E A8A8A8 3E6FB0 C9C9C9', quiet('bg1')),
  night: look('Night', 'F4F6FA 12151C A9B3C4 1F2530 6EA8FF 4FD1B5 FFB36B C39BFF F2D16B 4A5568', quiet('bg2')),
}

/** `colours` are text, ground, their muted kinds, and the accents, of which the last one is for lines. */
function look(name: string, colours: string, cover: Look['cover'], headings = 'Arial'): Look {
  const given = colours.split(' ')
  const [link, visited] = name === 'Plain' ? [given[8]!, given[6]!] : [given[4]!, given[7]!]
  return {
    name,
    colours: Object.fromEntries(THEME_COLOURS.map((key, index) => [key, [...given, link, visited][index]!])),
    headings,
    cover,
  }
}
