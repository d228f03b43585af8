/*
 * Checks what comes back for an attachment: first straight from `readInProcess`, then through the
 * kept texts that spare a second reading. Fixtures make the files, harmless ones as well as ones
 * that would exhaust a reader. The last test is one sequence over a shared device and folder, so
 * its steps depend on their order.
 */
import { mkdtemp, readdir, rm, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { zipSync } from 'fflate'
import { decode } from 'jpeg-js'
import { expect, onTestFinished, test } from 'vitest'
import { openTestDevice } from '../conversations.fixture.ts'
import { DEVICE_PROGRAM } from '../device-program.fixture.ts'
import { createKeptTexts } from '../files/kept-texts.ts'
import { readInProcess } from './attachment-process.ts'
import { emptyPicture, pdf, turnedPhoto } from './documents.fixture.ts'
import type { AttachmentRequest } from './read-attachment.ts'

test('a large photo gets smaller, and stands upright', async () => {
  const { reply, content } = await readInProcess(DEVICE_PROGRAM, { picture: true }, turnedPhoto(2400, 1200))
  // Upright it is 1200 × 2400, and 1568 / 2400 of that gives 784 × 1568.
  expect(reply).toEqual({ picture: { mediaType: 'image/jpeg', width: 784, height: 1568 } })
  const { data, width } = decode(content)
  // At four bytes a pixel, byte 784 is the red of pixel 196 in the top row, and byte 3096 that of
  // pixel 774, near the right edge. They tell left from right, which the size alone wouldn't.
  expect([data[width], data[width * 4 - 40]]).toEqual([255, 0])
})

test('a picture that models take stays as it is', async () => {
  const { reply, content } = await readInProcess(DEVICE_PROGRAM, { picture: true }, turnedPhoto(40, 20))
  // The sides are swapped to what people see, though the picture itself isn't drawn again.
  expect(reply).toEqual({ picture: { mediaType: 'image/jpeg', width: 20, height: 40 } })
  expect(content).toHaveLength(0)
})

/**
 * Latin-1 gives each byte one character and back, so the rest of the PDF survives the replacement.
 */
const endless = (text: string) =>
  Buffer.from(
    Buffer.from(pdf('a'))
      .toString('latin1')
      .replace(/Kids\[4 0 R\]/, text),
    'latin1',
  )

// The last one has 2.5 billion pixels against a limit of 64 million, so its header is enough to
// refuse it.
test.each<[string, AttachmentRequest, () => Uint8Array, string]>([
  ['a bomb', { document: 'word' }, () => zipSync({ 'word/document.xml': new Uint8Array(129 << 20) }), 'too large'],
  ['a PDF whose pages hold themselves', { document: 'pdf' }, () => endless('Kids[2 0 R]'), ''],
  ['a picture of 50,000 × 50,000 pixels', { picture: true }, () => emptyPicture(50_000, 50_000), '50000 × 50000'],
])('%s costs nobody anything', async (_, request, make, error) => {
  const { reply, content } = await readInProcess(DEVICE_PROGRAM, request, make())
  expect(reply.error).toContain(error)
  expect(content).toHaveLength(0)
})

test('whoever stops waiting for a file gets it at once the next time, until nobody has wanted it for a month', async () => {
  const device = openTestDevice()
  onTestFinished(device.close)
  const folder = await mkdtemp(path.join(tmpdir(), 'read-files-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const textsBy = (program: string) => createKeptTexts(device.contents, device.journal, program, folder)
  const texts = textsBy(DEVICE_PROGRAM)
  const stop = new AbortController()
  const document = pdf('One', 'Two')
  const reading = texts.document(document, 'pdf', stop.signal)
  stop.abort(new Error('Never mind'))
  await expect(reading).rejects.toThrow('Never mind')
  expect(await texts.document(document, 'pdf')).toMatchObject({ extent: '2 pages' })
  // Nothing can be read by the program `nothing`, as the error further down shows, so this text
  // was kept.
  expect(await textsBy('nothing').document(document, 'pdf')).toMatchObject({ text: expect.stringContaining('Two') })

  // What the agent has made itself can't be read again.
  const made = Buffer.from('Made of text')
  await texts.enterSource(made, { text: 'Some text', named: new Map() })
  const [name] = await readdir(folder)
  const longAgo = new Date(Date.now() - 31 * 24 * 60 * 60 * 1000)
  await utimes(path.join(folder, name!), longAgo, longAgo)
  expect(await textsBy('nothing').document(document, 'pdf')).toHaveProperty('error')
  expect(await readdir(folder)).toEqual([])
  // The folder is empty by now, so this text must be kept elsewhere.
  expect(await textsBy('nothing').document(made, 'word')).toMatchObject({ text: 'Some text' })
})
