/*
 * Runs the diagnostic service from collecting to saving over real log files in a temporary folder,
 * while the clock, account, request and save dialog are fixed answers that a test can replace. The
 * tests build their service with `createRoom`, write logs where needed, and then go through
 * `service.call` as a page would. Reports are unpacked again, so the assertions look at what a
 * receiver of the ZIP would read. The remaining tests cover which times are accepted, how a
 * cancelled operation gives way to the next, and the account check.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { expect, onTestFinished, test } from 'vitest'
import type { DiagnosticReport } from '@quillstead/types/diagnostic-reports'
import { createDiagnosticService, type DiagnosticServiceOptions } from './report-service.ts'

/**
 * The month counts from zero, so this is noon UTC on 10 January 2030. A negative age gives a time
 * in the future: `minutesAgo(-1)` is 12:01.
 */
const NOW = Date.UTC(2030, 0, 10, 12)
const minutesAgo = (minutes: number) => new Date(NOW - minutes * 60_000).toISOString()

async function createRoom(changes: Partial<DiagnosticServiceOptions> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'report-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const logs = { desktop: join(folder, 'desktop.jsonl'), runtime: join(folder, 'background-host.log') }
  // The process began 120 minutes before `NOW`. A collect without a time and with a one-hour
  // window therefore reaches back those 120 minutes, not 60.
  const service = createDiagnosticService({
    bootId: 'boot',
    startedAt: NOW - 120 * 60_000,
    recorderHealth: () => ({ state: 'ready', written: 1, dropped: 0, failure: null }),
    product: 'quillstead',
    version: '1.0.0',
    build: 'development',
    account: () => 'ann',
    flush: async () => {},
    request: async () => ({ status: 404, data: null }),
    deviceStatus: () => null,
    saveDialog: async () => join(folder, 'saved.zip'),
    // `packReport` walks this list backwards, so the `.1` file is read before the current one and
    // the events come out oldest first. A test needn't write all three files, because a missing
    // one is skipped without an omission.
    sources: () => [
      { source: 'desktop', path: logs.desktop },
      { source: 'desktop', path: `${logs.desktop}.1` },
      { source: 'runtime', path: logs.runtime },
    ],
    now: () => NOW,
    ...changes,
  })
  const collect = async (payload: object) =>
    ((await service.call({ op: 'collect', ...payload })) as { report: DiagnosticReport }).report
  /** The report's files, read piece by piece as a page does. */
  const open = async ({ id, size_bytes }: DiagnosticReport) => {
    // The next offset is the number of bytes received so far, not a count of pieces. The loop ends
    // once that reaches `size_bytes`, so each read before the end has to bring at least one byte.
    const pieces: Buffer[] = []
    for (let offset = 0; offset < size_bytes; offset = Buffer.concat(pieces).length) {
      const { data } = (await service.call({ op: 'read', id, offset })) as { data: string }
      pieces.push(Buffer.from(data, 'base64'))
    }
    const files = unzipSync(Buffer.concat(pieces))
    return Object.fromEntries(Object.entries(files).map(([name, bytes]) => [name, strFromU8(bytes)]))
  }
  return { folder, logs, service, collect, open }
}

test('a report tells what failed and when, and nothing of what the user works on', async () => {
  const { folder, logs, service, collect, open } = await createRoom()
  const failure = { event: 'ipc_command', phase: 'failed', code: 'EACCES', elapsedMs: 3 }
  // The first line is older than the start of the process and falls out. The second mixes members
  // that a report keeps with three that it doesn't. In the third, `reason` and `code` are allowed
  // by name, but their values aren't machine words, so just the time and the event stay.
  const lines = [
    { occurredAt: minutesAgo(300), event: 'too_early' },
    {
      occurredAt: minutesAgo(10),
      ...failure,
      accountId: 'marked-account',
      file: 'marked-plan.docx',
      apiKey: 'sk-marked',
    },
    { occurredAt: minutesAgo(9), event: 'ipc_command', reason: 'marked words of a message', code: '/home/marked' },
  ]
  await writeFile(`${logs.desktop}.1`, `${JSON.stringify({ occurredAt: minutesAgo(11), event: 'first' })}\n`)
  await writeFile(logs.desktop, lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  // The first frame is cut down to `reader.js:10:5`. The second has no position at its end and
  // contributes nothing.
  const at = ['    at read (/home/marked/app/reader.js:10:5)', '    at async marked']
  const fatal = JSON.stringify({ time: minutesAgo(5), level: 'warn', event: 'call_failed', error: 'TypeError', at })
  // The three lines after the JSON event have no time and so share its place within the span. Two
  // aren't JSON and the last is an array rather than an object, so each counts as left out.
  await writeFile(logs.runtime, `${fatal}\nError: /home/marked is gone\n    at marked\n["marked"]\n`)

  const report = await collect({ windowHours: 1 })
  // Three desktop events and one runtime event make four; lines that were left out aren't counted.
  expect(report).toMatchObject({ eventCount: 4, omissions: ['runtime: 3 lines'], version: '1.0.0' })
  const files = await open(report)
  expect(JSON.stringify(files)).not.toContain('marked')
  const events = (name: string) =>
    files[name]!.trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line) as object)
  expect(events('desktop.jsonl')).toEqual([
    { occurredAt: minutesAgo(11), event: 'first' },
    { occurredAt: minutesAgo(10), ...failure },
    { occurredAt: minutesAgo(9), event: 'ipc_command' },
  ])
  expect(events('runtime.jsonl')).toMatchObject([{ event: 'call_failed', error: 'TypeError', at: ['reader.js:10:5'] }])

  expect(await service.call({ op: 'export', id: report.id })).toEqual({ saved: true })
  expect(Object.keys(unzipSync(await readFile(join(folder, 'saved.zip'))))).toEqual(Object.keys(files))
})

