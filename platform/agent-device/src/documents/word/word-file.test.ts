/*
 * Checks Word files made of Markdown by looking into the package: the XML of the body, the
 * pictures in its media folder and the remarks. The cases cover the direction of writing, the size
 * of pictures, drawings, column widths and the size of paper.
 */
import { strFromU8, unzipSync } from 'fflate'
import { imageSize } from 'image-size'
import { expect, test } from 'vitest'
import { turnedPhoto } from '../../attachments/documents.fixture.ts'
import { paperOfRegion } from '../paper.ts'
import { writeWord } from './word-file.ts'

async function write(text: string, files: Record<string, Uint8Array> = {}) {
  const { bytes, remarks } = await writeWord(text, async (name) => files[name]!)
  const parts = unzipSync(bytes)
  const pictures = Object.entries(parts).flatMap(([path, part]) => (path.includes('/media/') ? [part] : []))
  return { body: strFromU8(parts['word/document.xml']!), pictures, remarks }
}

test('each paragraph, list and table runs as its first letter does', async () => {
  // Digits and signs are no letters: “1. عرض” runs from the right because its first letter is
  // Arabic, while “Left عرض” doesn't. The table is turned for the same reason, although its first
  // cell holds a digit.
  const { body } = await write('# 1. عرض\n\nLeft عرض\n\n- **واحد**\n\n| 1 | البند |\n|---|---|\n| A | 2 |')
  const paragraphs = body.split('<w:p>').slice(1)
  const runsLeft = (text: string) => paragraphs.find((one) => one.includes(text))!.includes('<w:bidi/>')
  expect(['1. ', 'Left', 'واحد', 'البند'].map(runsLeft)).toEqual([true, false, true, true])
  expect(body).toContain('<w:bidiVisual/>')
})

test('pictures stand upright, and fit into the cells of tables', async () => {
  const table = '| Before | After<br>today |\n|---|---|\n| ![](photo.jpg) | x |'
  const { body, pictures } = await write(`![](photo.jpg)\n\n${table}`, { 'photo.jpg': turnedPhoto(2000, 1000) })
  const [onPage, inCell] = [...body.matchAll(/<wp:extent cx="(\d+)" cy="(\d+)"/g)].map(([, x, y]) => [
    Number(x),
    Number(y),
  ])
  // The width of the text in twentieths of a point, times 635 for the unit of `wp:extent`: 9026 ×
  // 635 = 5,731,510.
  const page = 9026 * 635
  expect(onPage![0]).toBeLessThanOrEqual(page)
  expect(inCell![0]).toBeLessThan(page / 2)
  // The photo comes out twice as high as wide, so its turn has been applied to the shown size too.
  expect(inCell![1]! / inCell![0]!).toBeCloseTo(2)
  expect(body).toContain('<w:br/>')
  // The list must match in length, so the photo is stored once although it is shown twice.
  expect(pictures.map((one) => imageSize(one))).toMatchObject([{ width: 784, height: 1568 }])
})

test('a drawing has a picture for programs that know none, and what can’t be shown is told', async () => {
  const svg = Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"><rect width="9" height="9"/></svg>',
  )
  const files = { 'a.svg': svg, 'a.txt': Buffer.from('text') }
  const { pictures, remarks } = await write('![](a.svg) ![](a.txt)\n\n<video src="a.mp4"></video>', files)
  // The drawing is stored as it is and also as a PNG. The text file adds no picture, just a
  // remark.
  expect(new Set(pictures.map((one) => imageSize(one).type))).toEqual(new Set(['png', 'svg']))
  expect(remarks).toEqual([expect.stringContaining('a.txt'), expect.stringContaining('video')])
})

test('a column gets the room that its words need', async () => {
  const { body } = await write('| What | £ |\n|---|---|\n| Slates, laid with copper nails | 640 |')
  const [words, sums] = [...body.matchAll(/<w:gridCol w:w="(\d+)"/g)].map(([, width]) => Number(width))
  expect(words! / sums!).toBeGreaterThan(3)
  // A precision of -2 allows a difference of less than 50.
  expect(words! + sums!).toBeCloseTo(9015, -2)
})

test('paper is A4, but where Letter is usual', () => {
  // An unknown region gets A4 too.
  expect([paperOfRegion('DE').height, paperOfRegion(undefined).height, paperOfRegion('US').height]).toEqual([
    16_838, 16_838, 15_840,
  ])
})
