/*
 * Builds small decks in memory, sends them through the drawing engine and checks what comes out:
 * pixels of the slide pictures, the scenes file, the remarks and the refusals. Most tests go
 * through `draw`, which writes the deck into a temporary folder shared by the whole run and has it
 * painted by the device program. `coloursOf` then renders a finished picture again to read single
 * pixels, which needs the Resvg module that `beforeAll` opens. Drawn decks stay in that shared
 * folder until the end, so a test that counts them depends on which tests ran before it.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DEVICE_PROGRAM } from '@quillstead/agent-device/src/device-program.fixture'
import { Resvg } from '@resvg/resvg-wasm'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openInstalledResvg } from '../installed-resvg.ts'
import {
  chart,
  chartPart,
  deck,
  diagram,
  diagramParts,
  embedded,
  picture,
  table,
  type TestSlide,
  textBox,
  timing,
} from './deck.fixture.ts'
import { runDrawDeck } from './deck-drawer.ts'
import { drawDeck, type DrawnDeck } from './draw-deck.ts'
import { openDeck } from './open-deck.ts'
import type { DeckScenes } from '../scene-format.ts'

let folder = ''
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'decks-'))
  await openInstalledResvg()
})
afterAll(() => rm(folder, { recursive: true }))

/**
 * Each call overwrites the same deck.pptx, so calls must be awaited one after another. The results
 * don't collide, because `drawDeck` names a deck's folder by the digest of its bytes; equal bytes
 * get the earlier drawing back.
 */
async function draw(bytes: Uint8Array, maxPages?: number): Promise<DrawnDeck> {
  const file = path.join(folder, 'deck.pptx')
  await writeFile(file, bytes)
  return runDrawDeck(DEVICE_PROGRAM, { file, folder: path.join(folder, 'drawn'), scenes: true, maxPages })
}

/** One pixel. */
const RED = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP8z8DwHwAFBQIAgJbjwgAAAABJRU5ErkJggg==',
  'base64',
)

/** The colours at some places of a drawn slide of 1280 × 720 pixels. */
async function coloursOf(file: string, places: readonly (readonly [number, number])[]): Promise<string[]> {
  // The picture is 1600 pixels wide but is scaled into 1280 × 720 here, so places can be given in
  // the same units as the boxes of the shapes.
  const href = `data:image/png;base64,${(await readFile(file)).toString('base64')}`
  const { pixels } = new Resvg(
    `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720"><image width="1280" height="720" href="${href}"/></svg>`,
  ).render()
  // Pixels lie row by row with four bytes each, of which the last, the opacity, is dropped. The
  // place [750, 100] begins at byte (100 × 1280 + 750) × 4 = 515000.
  return places.map(([x, y]) =>
    Buffer.from(pixels.subarray((y * 1280 + x) * 4, (y * 1280 + x) * 4 + 3)).toString('hex'),
  )
}

const at = (id: number, x: number, y: number, width: number, height: number) => ({ id, x, y, width, height })

test('slides become pictures, with their texts, tables, charts and pictures', async () => {
  const full: TestSlide = {
    shapes:
      textBox(at(5, 0, 0, 600, 100), 'Report 季度', { run: 'sz="4800" b="1"' }) +
      table(at(6, 10, 300, 600, 200), [['AAAA'], ['BBBB'], ['CCCC']]) +
      chart(at(7, 640, 300, 600, 400), 'c1') +
      picture(at(8, 700, 50, 100, 100), 'p1'),
    relations: { c1: '../charts/chart1.xml', p1: '../media/image1.png' },
  }
  const parts = { 'ppt/charts/chart1.xml': chartPart({ North: 3, South: 5 }), 'ppt/media/image1.png': RED }
  const bytes = deck([full, { shapes: textBox(at(5, 0, 0, 1280, 720), '', { fill: '0000FF' }) }], parts)
  const { pages, scenes, simplified } = await draw(bytes)
  expect(pages).toMatchObject([
    { id: '256', width: 1600, height: 900 },
    { id: '257', width: 1600, height: 900 },
  ])
  expect(simplified).toEqual([])
  // The first place is inside the picture (700 to 800 across, 50 to 150 down), the second is on
  // bare background, and the third is inside the frame of the chart.
  expect(
    await coloursOf(pages[0]!.file, [
      [750, 100],
      [900, 100],
      [1110, 600],
    ]),
  ).toEqual(['ff0000', 'ffffff', '2b6cb0'])
  expect(await coloursOf(pages[1]!.file, [[640, 360]])).toEqual(['0000ff'])

  const { pages: played } = JSON.parse(await readFile(scenes!, 'utf8')) as DeckScenes
  const [layer] = played[0]!.layers
  // Texts must have become outlines, and pictures are named by their path in the deck instead of
  // being embedded, so a layer needs neither fonts nor copies of the bytes.
  expect(layer).not.toMatch(/<text|base64/)
  expect(layer).toContain('ppt/media/image1.png')
  // Each row of the table has a height of its own.
  const rows = [...layer!.matchAll(/<g transform="translate\(0, ([\d.]+)\)"/g)].map(([, top]) => Number(top))
  expect(new Set(rows).size).toBe(3)

  // The same bytes lead to the same folder name, so the second call finds deck.json and paints
  // nothing.
  expect((await draw(bytes)).pages).toEqual(pages)
  // One entry also proves that the temporary folder, which lies beside the final one while
  // painting, is gone. This count holds only while no earlier test draws another deck.
  expect(await readdir(path.join(folder, 'drawn'))).toHaveLength(1)
})