// The first case starts 120 minutes back, the second 1440. An hour around 120 minutes ago covers
// the ages 150 to 90, which holds 100 alone. A day around 2000 minutes ago covers 2720 to 1280,
// which leaves 1000 outside.
test.each([
  [{ windowHours: 1 }, ['100 minutes', '10 minutes']],
  [{ windowHours: 24 }, ['1000 minutes', '100 minutes', '10 minutes']],
  [{ windowHours: 1, occurredAt: minutesAgo(120) }, ['100 minutes']],
  [{ windowHours: 24, occurredAt: minutesAgo(2000) }, ['2000 minutes']],
])('%j takes what happened then', async (wanted, expected) => {
  const { logs, collect, open } = await createRoom()
  const lines = [2000, 1000, 100, 10].map((age) => `{"occurredAt":"${minutesAgo(age)}","elapsedMs":${age}}\n`)
  await writeFile(logs.desktop, lines.join(''))
  const files = await open(await collect(wanted))
  expect([...files['desktop.jsonl']!.matchAll(/"elapsedMs":(\d+)/g)].map(([, age]) => `${age} minutes`)).toEqual(
    expected,
  )
})

test('only a time of the last seven days can be asked for', async () => {
  const { collect } = await createRoom()
  // One minute ahead, eight days back, and a text that parses to NaN, for which both comparisons
  // of the range check are false.
  for (const occurredAt of [minutesAgo(-1), minutesAgo(8 * 24 * 60), 'yesterday']) {
    await expect(collect({ occurredAt })).rejects.toMatchObject({ code: 'DIAGNOSTIC_TIME_INVALID' })
  }
})

test('one operation runs at a time, and a cancelled one makes room at once', async () => {
  // The dialog stays open until the test resolves this promise, which keeps the export running for
  // as long as the test needs.
  const choice = Promise.withResolvers<string | null>()
  const { service, collect } = await createRoom({ saveDialog: () => choice.promise })
  const { id } = await collect({})
  const saving = service.call({ op: 'export', id })
  await expect(collect({})).rejects.toMatchObject({ code: 'DIAGNOSTIC_BUSY' })

  // Cancelling frees the place and drops the report although the export still waits for its
  // dialog, so the next collect needn't wait for it.
  await service.call({ op: 'cancel' })
  expect(await service.call({ op: 'status' })).toEqual({ report: null })
  const { id: next } = await collect({})
  // The path arrives after the cancellation. `save` looks at its signal before it writes, so
  // nothing is written there, and the late rejection leaves the newer report in place.
  choice.resolve('/nowhere/report.zip')
  await expect(saving).rejects.toMatchObject({ code: 'DIAGNOSTIC_CANCELLED' })
  expect(await service.call({ op: 'status' })).toMatchObject({ report: { id: next } })
})

test('a report is sent for the account that it was made for', async () => {
  const { service } = await createRoom()
  // The room's account is `ann`. For `ben` the comparison fails before `request` is reached, so
  // its 404 answer doesn't appear.
  const ask = (accountId: string) => service.call({ op: 'request', kind: 'get', id: 'r', accountId })
  expect(await ask('ann')).toEqual({ status: 404, data: null })
  await expect(ask('ben')).rejects.toMatchObject({ code: 'DIAGNOSTIC_ACCOUNT_CHANGED' })
})
