/*
 * Runs the recorder against real files in a temporary folder and reads back what it wrote. The
 * cases follow a log through its life: the first line, filtering, turning over, a torn end and a
 * folder that can't be used. `record` returns without waiting for the disk, so each case awaits
 * `flush` or `close` before it looks at files or counts.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { withDiagnosticContext } from './diagnostic-context.ts'
import { diagnosticError } from './diagnostic-error.ts'
import type { DiagnosticEvent } from './diagnostic-event.ts'
import { createDiagnosticRecorder } from './recorder.ts'

let root: string

beforeEach(async () => {
  // The inner folder isn't created, so the recorder has to make it unless a case does so first.
  root = join(await mkdtemp(join(tmpdir(), 'diagnostics-')), 'diagnostics')
})

afterEach(async () => {
  // Goes one level up to remove the temporary folder itself, and works even where `root` is a file
  // or missing.
  await rm(join(root, '..'), { recursive: true, force: true })
})

const event: DiagnosticEvent = { event: 'ipc_command', stage: 'desktop_http_fetch', phase: 'ready' }

async function lines(name = 'desktop.jsonl'): Promise<Record<string, unknown>[]> {
  const text = await readFile(join(root, name), 'utf8')
  // Each line ends with a line break; without the trim the last piece would be empty and fail to
  // parse.
  return text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))
}

test('writes events with their context to a file that only its owner can read', async () => {
  await mkdir(root)
  await writeFile(join(root, 'desktop.jsonl'), '')
  // Set apart from the writing so that the process's umask can't alter it. The recorder must
  // narrow an existing file to 0600, not just create new ones that way.
  await chmod(join(root, 'desktop.jsonl'), 0o644)
  const recorder = createDiagnosticRecorder({ root, now: () => Date.UTC(2030, 0, 2) })
  // The inner context adds to the outer one. The event's null account must not hide "account", and
  // 1.6 ms is written as 2.
  withDiagnosticContext({ traceId: 'trace', accountId: 'account' }, () =>
    withDiagnosticContext({ invocationId: 'call' }, () =>
      recorder.record({ ...event, accountId: null, elapsedMs: 1.6 }),
    ),
  )
  await recorder.close()
  // An event after closing is ignored: it is neither written nor counted as dropped.
  recorder.record(event)
  await recorder.flush()

  const { bootId } = recorder
  const context = { traceId: 'trace', accountId: 'account', invocationId: 'call' }
  expect(await lines()).toEqual([
    { occurredAt: '2030-01-02T00:00:00.000Z', bootId, sequence: 1, ...event, ...context, elapsedMs: 2 },
  ])
  expect((await stat(join(root, 'desktop.jsonl'))).mode & 0o777).toBe(0o600)
  expect(recorder.health()).toEqual({ state: 'closed', written: 1, dropped: 0, failure: null })
})

test('lets neither free text nor unknown members through', async () => {
  const recorder = createDiagnosticRecorder({ root })
  // The message and `details` are never copied into the event. `code` is, and falls out of the
  // line because of its space.
  const refused = Object.assign(new Error('key sk-secret refused for /home/someone'), {
    code: 'Bearer sk-secret',
    details: { apiKey: 'sk-secret' },
  })
  // `accessToken` is no listed member; `reason` is one, and its spaces keep it out.
  const careless = { accessToken: 'sk-secret', reason: 'the key sk-secret' }
  recorder.record({ ...event, ...careless, phase: 'failed', ...diagnosticError(refused) })
  await recorder.close()

  expect(await readFile(join(root, 'desktop.jsonl'), 'utf8')).not.toMatch(/secret|someone/)
  expect((await lines())[0]).toMatchObject({ phase: 'failed', errorName: 'Error', origin: /^recorder\.test\.ts:\d+$/ })
})

test('keeps three earlier files and loses no line while turning them over', async () => {
  const recorder = createDiagnosticRecorder({ root, maxFileBytes: 1000 })
  for (let count = 0; count < 30; count++) {
    recorder.record(event)
    // Waiting after each event lets the files turn over between single lines instead of in one
    // large batch.
    await recorder.flush()
  }
  const names = ['desktop.jsonl', 'desktop.jsonl.1', 'desktop.jsonl.2', 'desktop.jsonl.3']
  expect((await readdir(root)).sort()).toEqual(names)
  // Reversed, the names run from the oldest file to the current one, so the sequences should rise
  // across all four.
  const kept = await Promise.all(names.toReversed().map(lines))
  const sequences = kept.flat().map((line) => line.sequence as number)
  expect(sequences.at(-1)).toBe(30)
  // The first number kept depends on how many lines fit, so the check asks for an unbroken run
  // from there up to 30.
  expect(sequences).toEqual(sequences.map((_, index) => sequences[0]! + index))
  for (const name of names) expect((await stat(join(root, name))).size).toBeLessThanOrEqual(1000)
})

test('starts on a line of its own after a process that died while writing', async () => {
  await mkdir(root)
  // No line break at the end, as after a write that was cut short.
  await writeFile(join(root, 'desktop.jsonl'), '{"event":"torn')
  const recorder = createDiagnosticRecorder({ root })
  recorder.record(event)
  await recorder.close()
  // The torn text stays as it was; the recorder begins its own line below it, so one bad line
  // doesn't spoil the next.
  const [torn, whole] = (await readFile(join(root, 'desktop.jsonl'), 'utf8')).split('\n')
  expect(torn).toBe('{"event":"torn')
  expect(JSON.parse(whole!)).toMatchObject(event)
})

test('drops events instead of growing or failing, and says how many once it can write again', async () => {
  // A file in the folder's place makes creating the folder fail with EEXIST.
  await writeFile(root, 'a file where the folder should be')
  const recorder = createDiagnosticRecorder({ root, maxPendingBytes: 1000 })
  // Together these exceed the 1000 bytes that may wait. Some are dropped for lack of room, the
  // others when the write fails, and both count.
  for (let count = 0; count < 50; count++) recorder.record(event)
  // Reading the event throws, yet `record` must not. It counts as one more loss: 50 + 1 = 51.
  recorder.record({
    get event(): string {
      throw new Error('unreadable')
    },
  } as DiagnosticEvent)
  await recorder.flush()
  expect(recorder.health()).toMatchObject({ state: 'degraded', written: 0, dropped: 51, failure: 'EEXIST' })

  // With the obstacle gone the same recorder recovers without being created anew.
  await rm(root)
  recorder.record(event)
  await recorder.flush()
  expect(recorder.health()).toMatchObject({ state: 'ready', written: 1 })
  // The first line that gets through carries the losses before it, so a reader of the log can see
  // the gap.
  expect((await lines())[0]).toMatchObject({ ...event, dropped: 51 })
})
