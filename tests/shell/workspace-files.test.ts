/*
 * Works the running application through the calls its page can make, and compares the answers with
 * real files in a temporary folder. Both tests share one application: the first writes foreign
 * pages and sounds into a workspace and loads them in the window, the second registers a project,
 * edits it and quits. Since the second ends the shared application and then starts another over
 * the same folder, it has to stay last. The scripts in the strings above the tests run inside the
 * page, so they can use nothing from this module but what is written into their text.
 */
import { appendFile, mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type {
  WorkspaceFileContent,
  WorkspaceFileTree,
  WorkspaceRecord,
  WorkspaceSearchResults,
  WorkspaceTextSaved,
} from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { startApplication } from './application-window.ts'
import { forAllTests } from './end-of-use.ts'
import { temporaryFolder } from './running-application.ts'

/**
 * Tests call this as a function to get the folder together with what the start returned. The
 * folder is kept because the second test starts the application over it again.
 */
const application = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  return { folder, ...(await startApplication(folder)) }
})

/** Tells what it can reach, if it runs at all. */
const SPY = `
  let found
  try { found = typeof parent.__QUILLSTEAD_DESKTOP__ } catch (error) { found = error.name }
  parent.postMessage([document.title, found, String(opener)].join(), '*')`
/**
 * The title comes first in the message that the spy posts, so the loop in INJECT can recognise
 * this frame by the word "preview" and stop waiting.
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

// The workspace comes from the application's own list, and the files are written straight to disk,
// so the preview address is the one thing asked of the application for them.
it('keeps foreign scripts dead or away from the bridge, and plays sound', async () => {
  const { page, call } = application()
  const [workspace] = await call<WorkspaceRecord[]>('quillstead_workspace_list', {})
  async function previewUrlOf(name: string, content: string | Uint8Array): Promise<string> {
    const filePath = path.join(workspace!.path, name)
    await writeFile(filePath, content)
    const file = { workspace_id: workspace!.id, file_path: filePath }
    return (await call<{ previewUrl: string }>('workspace_create_local_preview_url', file)).previewUrl
  }

  const previewUrl = await previewUrlOf('spy.html', SPYING_PAGE)
  // One entry means that no other frame, error handler or inline script has posted anything. The
  // preview does run, but reading a member of its parent throws a SecurityError because it has
  // another origin, and it has no opener.
  expect(await page.evaluate(`(${INJECT})(${JSON.stringify(previewUrl)})`)).toEqual(['preview,SecurityError,null'])

  // The same bytes are played from a preview address and from a data address. PLAY answers with
  // the error's message when a sound can't be loaded, so a failure shows its reason in place of
  // 0.1.
  const sound = tenthOfASecond()
  const inline = `data:audio/wav;base64,${Buffer.from(sound).toString('base64')}`
  const addresses = JSON.stringify([await previewUrlOf('sound.wav', sound), inline])
  expect(await page.evaluate(`(${PLAY})(${addresses})`)).toEqual([0.1, 0.1])
})

it('works with the files of a folder, also after a restart, and keeps what was being saved at the end', async () => {
  const { folder, page, call, quit } = application()
  const project = path.join(folder, 'project')
  await mkdir(path.join(project, 'docs'), { recursive: true })
  // "old" becomes "older" when "er" is appended below, which proves that the later read sees the
  // change from outside.
  await writeFile(path.join(project, 'docs/a.md'), 'old')

  const { id } = await call<WorkspaceRecord>('quillstead_workspace_register', { path: project })
  const { root } = await call<WorkspaceFileTree>('workspace_list_file_tree', { workspace_id: id })
  expect(root.children?.[0]?.children?.[0]?.relativePath).toBe('docs/a.md')
  // The query is in capitals while the file is a.md, so the search has to ignore case.
  const found = await call<WorkspaceSearchResults>('workspace_search_files', { workspace_id: id, query: 'A.MD' })
  expect(found.results).toHaveLength(1)

  // Without a declaration, "changes" becomes a global of the page, which later evaluations can
  // read. Listener first, then the watch, then the write: in another order the change could pass
  // unheard.
  await page.evaluate(`changes = []
    __QUILLSTEAD_DESKTOP__.on('workspace-file-change', ({ payload }) => changes.push(payload.name))`)
  await call('watch_workspace_directory', { workspace_id: id })
  await appendFile(path.join(project, 'docs/a.md'), 'er')
  await vi.waitFor(async () => expect(await page.evaluate('changes')).toContain('docs/a.md'))

  type File = { workspace_id: string; path: string }
  const read = (file: File) => call<WorkspaceFileContent>('workspace_read_local_file', file)
  /** A text in place of the one that was read there. */
  const edit = (file: File, { fileIdentity, contentSha256 }: WorkspaceFileContent) => ({
    ...file,
    expected_file_identity: fileIdentity,
    expected_content_sha256: contentSha256,
  })
  const file = { workspace_id: id, path: 'docs/a.md' }
  const older = await read(file)
  expect(older.textContent).toBe('older')
  // The request names the identity and hash of the text that was read. The first save replaces
  // "older", so the same request sent again describes a file that no longer exists in that form
  // and is refused.
  const edited = { ...edit(file, older), text: 'new' }
  const saved = await call<WorkspaceTextSaved>('workspace_write_local_text_file', edited)
  await expect(call('workspace_write_local_text_file', edited)).rejects.toThrow('文件已被其他程序修改')
  // The save leaves the replaced text in a file of its own and answers with its path.
  expect(await readFile(saved.previousVersionPath, 'utf8')).toBe('older')

  const workspace = await call<WorkspaceRecord>('quillstead_workspace_default', {})
  const notes = path.join(folder, 'default/notes.md')
  // The file must exist before it is read, because the save needs the identity and hash from that
  // read, even for an empty text.
  await writeFile(notes, '')
  const target = { workspace_id: workspace.id, path: 'notes.md' }
  const large = edit(target, await read(target))
  await vi.waitFor(async () => expect(await page.evaluate('document.forms.length')).toBe(1))
  // "void" keeps the evaluation from waiting for the save, so quitting begins without its answer.
  // The text is repeated inside the page: 5 bytes times 400,000 gives the 2,000,000 bytes expected
  // on disk after the end.
  await page.evaluate(`void __QUILLSTEAD_DESKTOP__.invoke('workspace_write_local_text_file',
    { ...${JSON.stringify(large)}, text: 'word '.repeat(400_000) })`)
  await quit()
  expect((await stat(notes)).size).toBe(2_000_000)

  // A new process over the same folder has nothing but the disk to go by, so the project's entry
  // and the text "new" must both have been stored.
  const second = await startApplication(folder)
  const workspaces = await second.call<WorkspaceRecord[]>('quillstead_workspace_list', {})
  expect(workspaces.map((workspace) => workspace.path)).toContain(project)
  expect((await second.call<WorkspaceFileContent>('workspace_read_local_file', file)).textContent).toBe('new')
  await second.quit()
})

/** Silence in a WAV file: 8000 samples a second of a byte each. */
function tenthOfASecond(): Uint8Array {
  const samples = 800
  // In unsigned 8-bit sound the middle value 0x80 is silence. The fill also covers the 44 bytes of
  // the header, which the writes below replace completely.
  const file = Buffer.alloc(44 + samples, 0x80)
  file.write('RIFF', 0)
  // This size leaves out the first 8 bytes of the file: 36 + 800 = 836 of 844.
  file.writeUInt32LE(36 + samples, 4)
  file.write('WAVEfmt ', 8)
  file.writeUInt32LE(16, 16)
  // Uncompressed samples, then one channel. With one byte per sample the byte rate equals the
  // sample rate, and 800 / 8000 gives the 0.1 seconds that the test expects.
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
