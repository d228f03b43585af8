/*
 * Drives the kernel with the installed resvg module, a raster for tests and one presentation that
 * is drawn once for all tests. `prepareDelivery` makes the page requests, `openPage` prepares a
 * session with the first of them, and `requestAt` asks for a moment whose pixels `coloursIn` then
 * samples. The tests cover the steps of the timeline, drawing in steps against drawing at once,
 * resizing, and the different shapes in which refusals come back.
 */
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { ImageDecoderComponent, RasterBackend, ShapingBackend } from '@quillstead/quilloffice/contracts/components'
import type { KernelModule } from '@quillstead/quilloffice/contracts/kernel'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { drawTestDelivery, type TestDelivery } from '../deck/delivery.fixture.ts'
import { openTestRaster } from '../raster/raster.fixture.ts'
import type { DeliveryRequest, PageRequest } from './delivery.ts'
import { digestOf } from './digest.ts'
import { createKernel } from './kernel.ts'
import type { PlaybackHistory } from './timeline.ts'

/**
 * Filled once in `beforeAll` and shared by the tests, so a test has to change a copy and not
 * these.
 */
let kernel: KernelModule
let raster: RasterBackend
let source: Uint8Array
let delivery: TestDelivery
/**
 * The contract asks for an image decoder and a shaping backend, but the sessions here don't use
 * them, so an empty object will do.
 */
const nothing = {} as ImageDecoderComponent & ShapingBackend
/**
 * Requests have to carry the same three values as the prepared session, or they are refused.
 */
const binding = { session: 's', revision: 1, generation: 1 }

beforeAll(async () => {
  const wasm = fileURLToPath(import.meta.resolve('@resvg/resvg-wasm/index_bg.wasm'))
  kernel = await createKernel(new WebAssembly.Module(readFileSync(wasm)))
  raster = await openTestRaster()
  delivery = await drawTestDelivery()
  source = delivery.source
})

interface Inputs {
  pages: { pageId: string; request: PageRequest }[]
}

/**
 * Works on a clone, so that what `change` spoils for one test doesn't reach the next. The contents
 * are passed on as they are.
 */
function prepareDelivery(change: (request: DeliveryRequest) => void = () => {}) {
  const request = structuredClone(delivery.request)
  change(request)
  const reply = kernel.prepare_delivery_playback(JSON.stringify(request), delivery.contents)
  return JSON.parse(reply) as { status: string; inputs?: Inputs; error?: { code: string } }
}

/**
 * Each call opens a session of its own, which is freed when the calling test ends, whether it
 * passes or not.
 */
function openPage() {
  const page = prepareDelivery().inputs!.pages[0]!.request
  const session = new kernel.PptxPlaybackSession()
  onTestFinished(() => session.free())
  const request = JSON.stringify({ operation: 'prepare', request: { binding, page } })
  expect(JSON.parse(session.prepare(request, source, new Uint8Array(), nothing, nothing))).toMatchObject({
    status: 'prepared',
    info: { binding, slide: '256', viewportRevision: 0, viewport: { width: 1280, height: 720 } },
  })
  return session
}

/**
 * With a timescale of 1000 the ticks are milliseconds, the unit in which `click` gives its times
 * too.
 */
function requestAt(time: number, history: PlaybackHistory = null): string {
  return JSON.stringify({ operation: 'render', sample: { binding, at: { ticks: time, timescale: 1000 }, history } })
}

/** In the middles of the three squares. */
function coloursIn(pixels: Uint8Array, width = 1280): string[] {
  // The points are given for a width of 1280 and scaled to the real one. At a width of 640 the
  // point (250, 50) becomes (125, 25), whose bytes start at (25 * 640 + 125) * 4 = 64500. Three
  // bytes are read, so alpha isn't compared.
  const scale = width / 1280
  return [250, 350, 450].map((x) => {
    const start = (Math.round(50 * scale) * width + Math.round(x * scale)) * 4
    return Buffer.from(pixels.subarray(start, start + 3)).toString('hex')
  })
}

const BLUE = '0000ff'
const WHITE = 'ffffff'
/**
 * `as const` keeps `kind` the literal 'click', which the type of the history needs.
 */
const click = (at: number) => ({ kind: 'click', at }) as const

