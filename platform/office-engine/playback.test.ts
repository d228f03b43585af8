/*
 * Runs the engine from its three compiled modules to the finished pixels. A delivery is prepared,
 * its first page becomes a slide, and that slide is sampled whole, in steps and at a smaller size
 * before it is disposed of. After that the same runtime shapes letters with a registered font, and
 * its editor has to refuse. colourAt reads single pixels out of the frames.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { drawTestDelivery } from './deck/delivery.fixture.ts'
import { createPlaybackRuntime } from './index.ts'
import type { PlaybackHistory } from './kernel/timeline.ts'

const compiled = (file: string) => new WebAssembly.Module(readFileSync(file))

test('the whole engine plays a published presentation, as it does in the worker of a page', async () => {
  const { raster, shaping, playback, editor, createEditorPage } = await createPlaybackRuntime({
    kernel: compiled(fileURLToPath(import.meta.resolve('@resvg/resvg-wasm/index_bg.wasm'))),
    raster: compiled(path.join(import.meta.dirname, 'raster/raster.wasm')),
    text: compiled(path.join(import.meta.dirname, 'text/text.wasm')),
  })
  const { source, contents, request } = await drawTestDelivery()
  const inputs = playback.prepareDeliveryInputs({ ...request, width: 640 }, contents)
  const page = inputs.pages[0]!.request
  const binding = { session: 's', revision: 1, generation: 1 }
  const given = { source, fonts: new Uint8Array(), decoder: raster, shaping }
  const slide = playback.prepareSource({ binding, page }, given)

  // 1500 ticks of a thousandth of a second are 1500 ms, so the click at 1000 ms is 500 ms old. The
  // middle colour, ff7f7f, is red at half strength on white.
  const at = { ticks: 1500, timescale: 1000 }
  const history: PlaybackHistory = [{ kind: 'click', at: 1000 }]
  const { pixels } = slide.sample(at, raster, history)
  expect([125, 175, 225].map((x) => colourAt(pixels, x, 25))).toEqual(['0000ff', 'ff7f7f', 'ffffff'])

  const execution = slide.beginSample(at, raster, history)
  // Counting begins at 1, because the call that completes the drawing ends the loop without being
  // counted in it.
  let steps = 1
  while (!execution.step(8)) steps += 1
  expect(steps).toBeGreaterThan(5)
  // Drawing in steps has to give the same bytes as drawing in one go.
  expect(Buffer.compare(execution.take().pixels, pixels)).toBe(0)

  slide.resizeToFit(320, 320, given)
  // At half the width, the point (125, 25) from above lies at about (62, 12), and a row has 320
  // pixels.
  expect(colourAt(slide.sample(at, raster).pixels, 62, 12, 320)).toBe('0000ff')
  slide.dispose()

  const font = readFileSync(
    path.join(import.meta.dirname, '../../node_modules/katex/dist/fonts/KaTeX_Main-Regular.ttf'),
  )
  const handle = shaping.registerFont(font)
  // Twelve zeros are the header of a shaping request, which leaves direction and script to be
  // guessed. The bytes of AVA serve as code points, as they are plain ASCII.
  const letters = [...Array<number>(12).fill(0), ...Buffer.from('AVA')]
  // The lengths come first: 2 for the bytes of the language, 15 for the words of the request.
  const run = [2, letters.length, ...Buffer.from('en'), ...letters]
  const [status, runs, length, glyphs] = shaping.shapeRegistered(
    handle,
    Uint32Array.of(0x514f5342, 1, 0x0e0500, 1, ...run),
  )
  expect([status, runs, length, glyphs]).toEqual([0, 1, 8 + 3 * 7, 3])

  const refused = 'Editing presentations is not available in this version'
  expect(() => editor.initialize({})).toThrow(refused)
  expect(() => createEditorPage().inspect({ kind: 'pptx' }, source)).toThrow(refused)
  expect([raster.supportsDecode, raster.invalid, shaping.invalid]).toEqual([false, false, false])
})

function colourAt(pixels: Uint8Array, x: number, y: number, width = 640): string {
  // Four bytes make a pixel, and alpha is left out of the answer. The width must be that of the
  // frame, or the row is missed: (125, 25) at 640 begins at byte (25 × 640 + 125) × 4 = 64500.
  const start = (y * width + x) * 4
  return Buffer.from(pixels.subarray(start, start + 3)).toString('hex')
}