test('a folder that was removed stays so', async () => {
  const file = path.join(folder, 'orphan.pptx')
  await writeFile(file, deck([{ shapes: textBox(at(5, 0, 0, 200, 200), 'Hello') }]))
  // Calls `drawDeck` directly. It makes its temporary folder without making parents, so a missing
  // parent ends in ENOENT before any thread starts.
  const drawing = drawDeck({ file, folder: path.join(folder, 'removed') }, DEVICE_PROGRAM)
  await expect(drawing).rejects.toThrow('ENOENT')
  expect(await readdir(folder)).not.toContain('removed')
})

test('diagrams and embedded objects show, and what a picture lacks stands beside it', async () => {
  const shapes =
    diagram(at(5, 0, 0, 200, 200), 'data1') +
    diagram(at(6, 300, 0, 200, 200), 'data2') +
    embedded(at(7, 600, 0, 200, 200), 'p1')
  const [data, drawing] = diagramParts('drawing1', { x: 0, y: 0, width: 100, height: 100 }, '00FF00')
  const [otherData, otherDrawing] = diagramParts('drawing2', { x: 0, y: 0, width: 100, height: 100 }, '0000FF')
  const parts = {
    'ppt/diagrams/diagramData1.xml': data!,
    'ppt/diagrams/diagramData2.xml': otherData!,
    'ppt/diagrams/diagramData3.xml': data!,
    'ppt/diagrams/diagramDrawing1.xml': drawing!,
    'ppt/diagrams/diagramDrawing2.xml': otherDrawing!,
    'ppt/media/image1.png': RED,
    'ppt/media/image2.emf': 'of another program',
    'ppt/media/image3.webp': 'damaged',
  }
  // The drawing of the second diagram comes first on purpose: taking the first drawing found for
  // both diagrams would paint the first one blue as well.
  const relations = {
    drawing2: '../diagrams/diagramDrawing2.xml',
    data1: '../diagrams/diagramData1.xml',
    data2: '../diagrams/diagramData2.xml',
    drawing1: '../diagrams/diagramDrawing1.xml',
    p1: '../media/image1.png',
  }
  // The first of these slides has the data of a diagram but no relation to its drawing, the second
  // names relations that don't exist, and the last two have pictures whose bytes can't be read.
  const lacking: TestSlide[] = [
    { shapes: diagram(at(5, 0, 0, 100, 100), 'data3'), relations: { data3: '../diagrams/diagramData3.xml' } },
    { shapes: chart(at(5, 0, 0, 100, 100), 'none') + embedded(at(6, 0, 0, 100, 100), 'none') },
    { shapes: picture(at(5, 0, 0, 100, 100), 'p2'), relations: { p2: '../media/image2.emf' } },
    { shapes: picture(at(5, 0, 0, 100, 100), 'p3'), relations: { p3: '../media/image3.webp' } },
  ]
  const { pages, scenes } = await draw(deck([{ shapes, relations }, ...lacking], parts))
  // The green shape fills only the left 100 units of a frame 200 wide, so 98 is just inside its
  // edge and 150 is already background. Stretching it to the frame would fail here.
  expect(
    await coloursOf(pages[0]!.file, [
      [50, 50],
      [98, 50],
      [150, 50],
      [350, 50],
      [700, 100],
    ]),
  ).toEqual(['00ff00', '000000', 'ffffff', '0000ff', 'ff0000'])
  // Scenes are stored as JSON, in which the quote inside a layer is escaped, hence the optional
  // backslash.
  expect(await readFile(scenes!, 'utf8')).toMatch(/fill=\\?"#fedcba/i)
  expect(pages.map(({ leftOut }) => leftOut)).toEqual([
    [],
    ['diagrams'],
    ['charts', 'objects'],
    ['pictures'],
    ['pictures'],
  ])
})

test('an old drawing that is empty spoils nothing', async () => {
  // A header of 88 bytes and an end record of 20 make 108. Whatever isn't written below stays
  // zero, such as the left and top of the bounds.
  const file = Buffer.alloc(108)
  // The header names its bounds, its length and its records, of which the other one ends it.
  for (const [at, value] of [
    [0, 1],
    [4, 88],
    [16, 100],
    [20, 100],
    [32, 100],
    [36, 100],
    [40, 0x464d4520],
  ] as const) {
    file.writeUInt32LE(value, at)
  }
  for (const [at, value] of [
    [44, 0x10000],
    [48, 108],
    [52, 2],
    [88, 14],
    [92, 20],
    [104, 20],
  ] as const) {
    file.writeUInt32LE(value, at)
  }
  const shapes = picture(at(5, 0, 0, 100, 100), 'p1') + textBox(at(6, 200, 0, 100, 100), '', { fill: 'FF0000' })
  const { pages } = await draw(
    deck([{ shapes, relations: { p1: '../media/image1.emf' } }], { 'ppt/media/image1.emf': file }),
  )
  // The red box stands beside the empty drawing, so its colour shows that the rest of the slide
  // was still painted.
  expect(await coloursOf(pages[0]!.file, [[250, 50]])).toEqual(['ff0000'])
})

test('what comes with a click is a layer of its own, and no click is dead', async () => {
  const effect = { preset: 10, kind: 'entr', start: 'clickEffect' } as const
  const shapes = [2, 3, 4, 5].map((id) => textBox(at(id, id * 100, 0, 90, 90), `Text ${id}`)).join('')
  const clicks = [
    [
      { ...effect, shape: 3, duration: 700 },
      { ...effect, shape: 4, preset: 1, start: 'afterEffect', delay: 200 } as const,
    ],
    [{ ...effect, shape: 3, kind: 'emph', preset: 6 } as const],
    [{ ...effect, shape: 3, kind: 'exit', preset: 2 } as const],
  ]
  const { scenes, simplified } = await draw(deck([{ shapes, timing: timing(clicks) }]))
  // Remarks are made distinct before they are returned, so these are two different sentences.
  expect(simplified).toHaveLength(2)
  const [slide] = (JSON.parse(await readFile(scenes!, 'utf8')) as DeckScenes).pages
  expect(slide).toMatchObject({ width: 1280, height: 720, hidden: [1, 2] })
  // Texts 3 and 4 get layers 1 and 2, while 2 and 5 stay apart below and above them. Sharing one
  // layer would change what covers what.
  expect(slide!.layers).toHaveLength(4)
  // Three clicks leave two steps: the emphasis neither shows nor hides a layer, and a step without
  // effects would be a click that does nothing.
  expect(slide!.steps).toEqual([
    {
      isAutomatic: false,
      effects: [
        { layer: 1, isShown: true, start: 0, duration: 700 },
        { layer: 2, isShown: true, start: 200, duration: 0 },
      ],
    },
    { isAutomatic: false, effects: [{ layer: 1, isShown: false, start: 0, duration: 0 }] },
  ])
})

test('a picture of too many pixels is left out, and the others show', async () => {
  // A copy, since `RED` serves other tests too. In a PNG the width stands at byte 16 and the
  // height at byte 20, so the file claims 1.6 billion pixels while holding the data of one.
  const huge = Buffer.from(RED)
  huge.writeUInt32BE(40_000, 16)
  huge.writeUInt32BE(40_000, 20)
  const shapes = picture(at(5, 0, 0, 100, 100), 'p1') + picture(at(6, 200, 0, 100, 100), 'p2')
  const relations = { p1: '../media/image1.png', p2: '../media/image2.png' }
  const parts = { 'ppt/media/image1.png': huge, 'ppt/media/image2.png': RED }
  const { pages, simplified } = await draw(deck([{ shapes, relations }], parts))
  expect(simplified).toEqual([expect.stringMatching(/image1\.png is left out.*40000 × 40000/)])
  expect(
    await coloursOf(pages[0]!.file, [
      [50, 50],
      [250, 50],
    ]),
  ).toEqual(['ffffff', 'ff0000'])
})

test('a deck that is too long is refused with a sentence, and never drawn in part', async () => {
  // The limit is compared right after the deck is opened, before any text is measured or thread
  // started.
  await expect(draw(deck([{ shapes: '' }, { shapes: '' }]), 1)).rejects.toThrow('more than 1 slides')
})

const BOMB = { 'ppt/media/a.bin': new Uint8Array(65 * 1024 * 1024) }
// Decks are given as functions, so each is built only when its own case runs.
test.each([
  ['no archive', () => Buffer.from('Hello'), 'damaged'],
  ['an archive that holds too much', () => deck([{ shapes: '' }], BOMB), 'too much'],
  ['a deck without slides', () => deck([]), 'no slides'],
])('%s is refused before anything is drawn', (_, bytes, message) => {
  // `openDeck` throws at once instead of returning a promise, so it must be called inside a
  // function for `expect` to catch the error.
  expect(() => openDeck(bytes())).toThrow(message)
})
