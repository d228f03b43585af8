/*
 * Turns the colours, boxes and text styles of templates into DrawingML, the XML that office
 * programs use for shapes. Sizes come in as points: boxes and margins go through emu, while font
 * sizes and spacing become hundredths of a point. Colours stay names of the theme, so another
 * theme recolours the result.
 */
import { tag } from '@quillstead/office-package/write-xml'
import type { Colour } from './looks.ts'
import type { Box, TextStyle } from './layouts.ts'

/** Points in the unit of office programs. */
export function emu(points: number): number {
  return Math.round(points * 12_700)
}

export function fill(colour: Colour): string {
  // Reversing puts the name first whether or not a percentage precedes it: "82% accent1" gives
  // accent1 with a lumMod of 82000, "accent1" gives no change.
  const [name, darker] = colour.split(' ').toReversed() as [string, string?]
  const change = darker === undefined ? [] : [tag('a:lumMod', { val: Number.parseInt(darker) * 1000 })]
  return tag('a:solidFill', {}, tag('a:schemeClr', { val: name }, ...change))
}

export function frame({ x, y, width, height }: Box, name = 'a:xfrm'): string {
  return tag(name, {}, tag('a:off', { x: emu(x), y: emu(y) }), tag('a:ext', { cx: emu(width), cy: emu(height) }))
}

/** How the paragraphs of each level look. */
export function levels(styles: readonly TextStyle[], align?: 'ctr' | 'r'): string {
  return styles.map((style, index) => levelOf(style, index, align)).join('')
}

function levelOf(style: TextStyle, index: number, align: 'ctr' | 'r' | 'l' = 'l'): string {
  const { size, colour, isBold, isHeading, line = 1, space = 0, bullet } = style
  const hanging = bullet === 'number' ? 38 : 20
  // The negative indent below pulls the sign back from its text: "–" has margin 40 and indent -20,
  // so the sign starts at 20 and the text at 40.
  const margin = bullet ? hanging + (bullet === '–' ? 20 : 0) : 0
  const font = isHeading ? '+mj' : '+mn'
  const sign =
    bullet === 'number' ? tag('a:buAutoNum', { type: 'arabicPlain' }) : tag('a:buChar', { char: bullet ?? '•' })
  return tag(
    `a:lvl${index + 1}pPr`,
    { marL: emu(margin), indent: bullet ? -emu(hanging) : 0, algn: align },
    tag('a:lnSpc', {}, tag('a:spcPct', { val: Math.round(line * 100_000) })),
    tag('a:spcBef', {}, tag('a:spcPts', { val: space * 100 })),
    ...(bullet
      ? [tag('a:buClr', {}, tag('a:schemeClr', { val: 'accent1' })), tag('a:buFont', { typeface: '+mn-lt' }), sign]
      : [tag('a:buNone')]),
    tag(
      'a:defRPr',
      { sz: size * 100, b: isBold ? 1 : 0 },
      fill(colour),
      ...['latin', 'ea', 'cs'].map((script) =>
        tag(`a:${script}`, { typeface: `${font}-${script === 'latin' ? 'lt' : script}` }),
      ),
    ),
  )
}
