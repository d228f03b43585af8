/*
 * Writes a real deck of two slides to a temporary folder, has the device program draw it through
 * the packaged runtime, and checks the files that come back. Nothing is mocked, so the program has
 * to be there.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DEVICE_PROGRAM } from '@quillstead/agent-device/src/device-program.fixture'
import { deck, textBox } from '@quillstead/office-engine/deck/deck.fixture'
import { expect, onTestFinished, test } from 'vitest'
import { loadPackagedOfficeRuntime, type PresentationPictures } from './office-runtime.ts'

test('every slide of a presentation becomes a picture', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'office-'))
  // The pictures go too, since `runtimeRoot` is this same folder.
  onTestFinished(() => rm(folder, { recursive: true }))
  const sourcePath = path.join(folder, 'talk.pptx')
  const slide = (text: string) => ({ shapes: textBox({ id: 5, x: 0, y: 0, width: 600, height: 100 }, text) })
  await writeFile(sourcePath, deck([slide('One'), slide('Two')]))
  const runtime = await loadPackagedOfficeRuntime({
    isDevelopment: true,
    binaryPath: DEVICE_PROGRAM,
    resourcesRoot: folder,
    runtimeRoot: folder,
  })
  const answer = (await runtime.previewPresentation({ sourcePath, workspaceRoot: folder })) as PresentationPictures
  const pictures = await Promise.all(answer.page_images.map((file) => readFile(file)))
  // A PNG file begins with the byte 0x89 and then these three letters, hence bytes 1 to 3. Two
  // matches mean one picture for each slide.
  expect(pictures.map((picture) => picture.subarray(1, 4).toString())).toEqual(['PNG', 'PNG'])
})
