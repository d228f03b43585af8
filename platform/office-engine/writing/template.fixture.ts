/*
 * Builds the shapes of test slides as plain XML strings: a place holds paragraphs, and a slide is
 * its places joined. The finished slides go to deck, which turns them into the bytes of a file.
 * Without an argument, template takes the slides defined here in the order they are written.
 */
import { deck, type TestSlide } from '../deck/deck.fixture.ts'

/** A small template as firms have them: each slide shows what it is for. */

interface TestPlace {
  x: number
  y: number
  width: number
  height: number
}

/**
 * EMU in a point, so an x of 60 is written as 762000.
 */
const EMU = 12_700

/** `paragraphs` are whole, or texts alone. Lengths are in points. */
export function place(id: number, type: string, box: TestPlace, ...paragraphs: string[]): string {
  const { x, y, width, height } = box
  // An empty type gives a shape that is no placeholder. Otherwise the shape's id serves as its idx
  // too.
  const placeholder = type === '' ? '' : `<p:ph type="${type}" idx="${id}"/>`
  const transform =
    `<a:xfrm><a:off x="${x * EMU}" y="${y * EMU}"/><a:ext cx="${width * EMU}" cy="${height * EMU}"/></a:xfrm>` +
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>'
  // What begins with '<' goes in unchanged as a finished paragraph. Other texts are wrapped at 20
  // points, as sz counts hundredths.
  const content = paragraphs.map((text) =>
    text.startsWith('<') ? text : `<a:p><a:r><a:rPr lang="en-US" sz="2000"/><a:t>${text}</a:t></a:r></a:p>`,
  )
  return (
    `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="Place ${id}"/><p:cNvSpPr/><p:nvPr>${placeholder}</p:nvPr></p:nvSpPr>` +
    `<p:spPr>${transform}</p:spPr><p:txBody><a:bodyPr lIns="0" tIns="0" rIns="0" bIns="0"/><a:lstStyle/>` +
    `${content.join('')}</p:txBody></p:sp>`
  )
}

/** A paragraph with a look of its own. */
export function paragraph(text: string, look: string, properties = ''): string {
  return `<a:p>${properties}<a:r><a:rPr lang="en-US" ${look}/><a:t>${text}</a:t></a:r></a:p>`
}

/**
 * Both lengths are 18 points: the negative indent pulls the bullet back to the edge from which the
 * text is moved in.
 */
const POINT = '<a:pPr marL="228600" indent="-228600"><a:buChar char="•"/></a:pPr>'
const TITLE = { x: 60, y: 44, width: 840, height: 60 }

export const TEMPLATE_SLIDES = {
  cover: {
    shapes:
      place(2, 'ctrTitle', { ...TITLE, y: 200 }, 'What it is about') +
      place(3, 'subTitle', { ...TITLE, y: 300 }, 'Who says it, and when'),
  },
  points: {
    shapes:
      place(2, 'title', TITLE, 'One message') +
      place(3, 'body', { ...TITLE, y: 150, height: 300 }, paragraph('What speaks for it', 'sz="2400"', POINT)),
  },
  figures: {
    shapes:
      place(2, 'title', TITLE, 'What the figures say') +
      [60, 360, 660]
        .map((x, index) =>
          place(
            index + 3,
            '',
            { x, y: 200, width: 240, height: 200 },
            paragraph('92 %', 'sz="7200" b="1"'),
            paragraph('What it counts', 'sz="2000"'),
          ),
        )
        .join(''),
  },
} satisfies Record<string, TestSlide>

export function template(slides: readonly TestSlide[] = Object.values(TEMPLATE_SLIDES)): Uint8Array {
  return deck(slides)
}
