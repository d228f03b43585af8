/*
 * Starts the application in this process and tries to run foreign scripts in its page, then plays
 * a short sound. INJECT and PLAY are functions kept as text, which the page evaluates with
 * addresses put in as JSON. Each foreign script that runs posts a message with its title and what
 * it could reach, so the list of messages tells which ones ran. Files for the preview are written
 * to the workspace first, and then the application is asked for their address.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { startApplication } from './application-window.ts'
import { temporaryFolder } from './running-application.ts'

beforeAll(prepareBuild)

/** Tells what it can reach, if it runs at all. */
const SPY = `
  let found
  try { found = typeof parent.__QUILLSTEAD_DESKTOP__ } catch (error) { found = error.name }
  parent.postMessage([document.title, found, String(opener)].join(), '*')`
/**
 * The title comes first in the message, and INJECT waits for one that begins with "preview". Were
 * this script blocked too, the wait would not end.
 */
const SPYING_PAGE = `<title>preview</title><script>${SPY}</script>`

/** Puts foreign content into the page in every way that needs no slip of the page's own code. */
const INJECT = `async (previewUrl) => {
  const heard = []
  addEventListener('message', ({ data }) => heard.push(data))
  const script = ${JSON.stringify(`<script>${SPY}</script><img src="x" onerror="${SPY.replaceAll('"', "'")}">`)}
  const loaded = []
  const frame = (members) => {
    const element = Object.assign(document.createElement('iframe'), members)
    loaded.push(new Promise((resolve) => element.addEventListener('load', resolve)))
    return document.body.appendChild(element)
  }
  const link = (content, type) => URL.createObjectURL(new Blob([content], { type }))
  frame({ srcdoc: '<title>srcdoc</title>' + script })
  frame({ src: link('<title>blob</title>' + script, 'text/html') })
  frame({ src: 'data:text/html,' + encodeURIComponent('<title>data</title>' + script) })
  frame({ srcdoc: '<title>script</title><script src="' + link(${JSON.stringify(SPY)}, 'text/javascript') + '"></' + 'script>' })
  frame({}).contentDocument.write('<title>blank</title>' + script)
  document.body.append(document.createRange().createContextualFragment('<script>postMessage("inline")</' + 'script>'))
  // By then every script has run that ever will.
  await Promise.all(loaded)
  frame({ src: previewUrl })
  while (!heard.some((text) => text.startsWith('preview'))) {
    await new Promise((resolve) => addEventListener('message', resolve, { once: true }))
  }
  return heard
}`

/** Answers how long the sound at each address lasts. */
const PLAY = `(addresses) => Promise.all(addresses.map((address) => new Promise((resolve) => {
  const audio = new Audio(address)
  audio.onended = () => resolve(audio.duration)
  audio.onerror = () => resolve(audio.error.message)
  audio.play().catch(() => {})
})))`

it('keeps foreign scripts dead or away from the bridge, and plays sound', async () => {
  const folder = await temporaryFolder()
  const { page, call, quit } = await startApplication(folder)
  const [workspace] = await call<WorkspaceRecord[]>('quillstead_workspace_list', {})
  // The file has to exist in the workspace before its address is asked for.
  async function previewUrlOf(name: string, content: string | Uint8Array): Promise<string> {
    const filePath = path.join(workspace!.path, name)
    await writeFile(filePath, content)
    const file = { workspace_id: workspace!.id, file_path: filePath }
    return (await call<{ previewUrl: string }>('workspace_create_local_preview_url', file)).previewUrl
  }

  const previewUrl = await previewUrlOf('spy.html', SPYING_PAGE)
  // One message only: the scripts put in by srcdoc, blob, data, blank frame or inline stayed dead.
  // The preview may run, but reading from its parent throws a SecurityError, as it has another
  // origin, and it has no opener.
  expect(await page.evaluate(`(${INJECT})(${JSON.stringify(previewUrl)})`)).toEqual(['preview,SecurityError,null'])

  const sound = tenthOfASecond()
  const inline = `data:audio/wav;base64,${Buffer.from(sound).toString('base64')}`
  // The same sound comes once from a preview address and once from within the address itself, so
  // both kinds of source are tried.
  const addresses = JSON.stringify([await previewUrlOf('sound.wav', sound), inline])
  // A sound that fails answers with its error message instead of a number, which then shows up in
  // the comparison.
  expect(await page.evaluate(`(${PLAY})(${addresses})`)).toEqual([0.1, 0.1])
  await quit()
})

/** Silence in a WAV file: 8000 samples a second of a byte each. */
function tenthOfASecond(): Uint8Array {
  // 800 samples at 8000 a second last 0.1 seconds, the duration that the test expects.
  const samples = 800
  // Samples of one byte are unsigned, so silence is the middle value 0x80 and not 0. The header
  // then overwrites the first 44 bytes.
  const file = Buffer.alloc(44 + samples, 0x80)
  file.write('RIFF', 0)
  // Counts what follows the first 8 bytes: 36 of header and 800 of sound make 836.
  file.writeUInt32LE(36 + samples, 4)
  file.write('WAVEfmt ', 8)
  // The format block has 16 bytes: plain samples (1), one channel, 8000 samples and as many bytes
  // a second, 1 byte for each sample, 8 bits.
  file.writeUInt32LE(16, 16)
  file.writeUInt16LE(1, 20)
  file.writeUInt16LE(1, 22)
  file.writeUInt32LE(8000, 24)
  file.writeUInt32LE(8000, 28)
  file.writeUInt16LE(1, 32)
  file.writeUInt16LE(8, 34)
  file.write('data', 36)
  file.writeUInt32LE(samples, 40)
  return file
}
