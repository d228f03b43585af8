/*
 * Runs playbacks, executions and owners against a scripted kernel that can be told to answer
 * wrongly, refuse or fail to free. Many tests look at `ended`, the list of objects that were given
 * up, in order, because what a failure costs matters as much as the error it raises. The rest
 * check the exact comparison of times, the measuring of texts and the matching of published pages.
 */
import { expect, test } from 'vitest'
import { PlaybackComputationError, PlaybackStateError } from '../contracts/errors.ts'
import type { KernelModule } from '../contracts/kernel.ts'
import { fitsUtf8 } from './codec.ts'
import { sameTime } from './identity.ts'
import { Owner } from './owner.ts'
import { AT, BINDING, type KernelScript, PAGE, scriptedKernel, VIEWPORT } from './scripted-kernel.fixture.ts'
import { WasmPlayback } from './wasm-playback.ts'

const INVALID = { code: 'INVALID_RESPONSE' }
const BUSY = { code: 'BUSY' }
const CLOSED = { code: 'CLOSED' }
const REFUSAL = { status: 'error', error: { code: 'x' } }

/**
 * Hands out the script too, so that a test can change the kernel's answers after the playback was
 * prepared.
 */
function open(changes?: Partial<KernelScript>) {
  const scripted = scriptedKernel(changes)
  const playback = new WasmPlayback(scripted.kernel).prepareSource({ binding: BINDING, page: PAGE }, scripted.inputs)
  return { ...scripted, playback }
}

/**
 * Returns what was thrown, so that its code can be compared. It throws by itself when nothing
 * failed, so a call that wrongly succeeds can't pass.
 */
function failureOf(act: () => unknown): unknown {
  try {
    act()
  } catch (error) {
    return error
  }
  throw new Error('It did not fail')
}

// Preparing makes the session before its info can be checked, so each of these failures has to
// free it, and exactly once.
test.each<[string, Partial<KernelScript>]>([
  [
    'another revision of its size',
    { info: { binding: BINDING, slide: '256', sourceSha256: 'abc', viewportRevision: 1 } },
  ],
  ['another presentation', { info: { binding: BINDING, slide: '256', sourceSha256: 'def' } }],
  ['a refusal', { replies: { prepare: REFUSAL } }],
])('a playback that is prepared with %s leaves nothing behind', (_, changes) => {
  const { kernel, inputs, ended } = scriptedKernel(changes)
  const request = { binding: BINDING, page: PAGE }
  expect(() => new WasmPlayback(kernel).prepareSource(request, inputs)).toThrow()
  expect(ended).toEqual(['session'])
})

test('frames are taken at any time, also after the size and the generation have changed', () => {
  const { playback, raster, script, inputs } = open()
  expect(playback.sample({ ticks: 50, timescale: 100 }, raster)).toMatchObject({ pixels: script.pixels })
  expect(playback.resizeToFit(1, 1, inputs)).toMatchObject({ viewportRevision: 1, viewport: { width: 1 } })
  // The frame is measured against the present size, so the script must now draw 1 × 1 pixels,
  // which are 4 bytes.
  Object.assign(script, { size: { width: 1, height: 1, byteLength: '4' }, pixels: new Uint8Array(4) })
  expect(playback.sample(AT, raster).viewportRevision).toBe(1)
  expect(playback.advance(2).binding).toEqual({ ...BINDING, generation: 2 })
  playback.dispose()
  expect(failureOf(() => playback.timing())).toMatchObject(CLOSED)
})

// Each answer breaks one check for a frame of 2 × 1 pixels, which has 8 bytes. '08' isn't the text
// '8', and 1 × 2 has the right bytes but the wrong sides. The fourth answer has no time at all,
// and a refusal must come without pixels.
test.each<[string, Partial<KernelScript>]>([
  ['a size with a zero in front', { size: { width: 2, height: 1, byteLength: '08' } }],
  ['another size', { size: { width: 1, height: 2, byteLength: '8' } }],
  ['too few pixels', { pixels: new Uint8Array(4) }],
  ['another time', { rendered: { sourceSha256: 'abc', slide: '256', evaluated: { state: { binding: BINDING } } } }],
  ['pixels and a refusal', { replies: { render: REFUSAL } }],
])('a frame with %s ends the playback', (_, changes) => {
  const { playback, raster, ended } = open(changes)
  expect(failureOf(() => playback.sample(AT, raster))).toMatchObject(INVALID)
  expect([playback.closed, ended]).toEqual([true, ['session']])
})