// The time, what was clicked until then, and the colours of the three squares. Half way through
// the fade the red layer has an opacity of 0.5, which goes into the frame as 128 of 255. That
// leaves 127, or 7f, of the white in green and blue.
test.each<[string, number, PlaybackHistory, string[]]>([
  ['at first', 5000, null, [BLUE, WHITE, WHITE]],
  ['half way through a fade', 1500, [click(1000)], [BLUE, 'ff7f7f', WHITE]],
  ['after a click while the clock stood still', 0, [{ kind: 'click', at: 0, isAtRest: true }], [BLUE, 'ff0000', WHITE]],
  ['after two clicks', 3000, [click(0), click(2000)], [BLUE, 'ff0000', '00ff00']],
  [
    'after more clicks than there are steps',
    3000,
    [click(0), click(1), click(2), click(3)],
    [BLUE, 'ff0000', '00ff00'],
  ],
  ['after a step back', 3000, [click(0), click(1), { kind: 'previous', at: 2 }], [BLUE, 'ff0000', WHITE]],
])('%s a page shows what it should', (_, time, history, colours) => {
  const frame = openPage().render(requestAt(time, history), raster)
  const raster_ = { width: 1280, height: 720, byteLength: String(1280 * 720 * 4) }
  expect(JSON.parse(frame.metadata)).toMatchObject({
    status: 'rendered',
    info: {
      playback: { sourceSha256: digestOf(source), slide: '256', evaluated: { state: { binding } } },
      page: { page: { scene: { raster: raster_ } } },
    },
  })
  expect(coloursIn(frame.take_pixels())).toEqual(colours)
})

// Takes the way of a caller that wants to pause: prepare, begin, step, take, validate, complete.
// The result has to equal what `render` draws at once, byte for byte.
test('a frame that is drawn in steps is the same one', () => {
  const session = openPage()
  const request = requestAt(1500, [click(1000)])
  const prepared = session.prepare_render(request)
  expect(prepared.failure).toBe('')
  const begun = prepared.begin(raster) as Extract<ReturnType<RasterBackend['beginRaster']>, { execution: object }>
  let steps = 1
  while (!begun.execution.step(4).complete) steps += 1
  // Without this the test would also pass if the first step drew the whole frame.
  expect(steps).toBeGreaterThan(10)
  // The drawn reply is taken before the execution is closed, and the validation works on from
  // there.
  const validation = prepared.begin_validation(begun.execution.take())
  begun.execution.close()
  // One unit covers 64 KiB. The frame has 1280 * 720 * 4 = 3686400 bytes, so the 57th call is the
  // one that answers true.
  while (!validation.step(1)) steps += 1
  const completed = session.complete_validation(validation)
  expect(completed.invalidates_backend).toBe(false)
  const whole = session.render(request, raster).take_pixels()
  expect(Buffer.compare(completed.take_pixels(), whole)).toBe(0)
})

// The box is far wider than the page, so its height decides: 360 is half of 720, which makes the
// width 640. The revision goes from 0 to 1, and the same binding still renders.
test('a page gets another size without being prepared anew', () => {
  const session = openPage()
  const request = { operation: 'resizeToFit', binding, expectedViewportRevision: 0, width: 5000, height: 360 }
  expect(JSON.parse(session.resize(JSON.stringify(request), source, nothing))).toMatchObject({
    status: 'resized',
    info: { viewportRevision: 1, viewport: { width: 640, height: 360 } },
  })
  expect(coloursIn(session.render(requestAt(0), raster).take_pixels(), 640)).toEqual([BLUE, WHITE, WHITE])
})

// Each case spoils one field of a request that is otherwise good, so the code that comes back
// belongs to that field.
test.each<[string, (request: DeliveryRequest) => void, string]>([
  ['an unknown way of drawing', ({ delivery }) => void (delivery.expected.renderer.profile = 'other-1'), 'unavailable'],
  ['a changed file', ({ delivery }) => void (delivery.expected.revision = digestOf(new Uint8Array())), 'invalid_input'],
  ['a missing part', ({ delivery }) => void (delivery.bundle.modelAssetId = 'other'), 'invalid_input'],
  [
    'a page that isn’t there',
    ({ delivery }) => void (delivery.bundle.previews = [{ pageId: '9', assetId: 'x' }]),
    'invalid_input',
  ],
])('%s is refused', (_, change, code) => {
  expect(prepareDelivery(change)).toMatchObject({ status: 'error', error: { code } })
})

// The same refusal has three shapes: plain, with code and message repeated at the top for the
// analysis of texts, and one level deeper for pages of the editor. `toEqual` also fails on fields
// too many.
test('what the engine can’t do it says', () => {
  const refused = { status: 'error', error: { code: 'unavailable', message: expect.any(String) as string } }
  expect(JSON.parse(kernel.dispatch_json('{}'))).toEqual(refused)
  expect(JSON.parse(kernel.analyze_text('{}'))).toEqual({ ...refused, ...refused.error })
  expect(JSON.parse(new kernel.PlaybackSession().prepare_render('{}').failure)).toEqual(refused)
  const page = new kernel.EditorPageSession().prepare('{}', source, source, nothing, nothing, raster)
  expect(JSON.parse(page.metadata)).toEqual({ status: 'error', error: { error: refused.error } })
  expect(page.take_pixels()).toHaveLength(0)
})
