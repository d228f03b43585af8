/*
 * Runs `inProcessOf` on a small script of its own instead of the device's program, so that
 * starting, reading lines and killing happen with real processes. The `upload` text picks how the
 * script behaves, and the pid that it leaves in the folder lets a test ask whether the process is
 * gone.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { inProcessOf, type TemplateNews } from './template-process.ts'

/**
 * "hangs" keeps the process alive after its news, and "dies" lets it exit without an end line.
 * Other texts come back as the reason of the end.
 */
const PROGRAM = `
  import { writeFileSync } from 'node:fs'
  import { text } from 'node:stream/consumers'
  const { upload, folder } = JSON.parse(await text(process.stdin))
  writeFileSync(folder + '/pid', String(process.pid))
  console.log(JSON.stringify({ news: { pages: 2, aspectRatio: 2 } }))
  if (upload === 'hangs') setInterval(() => {}, 1000)
  else if (upload !== 'dies') console.log(JSON.stringify({ end: true, reason: upload || undefined }))
`

test('a step tells what it finds, and why it can’t go on', async () => {
  const { take, news } = openSteps()
  await take('')
  expect(news).toEqual([{ pages: 2, aspectRatio: 2 }])
  await expect(take('It is damaged')).rejects.toMatchObject({ name: 'UnreadableTemplate', message: 'It is damaged' })
  await expect(take('dies')).rejects.toMatchObject({ name: 'UnreadableTemplate' })
})

test('a step that is given up ends with its process', async () => {
  const { take, folder, news } = openSteps()
  const stopping = new AbortController()
  const step = take('hangs', stopping.signal)
  // The script writes its pid before it tells news, so the pid file is there once this has passed.
  await expect.poll(() => news.length).toBe(1)
  stopping.abort(new Error('Enough'))
  await expect(step).rejects.toThrow('Enough')
  const pid = Number(readFileSync(path.join(folder, 'pid'), 'utf8'))
  // Signal 0 only asks whether the process exists. It is gone by now because a step waits for
  // "close" before it rejects.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH')
})

function openSteps() {
  const folder = mkdtempSync(path.join(tmpdir(), 'template-steps-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = path.join(folder, 'program.mjs')
  writeFileSync(program, PROGRAM)
  const takeStep = inProcessOf(program)
  const news: TemplateNews[] = []
  const take = (upload: string, signal = new AbortController().signal) =>
    takeStep({ step: 'parsing', upload, folder }, (one) => void news.push(one), signal)
  return { folder, news, take }
}