// A refusal without pixels is clean: the owner passes it on and keeps the session, so the next
// frame is drawn by the same playback.
test('a refused frame leaves the playback as it is', () => {
  const { playback, raster, script } = open({ replies: { render: REFUSAL }, pixels: new Uint8Array() })
  const refused = failureOf(() => playback.sample(AT, raster))
  expect(refused).toMatchObject({ name: 'PlaybackComputationError', diagnostic: { code: 'x' } })
  Object.assign(script, { replies: {}, pixels: new Uint8Array(8) })
  expect(playback.sample(AT, raster).pixels).toHaveLength(8)
})

// A side of 8192 passes and 8193 doesn't, though the box would allow both. 4096 × 4096 makes
// 16,777,216 pixels, and one more column is refused although its sides fit the box and stay below
// 8192.
test.each([
  [10_000, 500, { width: 8192, height: 500 }, true],
  [10_000, 500, { width: 8193, height: 500 }, false],
  [5000, 5000, { width: 4096, height: 4096 }, true],
  [5000, 5000, { width: 4097, height: 4096 }, false],
])('a box of %i × %i takes a frame as large as %o: %s', (width, height, size, isTaken) => {
  const { playback, script, inputs } = open()
  const info = { ...script.info, viewportRevision: 1, viewport: { ...VIEWPORT, ...size } }
  script.replies.resizeToFit = { status: 'resized', info }
  const resize = () => playback.resizeToFit(width, height, inputs)
  if (isTaken) expect(resize().viewport).toMatchObject(size)
  else expect(failureOf(resize)).toMatchObject(INVALID)
})

test('a frame in steps keeps its playback to itself, and can be taken after it was looked through', () => {
  const { playback, raster, inputs, ended } = open()
  const execution = playback.beginSample(AT, raster)
  const others = [
    () => playback.sample(AT, raster),
    () => playback.beginSample(AT, raster),
    () => playback.timing(),
    () => playback.resize(VIEWPORT, inputs),
    () => playback.advance(2),
    () => playback.dispose(),
    () => playback.close(),
  ]
  for (const call of others) expect(failureOf(call)).toMatchObject(BUSY)
  // Bad units are turned away before the execution is entered, so it goes on as if nothing had
  // happened.
  for (const units of [0, 4097, 1.5]) expect(() => execution.step(units)).toThrow('Invalid work units')
  expect(() => execution.take()).toThrow('incomplete')
  // The first step ends the drawing and answers false. The second looks through the frame and
  // answers true.
  expect([execution.step(), execution.step()]).toEqual([false, true])
  expect(execution.take().pixels).toHaveLength(8)
  // The task was closed when the drawing ended. The prepared object and the validation aren't
  // listed, because the kernel calls that consumed them took them over.
  expect([execution.closed, ended]).toEqual([true, ['task']])
  expect(failureOf(() => execution.take())).toMatchObject(CLOSED)
  playback.beginSample(AT, raster).close()
  // Closed before any step, the execution still owns both objects, and gives up the task before
  // the prepared one.
  expect(ended).toEqual(['task', 'task', 'prepared'])
  playback.close()
})

// The last column is what goes, in order. A refusal costs just the prepared object, or nothing if
// `complete_render` has already consumed it. A broken component is invalidated first, and then the
// owner frees the session. If the flag can't be read, the frame itself is freed before these.
test.each<[string, Partial<KernelScript>, string[]]>([
  ['a request that is refused', { prepareFails: JSON.stringify(REFUSAL) }, ['prepared']],
  ['a frame that can’t be drawn', { beginStatus: 3 }, []],
  ['a component that is broken', { beginStatus: 2, invalidatesBackend: true }, ['raster', 'session']],
  ['an answer without a flag', { beginStatus: 3, invalidatesBackend: 'no' }, ['frame', 'raster', 'session']],
])('%s costs no more than it has to', (_, changes, lost) => {
  const { playback, raster, ended } = open(changes)
  expect(() => playback.beginSample(AT, raster)).toThrow()
  expect([ended, playback.closed]).toEqual([lost, lost.includes('session')])
})

