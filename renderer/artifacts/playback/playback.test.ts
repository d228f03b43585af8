/*
 * Follows a playback from the engine code and the packed input through the worker channel to the
 * commands, without a real worker or engine. The tests play the other side: a scripted worker
 * notes the messages and answers when told to, fetch is stubbed, and the runtime is made of a few
 * mocks. Because the channel counts its calls from 1, an answer has to carry the number of the
 * call that is pending at that moment.
 */
import {
  decodeRuntimeOfficePresentationManifest,
  type PresentationArtifactManifest,
} from '@quillstead/artifact-contract/native-presentation-manifest'
import { ContentShelf, nativePresentation } from '@quillstead/artifact-contract/presentations.fixture'
import type { CreatePlaybackRuntime, PlaybackRuntime } from '@quillstead/quilloffice/runtime'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sha256Hex } from '@quillstead/types/digests'
import { packDeliveryPlaybackInput } from './delivery-input.ts'
import { fetchVerifiedEngineCode } from './engine-code.ts'
import { createPlaybackCommands, type PlaybackCommand, refusalOf } from './playback-commands.ts'
import { createPlaybackSource, frameWidth } from './playback-source.ts'
import { createPlaybackWorkerChannel, type PlaybackReply } from './worker-channel.ts'

const MIB = 1024 * 1024
const EMPTY_WASM = Uint8Array.of(0, 0x61, 0x73, 0x6d, 1, 0, 0, 0)

/** Notes what it is asked; the test answers. */
class ScriptedWorker {
  onmessage: ((event: { data: PlaybackReply }) => void) | null = null
  onerror: ((event: unknown) => void) | null = null
  onmessageerror: (() => void) | null = null
  readonly asked: { id: number; command: unknown }[] = []
  isTerminated = false

  postMessage(message: { id: number; command: unknown }): void {
    // Noted before the throw below, so a message that can't be cloned still counts as asked.
    this.asked.push(message)
    // A real worker also throws from postMessage itself when a message can't be cloned, and not
    // later through an event.
    if (message.command === 'what can’t be sent') throw new Error('Can’t be cloned')
  }

  terminate(): void {
    this.isTerminated = true
  }

  answer(data: PlaybackReply): void {
    // The channel sets the handler to null when it closes, so an answer after that goes nowhere.
    this.onmessage?.({ data })
  }
}

function openChannel(lifetime = new AbortController()) {
  const worker = new ScriptedWorker()
  // Only the members that the channel uses are scripted, which is why the type has to be forced.
  const channel = createPlaybackWorkerChannel(worker as unknown as Worker, lifetime.signal)
  return { worker, channel, lifetime }
}

const code = (failure: string) => ({ code: `artifact.${failure}` })

test('one thing is asked at a time, and a refusal is only about that', async () => {
  const { worker, channel } = openChannel()
  const first = channel.call('first')
  // The second call is turned away before it gets a number or is posted. That is why the third
  // call below is answered as 2.
  await expect(channel.call('second')).rejects.toMatchObject(code('playbackBusy'))
  worker.answer({ id: 1, ok: true, value: 5 })
  expect(await first).toBe(5)
  const refused = channel.call('third')
  // A refusal that isn't fatal rejects this call alone. The worker stays, and the fourth call gets
  // its answer under number 3.
  worker.answer({ id: 2, fatal: false, message: 'Not this' })
  await expect(refused).rejects.toThrow('Not this')
  const last = channel.call('fourth')
  worker.answer({ id: 3, ok: true, value: undefined })
  await last
  expect(worker.isTerminated).toBe(false)
  channel.close()
  // Closing again is allowed and does nothing, since the first close has already ended the worker.
  channel.close(new Error('Again'))
  await expect(channel.call('fifth')).rejects.toMatchObject(code('playbackClosed'))
})

type Trouble = (worker: ScriptedWorker, lifetime: AbortController) => void

// Each row gives a trouble and what the pending call is rejected with. The only call has number 1,
// so an answer with 7 belongs to nothing that was asked.
test.each<[string, Trouble, object]>([
  ['an answer to something else', (worker) => worker.answer({ id: 7, ok: true, value: 5 }), code('playbackMismatch')],
  ['its end', (worker) => worker.answer({ id: 1, fatal: true, message: 'Broken' }), { message: 'Broken' }],
  ['an error', (worker) => worker.onerror!({}), code('playbackCrashed')],
  ['an answer that can’t be read', (worker) => worker.onmessageerror!(), code('playbackTransfer')],
  ['no answer', () => vi.advanceTimersByTime(30_000), code('playbackTimeout')],
  ['the end of the preview', (_, lifetime) => lifetime.abort(), { name: 'AbortError' }],
])('%s ends the worker', async (_, happens, failure) => {
  // The clock has to be replaced before the call, because the call sets its deadline with
  // setTimeout. Otherwise advancing the timers would not reach it.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { worker, channel, lifetime } = openChannel()
  const call = channel.call('play')
  happens(worker, lifetime)
  await expect(call).rejects.toMatchObject(failure)
  // Besides ending the worker the channel lets go of its handlers, so nothing that arrives late
  // can reach it.
  expect([worker.isTerminated, worker.onmessage]).toEqual([true, null])
  await expect(channel.call('more')).rejects.toMatchObject(code('playbackClosed'))
})

