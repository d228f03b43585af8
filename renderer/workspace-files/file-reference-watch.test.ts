/*
 * Checks how one file reference is observed for several holders: who hears of a new version, a
 * lost file or an outage, and when the observation ends. `observe` sets up a scripted port and a
 * first holder that accepts updates; tests add holders, change what the port answers and ask
 * through `reconcile`, `invalidate` or `ensureFresh`. The clock is faked, so pauses are exact and
 * pass only when a test advances them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { outputFile, scriptFilePort } from './file-port.fixture.ts'
import { FileReferenceWatch } from './file-reference-watch.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const file = outputFile('a')
const reference = file.file_ref

function observe() {
  const script = scriptFilePort([file])
  const watch = new FileReferenceWatch(script.port)
  const onInvalid = vi.fn()
  const onUpdated = vi.fn()
  const release = watch.acquire('mara', reference, onInvalid, onUpdated)
  return { script, watch, onInvalid, onUpdated, release }
}

test('a new version ends the observation and goes to whoever can take it', async () => {
  const { script, watch, onInvalid, onUpdated } = observe()
  const strict = vi.fn()
  // This holder passes no update callback, so a new version has to reach it as an error.
  watch.acquire('mara', reference, strict)
  watch.invalidate(({ target }) => target.conversation_id === 'another')
  await vi.advanceTimersByTimeAsync(1000)
  // Neither acquiring nor an invalidation for another conversation makes the watch look at the
  // file.
  expect(script.inspected).toBe(0)

  watch.invalidate(({ target }) => target.conversation_id === reference.conversation_id)
  await vi.advanceTimersByTimeAsync(100)
  // The version is unchanged, so the holder with an update callback gets the file and the strict
  // one hears nothing.
  expect([onUpdated.mock.calls, strict.mock.calls]).toEqual([[[file]], []])

  const newer = outputFile('a', { revision: 'r2' })
  script.files = [newer]
  await expect(watch.reconcile('mara', reference)).resolves.toBe(newer)
  expect(onUpdated).toHaveBeenLastCalledWith(newer)
  expect(onInvalid).not.toHaveBeenCalled()
  expect(strict).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ code: 'file_query_changed' }))
  // The newer version ended the observation of the old reference, so asking with that reference is
  // refused.
  await expect(watch.reconcile('mara', reference)).rejects.toThrow('File reference is no longer observed')
})

test.each([
  [
    'gone',
    { ...file, availability: 'unavailable' as const },
    undefined,
    { message: expect.stringContaining('fileGone') },
  ],
  ['forbidden', file, Object.assign(new Error('no'), { status: 403 }), { status: 403 }],
])('a file that is %s is taken from all who show it', async (_state, entry, failure, error) => {
  const { script, watch, onInvalid } = observe()
  Object.assign(script, { files: [entry], failure })
  // The same error goes two ways: to the caller as a rejection and to the holder through
  // `onInvalid`, once.
  await expect(watch.reconcile('mara', reference)).rejects.toMatchObject(error)
  expect(onInvalid).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(error))
})

test('looking again and again is spaced out', async () => {
  const { watch } = observe()
  const pauses: number[] = []
  for (let turn = 0; turn < 7; turn++) {
    const startedAt = Date.now()
    const look = watch.reconcile('mara', reference)
    // The look has to be started first and awaited last: its pause runs on the faked clock, so
    // awaiting it at once would hang.
    await vi.runAllTimersAsync()
    await look
    pauses.push(Date.now() - startedAt)
  }
  // The first look is immediate; after that the pause doubles from 100 ms. The seventh would be
  // 3200 ms but is capped at 2000.
  expect(pauses).toEqual([0, 100, 200, 400, 800, 1600, 2000])
})

test('whoever waits during an outage gets the answer after it, or gives up', async () => {
  const { script, watch, onInvalid } = observe()
  script.failure = Object.assign(new Error('down'), { status: 503 })
  const patient = watch.reconcile('mara', reference)
  const giveUp = new AbortController()
  const impatient = watch.reconcile('mara', reference, giveUp.signal)
  // Giving up rejects this caller with its own reason and leaves the other one waiting.
  giveUp.abort(new Error('enough'))
  await expect(impatient).rejects.toThrow('enough')
  // The next try comes at 2000 ms. The port recovers one millisecond earlier, so that try
  // succeeds.
  await vi.advanceTimersByTimeAsync(1999)
  script.failure = undefined
  await vi.advanceTimersByTimeAsync(1)
  await expect(patient).resolves.toBe(file)
  expect(onInvalid).not.toHaveBeenCalled()
})

test('any other fault is told to who asked, and the file is looked at again soon', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { script, watch, onInvalid } = observe()
  script.failure = new Error('odd')
  await expect(watch.reconcile('mara', reference)).rejects.toThrow('odd')
  expect(warn).toHaveBeenCalledOnce()
  script.failure = undefined
  await watch.ensureFresh()
  await watch.ensureFresh()
  // An unknown fault is logged and rejects the caller, but doesn't take the file from its holder.
  expect([script.inspected, onInvalid.mock.calls]).toEqual([2, []])
})

test('an observation ends with its last holder, and for those who wait', async () => {
  const { script, watch, release } = observe()
  const again = watch.acquire('mara', reference, () => {})
  release()
  // The port now never answers, so `waiting` can settle only because the last hold is released.
  script.delay = new Promise(() => {})
  const waiting = watch.reconcile('mara', reference)
  again()
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError', message: 'File observation ended' })
})

test('there is an end to the files that are observed at once', () => {
  const { watch } = observe()
  // Starts at 1 because `observe` already holds one file, which makes 256 in all.
  for (let index = 1; index < 256; index++) watch.acquire('mara', outputFile(`f${index}`).file_ref, () => {})
  expect(() => watch.acquire('mara', outputFile('x').file_ref, () => {})).toThrow('tooManyOpen')
  // Files are counted, not holders: one more hold on an observed file is accepted at the limit.
  watch.acquire('mara', reference, () => {})
})
