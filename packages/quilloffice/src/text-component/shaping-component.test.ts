/*
 * Tests ShapingComponent against a scripted module: the layout of its replies, which faults end
 * it, and that no memory stays lent. The helpers build request frames as plain words, and open
 * decides what the module answers to each run.
 */
import { expect, test } from 'vitest'
import { EMPTY_MODULE, loaderOf, scriptedModule } from '../contracts/scripted-module.fixture.ts'
import { ShapingComponent } from './shaping-component.ts'

const VERSION = 0x0e0500
const FONT = new Uint8Array(3)
const LETTER = 0x61

/** Answers each run with as many words, or with a status. */
async function open(answers: { words?: number; statuses?: readonly number[] } = {}) {
  const { words = 8, statuses = [] } = answers
  let run = 0
  const module = scriptedModule()
  // The counter goes up before the fill, so the first run answers with ones, the second with twos.
  // That shows in a reply which run its words came from. The second to last argument is where the
  // answer is handed out.
  const answer = (...values: number[]): number => {
    const status = statuses[run++] ?? 0
    if (status === 0) module.handOut(Array<number>(words).fill(run), values.at(-2)!)
    return status
  }
  Object.assign(module.exports, {
    _qo_hb_version: () => VERSION,
    _qo_hb_free: (pointer: number) => module.free(pointer),
    _qo_hb_shape: answer,
    _qo_hb_measure_font: answer,
  })
  return { module, component: await ShapingComponent.create(loaderOf(module), EMPTY_MODULE) }
}

/**
 * Two lengths, then the language, then the request. The default gives 1, 13, 0x61 and 13 zeros, 16
 * words in all.
 */
const shapeRun = (language: readonly number[] = [LETTER], request = 13) => [
  language.length,
  request,
  ...language,
  ...Array<number>(request).fill(0),
]
/**
 * Four words of header, the last being the number of runs, then the runs themselves.
 */
const shapeFrame = (...runs: number[][]) => Uint32Array.of(0x514f5342, 1, VERSION, runs.length, ...runs.flat())

test('runs are answered one behind the other, with fonts of their own or resident ones', async () => {
  const { module, component } = await open()
  // In a reply each run is its word count followed by its words.
  const run = (number: number) => [8, ...Array<number>(8).fill(number)]
  expect([...component.shapeBatch(FONT, shapeFrame(shapeRun(), shapeRun([0x7a, 45, 0x5a])))]).toEqual([
    0,
    2,
    ...run(1),
    ...run(2),
  ])
  expect([...component.shapeBatch(FONT, shapeFrame())]).toEqual([0, 0])
  const handle = component.registerFont(FONT)
  // Run 3, because the module's counter goes on across calls.
  expect([...component.shapeRegistered(handle, shapeFrame(shapeRun()))]).toEqual([0, 1, ...run(3)])
  // The resident font is the one thing still lent; what the batches borrowed has been given back.
  expect(module.lent.size).toBe(1)
  component.unregisterFont(handle)
  expect([module.lent.size, component.registerFont(FONT)]).toEqual([0, handle + 1])
  // An unknown handle throws without ending the component, unlike a malformed frame below.
  expect(() => component.unregisterFont(handle)).toThrow('Unknown resident font')
  expect(component.invalid).toBe(false)
})

// Language lengths of 0 and 256 are refused, as is a request of 12 words instead of 13. LETTER +
// 65,536 would look like a plain letter if it were cut to its low bits. The stray [1] counts as a
// second run but is too short for its two lengths, whereas the added 0 lies behind the last
// counted run.
test.each([
  ['Invalid shaping transport lengths', shapeFrame(shapeRun([]))],
  ['Invalid shaping transport lengths', shapeFrame(shapeRun(Array<number>(256).fill(LETTER)))],
  ['Invalid shaping transport lengths', shapeFrame(shapeRun([LETTER], 12))],
  ['Invalid shaping transport lengths', shapeFrame(shapeRun()).subarray(0, -1)],
  ['Invalid shaping language bytes', shapeFrame(shapeRun([95]))],
  ['Invalid shaping language bytes', shapeFrame(shapeRun([LETTER + 65_536]))],
  ['Truncated shaping transport', shapeFrame(shapeRun(), [1])],
  ['Trailing shaping request words', Uint32Array.of(...shapeFrame(shapeRun()), 0)],
  ['Invalid shaping transport frame', Uint32Array.of(0x514f5342, 1, VERSION + 1, 0)],
  ['Invalid shaping transport frame', Uint32Array.of(0x514f4d42, 1, VERSION, 0)],
])('"%s" ends the component', async (message, frame) => {
  const { module, component } = await open()
  expect(() => component.shapeBatch(FONT, frame)).toThrow(message)
  expect([component.invalid, module.lent.size]).toEqual([true, 0])
})

test('more fonts than there is room for cost all of them', async () => {
  const { component } = await open()
  // 32 fonts fit and the next one is refused, which ends the component along with the fonts it
  // held.
  for (let count = 0; count < 32; count += 1) component.registerFont(FONT)
  expect(() => component.registerFont(FONT)).toThrow('Resident font budget exceeded')
  expect(component.invalid).toBe(true)
  // The first component has ended, so a handle that was never given out needs a fresh one.
  const other = await open()
  expect(() => other.component.shapeRegistered(5, shapeFrame())).toThrow('Invalid shaping transport frame')
  expect(other.component.invalid).toBe(true)
})

test.each([
  [3, false],
  [6, true],
])('status %i of the third run ends the component: %s', async (status, isEnd) => {
  const { module, component } = await open({ statuses: [0, 0, status] })
  // The reply carries the failing status and the 2 runs finished before it, without their words.
  // Status 3 leaves the component usable, status 6 doesn't.
  expect([...component.shapeBatch(FONT, shapeFrame(shapeRun(), shapeRun(), shapeRun()))]).toEqual([status, 2])
  expect([component.invalid, module.lent.size]).toEqual([isEnd, 0])
})

// With a length word before each answer, 256 runs of 90 words take 256 × 91 = 23,296 words and
// fit. At 91 words, 253 runs take 23,276, and one more would make 23,368, so the batch stops with
// status 4 and the component lives on.
test.each([
  [90, [0, 256]],
  [91, [4, 253]],
])('256 measurements of %i words begin with %o', async (words, begin) => {
  const { module, component } = await open({ words })
  // Six request words and no language, so the frame has 7 words for each measurement.
  const runs = Array.from({ length: 256 }, () => [6, 0, 0, 0, 0, 0, 0])
  const reply = component.measureBatch(FONT, Uint32Array.of(0x514f4d42, 1, VERSION, 256, ...runs.flat()))
  expect([...reply.subarray(0, 2)]).toEqual(begin)
  expect([component.invalid, module.lent.size]).toEqual([false, 0])
})