test('a worker that comes too late, or can’t be asked, ends at once', async () => {
  const gone = new AbortController()
  // Aborted before the channel exists, so no abort event will come and the channel has to look at
  // the signal itself.
  gone.abort()
  expect(openChannel(gone).worker.isTerminated).toBe(true)
  const { worker, channel } = openChannel()
  await expect(channel.call('what can’t be sent')).rejects.toThrow('Can’t be cloned')
  expect(worker.isTerminated).toBe(true)
})

// The record stands for the three bytes of abc. One byte more is reported as a wrong length, while
// one byte less is noticed by the digest, as is a changed byte of the same length.
test.each([
  ['exactly as it was built', 'abc', 200, undefined],
  ['longer', 'abcd', 200, 'engineLength'],
  ['shorter', 'ab', 200, 'engineDigest'],
  ['changed', 'abd', 200, 'engineDigest'],
  ['missing', 'abc', 404, 'engineUnreadable'],
])('code that is %s', async (_, text, status, failure) => {
  vi.stubGlobal('fetch', async () => new Response(text, { status }))
  onTestFinished(() => void vi.unstubAllGlobals())
  const built = new TextEncoder().encode('abc')
  const record = { url: 'a.wasm', sha256: await sha256Hex(built), bytes: 3 }
  const reading = fetchVerifiedEngineCode(record, 'https://page.test/', new AbortController().signal)
  if (failure) await expect(reading).rejects.toMatchObject(code(failure))
  else expect(await reading).toEqual(built)
})

/**
 * The shelf holds the contents that the manifest refers to, so the two have to be used together.
 */
async function readManifest() {
  const shelf = new ContentShelf()
  const { bytes, version } = await nativePresentation(shelf)
  return { shelf, manifest: await decodeRuntimeOfficePresentationManifest(bytes, version) }
}

test('a presentation is packed into one piece', async () => {
  const { shelf, manifest } = await readManifest()
  const { contents, request } = await packDeliveryPlaybackInput(manifest, shelf.read, 9, new AbortController().signal)
  const pieces = request.delivery.contents.map(({ assetId, byteOffset, byteLength }) => {
    // The offsets count from the start of contents, so a piece can be cut out again with its
    // offset and length alone.
    const start = Number(byteOffset)
    return [assetId, new TextDecoder().decode(contents.subarray(start, start + Number(byteLength)))]
  })
  expect(pieces).toEqual([
    ['model', '{}'],
    ['pptx', 'the deck'],
    ['quality', '{ }'],
    ['picture-1', 'first picture'],
    ['picture-2', 'second picture'],
  ])
  // The sum of the five pieces, 40 bytes, which means that nothing is put between them.
  expect(contents).toHaveLength(2 + 8 + 3 + 13 + 14)
  expect(request).toMatchObject({ width: 9, delivery: { bundle: {}, expected: { documentId: 'deck' } } })
})

test('a presentation that is too large is refused before anything is read', async () => {
  const { manifest } = await readManifest()
  const read = vi.fn(async () => new Uint8Array())
  const pack = (byteLength: number) => {
    const [first] = manifest.assets
    // Only the stated size is changed and read gives no bytes at all, so the limit can only be
    // judged by the manifest.
    const assets = [{ ...first!, content: { ...first!.content, byte_length: String(byteLength) } }]
    return packDeliveryPlaybackInput({ ...manifest, assets }, read, 9, new AbortController().signal)
  }
  await expect(pack(128 * MIB + 1)).rejects.toMatchObject(code('playbackInputLimit'))
  expect(read).not.toHaveBeenCalled()
  // Exactly 128 MiB is still allowed. The input then gets as far as reading, where no bytes come
  // instead of the 134217728 stated, and that is a different failure.
  await expect(pack(128 * MIB)).rejects.toMatchObject(code('contentLength'))
})

// A different limit decides in each row: the window, the greatest width, and the greatest height.
// In the last one the height counts as 8191 + 1, so the ratio is 8.192 and 8192 / 8.192 gives
// 1000.
test.each([
  [1000, 1600, 900, 1000],
  [8192, 1600, 900, 2560],
  [8192, 1000, 8191, 1000],
])('a window of %i pixels gets a page of %i × %i in a width of %i', (wanted, width, height, expected) => {
  expect(frameWidth(wanted, [{ width, height }])).toBe(expected)
})

