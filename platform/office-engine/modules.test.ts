/*
 * Checks the committed WebAssembly modules themselves, without the engine around them. The first
 * test compares the digest of the sources with the stored one. The next two give the raster module
 * frames as raw words and look at its pixels or its status, and the last one shapes three letters
 * in the text module's memory.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { sourceDigest } from './module-sources.ts'
import { openTestRaster } from './raster/raster.fixture.ts'
import { loadText } from './text/load-text.ts'

const here = import.meta.dirname

test('the committed modules are made of the sources as they are: else run build-modules.ts', () => {
  expect(readFileSync(path.join(here, 'modules.sha256'), 'utf8').trim()).toBe(sourceDigest())
})

test('layers lie over each other to the last bit of their colours, and leave nothing transparent', async () => {
  const raster = await openTestRaster()
  const below = [200, 100, 0, 255]
  for (let alpha = 0; alpha < 256; alpha += 1) {
    const images = Uint8Array.of(...below, alpha, 0, 0, alpha)
    const words = [0, 1, 1, 1, 2, 0xffffffff, 0, 0, 0, 0, 0, 0]
    // Twelve words of header come first, then six for each layer: the byte where its pixels begin,
    // x, y, width, height, and 255. The second layer begins at byte 4, after the one pixel of the
    // first.
    const frame = Uint32Array.of(...words, 0, 0, 0, 1, 1, 255, 4, 0, 0, 1, 1, 255)
    // The upper pixel has its red already multiplied by alpha, so only the lower one is scaled. At
    // alpha 51, 200 becomes 160 and 100 becomes 80, which makes the red 51 + 160 = 211.
    const rest = (colour: number) => Math.round((colour * (255 - alpha)) / 255)
    expect([...raster.rasterImages(frame, images).pixels]).toEqual([alpha + rest(200), rest(100), 0, 255])
  }
})

// The last value is the status expected. In the last case 2 × 2 pixels would need 16 bytes, and
// the test hands over 8.
test.each([
  ['another format', [0, 2, 1, 1, 0], 3],
  ['no size', [0, 1, 0, 1, 0], 1],
  ['more layers than there are', [0, 1, 1, 1, 1], 1],
  ['a layer that reaches out of the frame', [0, 1, 2, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 4294967295, 0, 2, 1, 255], 1],
  ['a layer of more pixels than were given', [0, 1, 2, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 2, 255], 1],
])('a frame with %s is refused', async (_, words, status) => {
  const frame = new Uint32Array(Math.max(12, words.length))
  frame.set(words)
  expect((await openTestRaster()).rasterImages(frame, new Uint8Array(8)).status).toBe(status)
})

test('the text module shapes with a font of its memory', async () => {
  const compiled = new WebAssembly.Module(readFileSync(path.join(here, 'text/text.wasm')))
  // loadText supplies this one import, so a module that wanted another couldn't be instantiated.
  expect(WebAssembly.Module.imports(compiled)).toMatchObject([{ name: 'emscripten_resize_heap' }])
  const module = await loadText(compiled, (imports) => new WebAssembly.Instance(compiled, imports))
  expect(module.exports._qo_hb_version!()).toBe(0x0e0500)
  const bytes = readFileSync(path.join(here, '../../node_modules/katex/dist/fonts/KaTeX_Main-Regular.ttf'))
  // 60 bytes hold the 15 words of the request. Of the 16 for the slots, the first two words take
  // the reply's pointer and length, and the language stands from byte 8.
  const [font, request, slots] = [module.malloc(bytes.length), module.malloc(60), module.malloc(16)]
  module.bytes.set(bytes, font)
  module.words.set([0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x41, 0x56, 0x41], request / 4)
  module.bytes.set(Buffer.from('en'), slots + 8)
  const status = module.exports._qo_hb_shape!(font, bytes.length, request, 15, slots + 8, 2, slots, slots + 4)
  const [pointer = 0, count = 0] = module.words.slice(slots / 4, slots / 4 + 2)
  // `more` begins at word 2 of the reply, so the first glyph's number, word 8, is more[6], its
  // advance is more[8], and the third glyph's number, word 22, is more[20].
  const [glyphs, unit, ...more] = module.words.slice(pointer / 4, pointer / 4 + count)
  expect([status, glyphs, unit, count]).toEqual([0, 3, 1000, 8 + 3 * 7])
  // Of the same letter, and narrower than an em.
  expect([more[6], more[8]! < 1000]).toEqual([more[20], true])
})
