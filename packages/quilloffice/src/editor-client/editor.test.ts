/*
 * Tests the editor page and the editor against kernels that answer with prepared JSON instead of
 * calculating. `open` builds a page around a scripted session and records the operations that
 * reach it, so a test can check which calls were made and that the session is freed once. `PAGE`
 * and `PREPARED` form one valid answer, and one table of cases spoils a single part of it in each
 * row. The last test does without a page and drives `PresentationEditor` directly.
 */
import { expect, test } from 'vitest'
import type { ImageDecoderComponent, RasterBackend, ShapingBackend } from '../contracts/components.ts'
import type { EditorPageSession, KernelModule } from '../contracts/kernel.ts'
import { VIEWPORT } from '../playback-client/scripted-kernel.fixture.ts'
import { PresentationEditor } from './presentation-editor.ts'
import { type EditorPageInputs, PresentationEditorPage } from './presentation-editor-page.ts'

const DIGEST = 'a'.repeat(64)
const REFUSAL = { status: 'error', error: { error: { message: 'Not this one' } } }
const object = (nativeId: number) => ({ object: { part: 'slide1', nativeId } })
const PAGE = {
  viewport: VIEWPORT,
  page: { sourceSha256: DIGEST, slide: '256' },
  objects: [object(1), object(2)],
  textFrames: [object(2)],
}
const PREPARED = { status: 'prepared', view: DIGEST, info: PAGE }
const REQUEST = { page: { page: { viewport: VIEWPORT, expectedSourceSha256: DIGEST, slide: '256' } } }
const none = {} as ImageDecoderComponent & ShapingBackend & RasterBackend
const INPUTS: EditorPageInputs = {
  material: new Uint8Array(),
  fonts: new Uint8Array(),
  decoder: none,
  shaping: none,
  raster: none,
}

/** A page whose kernel answers each operation as told. `during` happens inside every call. */
function open(replies: Record<string, object> = {}, during: (page: PresentationEditorPage) => void = () => {}) {
  const calls: string[] = []
  const answer = (request: string): string => {
    const { operation } = JSON.parse(request) as { operation: string }
    calls.push(operation)
    // Runs while the page is still busy, and after the operation is recorded. `page` is declared
    // further down, but no call arrives before it is set.
    during(page)
    return JSON.stringify(replies[operation] ?? PREPARED)
  }
  class Session implements EditorPageSession {
    inspect = answer
    command = answer
    pick = answer
    prepare = (request: string) => {
      const metadata = answer(request)
      // A refusal must come without pixels, or the page takes it for a broken answer and closes.
      // The 8 bytes have to equal width × height × 4 of `VIEWPORT`, or no prepared page would be
      // accepted.
      return { metadata, take_pixels: () => new Uint8Array(metadata.includes('"error"') ? 0 : 8), free() {} }
    }
    free = () => void calls.push('free')
  }
  const page = new PresentationEditorPage({ EditorPageSession: Session } as unknown as KernelModule)
  return { page, calls, replies }
}

test('a page answers questions about what it has shown last, also after a refusal', () => {
  const { page, calls, replies } = open({ query: { status: 'queried', view: DIGEST, results: [1] } })
  // Nothing is shown yet, so this returns without a call; the list at the end has no 'clear'.
  page.clear()
  expect(() => page.query([])).toThrow('Editor page has not been prepared')
  expect(page.prepare(REQUEST, INPUTS).pixels).toHaveLength(8)
  replies.prepare = REFUSAL
  expect(() => page.prepare(REQUEST, INPUTS)).toThrow('Not this one')
  // The refused `prepare` left the view of the first one in place, so the question still goes to
  // the kernel under that name.
  expect(page.query(['?'])).toEqual([1])
  page.close()
  page.close()
  // `pick` looks for a view before it looks whether the page is open, hence a message other than
  // that of `inspect`.
  expect(() => page.pick([], none)).toThrow('Editor page has not been prepared')
  expect(() => page.inspect({ kind: 'pptx' })).toThrow('Editor page is closed or busy')
  expect(calls).toEqual(['prepare', 'prepare', 'query', 'free'])
})

// Each row breaks one rule: capitals in the digest, one background value of 254, two objects that
// share an identity, and a text in object 3 where only 1 and 2 exist. None is a refusal, so the
// page closes and frees its session.
test.each<[string, object]>([
  ['Invalid editor page frame', { ...PREPARED, view: DIGEST.toUpperCase() }],
  [
    'Invalid editor page frame',
    { ...PREPARED, info: { ...PAGE, viewport: { ...VIEWPORT, background: [255, 255, 254, 255] } } },
  ],
  ['Duplicate editor object identity', { ...PREPARED, info: { ...PAGE, objects: [object(1), object(1)] } }],
  ['Invalid editor text object identity', { ...PREPARED, info: { ...PAGE, textFrames: [object(3)] } }],
])('"%s" closes the page', (message, prepare) => {
  const { page, calls } = open({ prepare })
  expect(() => page.prepare(REQUEST, INPUTS)).toThrow(message)
  expect([page.closed, calls]).toEqual([true, ['prepare', 'free']])
})