test('what the user does on a page is remembered until the next page', async () => {
  const histories: unknown[] = []
  const slide = {
    info: { viewport: { width: 2, height: 1 } },
    close: vi.fn(),
    sample(_at: unknown, _raster: unknown, history: unknown) {
      // Keeps the array itself and no copy. The comparison at the end therefore also shows that
      // the commands don't add to an array they have handed out before, as the first entry would
      // then no longer be empty.
      histories.push(history)
      return { pixels: new Uint8Array(8) }
    },
  }
  const prepareSource = vi.fn((_request: { page: unknown }, _inputs: { source: Uint8Array }) => slide)
  const inputs = { source: { id: 'pptx' }, pages: [{ request: 'one' }, { request: 'two' }] }
  const runtime = { playback: { prepareDeliveryInputs: () => inputs, prepareSource } } as unknown as PlaybackRuntime
  const createPlaybackRuntime: CreatePlaybackRuntime = async () => runtime
  const run = createPlaybackCommands(async () => ({ createPlaybackRuntime }))
  // Two bytes from offset 1 of 1, 2, 3, 4 are 2, 3, which is what prepareSource has to get as its
  // source.
  const request = { delivery: { contents: [{ assetId: 'pptx', byteOffset: '1', byteLength: '2' }] } }
  const contents = Uint8Array.of(1, 2, 3, 4)
  const commands = [
    { name: 'start', entry: 'engine.js', code: { kernel: EMPTY_WASM, raster: EMPTY_WASM, text: EMPTY_WASM } },
    { name: 'open', contents, request },
    { name: 'select', page: 1 },
    { name: 'sample', time: 0 },
    { name: 'sample', time: 0, action: 'click' },
    { name: 'sample', time: 40, action: 'next' },
    { name: 'select', page: 0 },
    { name: 'sample', time: 50 },
  ] as PlaybackCommand[]
  for (const command of commands) await run(command)
  const click = { kind: 'click', at: 0, isAtRest: true }
  // An action already counts in the sample that brings it, and the next sample on the same page
  // still has it. After another page is selected the history is empty again.
  expect(histories).toEqual([[], [click], [click, { kind: 'next', at: 40, isAtRest: false }], []])
  expect(prepareSource.mock.calls.map(([{ page }, { source }]) => [page, [...source]])).toEqual([
    ['two', [2, 3]],
    ['one', [2, 3]],
  ])
  // Two pages were prepared, and only the one that was left is closed. The last one is still open
  // when the commands run out.
  expect(slide.close).toHaveBeenCalledTimes(1)
})

test('a refusal of the engine comes in the user’s words, and everything ends', async () => {
  const { shelf, manifest } = await readManifest()
  vi.spyOn(console, 'error').mockReturnValue()
  // A new Response for each request, because a body can be read only once and the engine code has
  // three parts.
  vi.stubGlobal('fetch', async () => new Response(EMPTY_WASM))
  onTestFinished(() => {
    vi.restoreAllMocks()
    vi.unstubAllGlobals()
  })
  const part = { url: 'a', sha256: await sha256Hex(EMPTY_WASM), bytes: EMPTY_WASM.length }
  const engine = { entry: 'engine.js', code: { kernel: part, raster: part, text: part } }
  const worker = new ScriptedWorker()
  const source = createPlaybackSource(manifest, shelf.read, undefined, engine, () => worker as unknown as Worker)!
  const opened = source.open(100, new AbortController().signal)
  // The code and the input have to be there before the first message. An answer that comes while
  // nothing is pending would close the channel as a mismatch.
  await vi.waitFor(() => expect(worker.asked).toHaveLength(1))
  worker.answer({ id: 1, ok: true, value: undefined })
  await vi.waitFor(() => expect(worker.asked).toHaveLength(2))
  const error = { name: 'DeliveryPlaybackError', message: '', diagnostic: { code: 'unavailable', message: 'No' } }
  // Made with the same refusalOf that the worker uses, so the code in the diagnostic travels the
  // real way until it becomes a failure of the application.
  worker.answer({ id: 2, ...refusalOf(error) })
  await expect(opened).rejects.toMatchObject(code('playbackUnknownKind'))
  expect(worker.isTerminated).toBe(true)
  // Without an engine argument OFFICE_RUNTIME_ASSETS counts, which is undefined here. The manifest
  // isn't looked at in that case, so an empty object will do.
  expect(createPlaybackSource({} as PresentationArtifactManifest, shelf.read)).toBeUndefined()
})