// The step that ends the drawing also asks whether the validation has failed, so the error comes
// from the first step. Being a clean refusal, it leaves session and component alone.
test('a drawn frame that is found damaged is reported at once', () => {
  const { playback, raster, ended } = open({ validationFails: true })
  const execution = playback.beginSample(AT, raster)
  expect(failureOf(() => execution.step())).toBeInstanceOf(PlaybackComputationError)
  expect([execution.closed, ended]).toEqual([true, ['task']])
})

test('an owner frees its object once, and tells of each failure', () => {
  const freed: string[] = []
  const owner = new Owner({ free: () => void freed.push('once') })
  // The inner call is turned away as busy, and that failure, passing through the outer call,
  // already frees the object. `close` then finds nothing left to free.
  expect(failureOf(() => owner.run(() => owner.run(() => {})))).toMatchObject(BUSY)
  owner.close()
  expect(freed).toEqual(['once'])

  // The wrong status and the failed freeing are both reported, in the order they happened. The
  // playback counts as closed even so, since the owner forgets the object before it frees it.
  const { playback } = open({ replies: { dispose: { status: 'other' } }, freeFails: true })
  expect(failureOf(() => playback.dispose())).toMatchObject({
    message: 'Dispose failed and release failed',
    errors: [INVALID, new Error('Can’t be freed')],
  })
  expect(playback.closed).toBe(true)
})

test('times are the same to the last tick', () => {
  // This is 2^53 + 1, which a number can't hold: it would be rounded to the 9007199254740992 of
  // the second comparison, and the two would seem equal.
  const late = '9007199254740993'
  expect(sameTime({ ticks: late, timescale: 1 }, { ticks: '18014398509481986', timescale: 2 })).toBe(true)
  expect(sameTime({ ticks: late, timescale: 1 }, { ticks: '9007199254740992', timescale: 1 })).toBe(false)
})

test('texts are measured as they are sent', () => {
  // '€' takes 3 bytes, so two of them fill 6 and exceed 5. The lone surrogate is encoded as a
  // replacement character of 3 bytes, which is more than 2.
  expect([fitsUtf8('€€', 6), fitsUtf8('€€', 5), fitsUtf8('aaa', 3), fitsUtf8('\ud800', 2)]).toEqual([
    true,
    false,
    true,
    false,
  ])
})

test.each<[string, object, number | undefined, boolean]>([
  ['as wide as wanted', {}, undefined, true],
  ['narrower', { width: 99 }, undefined, false],
  ['narrower in a box', { width: 99 }, 60, true],
  ['higher than its box', { height: 61 }, 60, false],
])('a published page that is %s', (_, size, height, isTaken) => {
  const page = { viewport: { ...VIEWPORT, width: 100, height: 50, ...size }, expectedSourceSha256: 'abc' }
  const inputs = {
    profile: 'delivery-playback-inputs-v1-draft',
    documentId: 'd',
    revision: 'r',
    source: { id: 'pptx', sha256: 'abc' },
    pages: [{ pageId: '256', request: { page } }],
  }
  const kernel = { prepare_delivery_playback: () => JSON.stringify({ status: 'prepared', inputs }) }
  // The profile is written into the shared `inputs`, which the kernel reads when it is called. So
  // `known` has to run before `prepare` is used again below.
  const prepare = (profile: string) => {
    inputs.profile = profile
    const bundle = { pptxAssetId: 'pptx', previews: [{ pageId: '256' }] }
    const delivery = { bundle, contents: [], expected: { documentId: 'd', revision: 'r' } }
    const playback = new WasmPlayback(kernel as unknown as KernelModule)
    return () => playback.prepareDeliveryInputs({ width: 100, height, delivery }, new Uint8Array())
  }
  const known = prepare(inputs.profile)
  if (isTaken) expect(known()).toEqual(inputs)
  else expect(known).toThrow(PlaybackStateError)
  expect(prepare('delivery-playback-inputs-v1')).toThrow(PlaybackStateError)
})