test('a page that is closed while it works ends when the work does', () => {
  const { page, calls } = open({}, (busy) => {
    expect(() => busy.inspect({ kind: 'pptx' })).toThrow('Editor page is closed or busy')
    busy.close()
    // The session is in use, so `close` leaves it alone; 'free' follows only once the kernel call
    // has returned.
    expect(calls).toEqual(['prepare'])
  })
  expect(() => page.prepare(REQUEST, INPUTS)).toThrow('Editor page closed during calculation')
  expect([page.view, calls]).toEqual([null, ['prepare', 'free']])
})

const hit = (place: number, textFrame?: number) => ({ object: place, kind: 'exact', textFrame })

// The limit is 2, and the only text stands in the object at place 1. So `hit(1, 0)` is right and
// `hit(0, 0)` is not. The row with three hits repeats an object too, but the limit is tested
// first.
test.each<[string, object, string | null]>([
  ['two objects', { truncated: true, hits: [hit(0), hit(1, 0)] }, null],
  ['fewer than there are and than were wanted', { truncated: true, hits: [hit(0)] }, 'Invalid editor pick limit'],
  ['more than were wanted', { truncated: false, hits: [hit(0), hit(1), hit(0)] }, 'Invalid editor pick limit'],
  ['the text of another object', { truncated: false, hits: [hit(0, 0)] }, 'Invalid editor pick identity'],
  ['one object twice', { truncated: false, hits: [hit(0), hit(0)] }, 'Invalid editor pick identity'],
])('a place where there are %s', (_, result, failure) => {
  const { page } = open({ pick: { status: 'picked', view: DIGEST, results: [result] } })
  page.prepare(REQUEST, INPUTS)
  const pick = () => page.pick([{ maxHits: 2 }], none)
  if (failure) expect(pick).toThrow(failure)
  else expect(pick()).toEqual([JSON.parse(JSON.stringify(result))])
})

const slide = (nativeId: number, slideId: string | null = null) => {
  return { slide: String(nativeId), nativeId, hidden: false, name: null, slideId }
}
const DOCUMENT = { id: 'd', slideOrder: ['a', 'b'], pageSize: { width: 4, height: 3 } }
const AUTHORED = { sourceSha256: DIGEST, model: { id: 'd', semanticDigest: DIGEST }, pageSize: DOCUMENT.pageSize }
const STORED = { sourceSha256: DIGEST, model: null }

// The `model` of a .pptx must be null, so the third row fails though its slides are sound: an
// empty list passes.
test.each<[string, 'pptx' | 'author', object, boolean]>([
  ['the largest number of a slide', 'pptx', { ...STORED, slides: [slide(4_294_967_295)] }, true],
  ['a larger one', 'pptx', { ...STORED, slides: [slide(4_294_967_296)] }, false],
  ['a document of its own', 'pptx', { ...STORED, model: AUTHORED.model, slides: [] }, false],
  ['its slides in order', 'author', { ...AUTHORED, slides: [slide(1, 'a'), slide(2, 'b')] }, true],
  ['its slides in another order', 'author', { ...AUTHORED, slides: [slide(1, 'b'), slide(2, 'a')] }, false],
])('a document with %s', (_, kind, info, isTaken) => {
  const { page } = open({ inspect: { status: 'inspected', info } })
  const inspect = () => page.inspect(kind === 'pptx' ? { kind } : { kind, document: DOCUMENT })
  if (isTaken) expect(inspect()).toEqual(info)
  else expect(inspect).toThrow('Invalid editor document inspection reply')
})

test('the editor takes an answer of the kind that it has asked for', () => {
  const replies = { initialize: { status: 'initialized', snapshot: 5 }, prepare: { status: 'initialized' } }
  const kernel = {
    dispatch_json: (request: string) =>
      JSON.stringify(replies[(JSON.parse(request) as { operation: keyof typeof replies }).operation]),
    // An error of `analyze_text` has its message at the top of the reply, not inside `error`.
    analyze_text: () => JSON.stringify({ status: 'error', message: 'No such text' }),
  }
  const editor = new PresentationEditor(kernel as unknown as KernelModule)
  expect(editor.initialize({})).toBe(5)
  expect(() => editor.prepare({}, {})).toThrow('Unexpected preparation reply')
  expect(() => editor.segment('a')).toThrow('No such text')
})
