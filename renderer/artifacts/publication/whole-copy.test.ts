/*
 * Tests makeWholeCopy from end to end against a desktop bridge that serves files out of a map in
 * memory. Each test writes its files, makes a copy and checks two things: the lists of what was
 * brought and left, and the text of the copy. The map and the log of reads are shared by the tests
 * and emptied before each one.
 */
import { beforeEach, expect, test } from 'vitest'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { makeWholeCopy } from './whole-copy.ts'

const ROOT = '/home/ann/House'
const files = new Map<string, string>()
const TYPES: Record<string, string> = { css: 'text/css', js: 'text/javascript' }
/**
 * Names of files asked for by content, from the workspace on, so a test can show that a file was
 * not even opened.
 */
const read: string[] = []

// The engine has them.
Uint8Array.fromBase64 ??= (text) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))
// Filled in only where the runtime lacks it, as with its counterpart above.
Uint8Array.prototype.toBase64 ??= function (this: Uint8Array) {
  return btoa(String.fromCharCode(...this))
}

beforeEach(() => {
  files.clear()
  read.length = 0
  installDesktopBridge(({ command, payload }) => {
    const { filePath } = payload as { filePath: string }
    const text = files.get(filePath)
    // A look at whether a file exists isn't logged; every other command counts as a read, even of
    // a missing file.
    if (command === 'workspace_stat_local_file') return { isFile: text !== undefined }
    read.push(filePath.slice(ROOT.length + 1))
    if (text === undefined) return { missing: true, size: 0, mimeType: '' }
    // Pictures come as base64 and the rest as text, so both ways of receiving content are run
    // through.
    const isBinary = filePath.endsWith('.png')
    const mimeType = isBinary ? 'image/png' : (TYPES[filePath.split('.').at(-1)!] ?? 'text/plain')
    const content = isBinary ? { base64Content: btoa(text) } : { textContent: text }
    return { size: text.length, mimeType, isBinary, ...content }
  })
})

const write = (written: Record<string, string>) =>
  Object.entries(written).forEach(([name, text]) => files.set(`${ROOT}/${name}`, text))
const data = (type: string, text: string) => `data:${type};base64,${btoa(text)}`
/**
 * The text is undefined when makeWholeCopy gives no bytes, which means the file is shared as it
 * stands.
 */
const copyOf = async (name: string, mediaType: string, allowed?: string[]) => {
  const { contents, bytes } = await makeWholeCopy({ path: `${ROOT}/${name}`, mediaType, workspaceRoot: ROOT }, allowed)
  return { contents, text: bytes && new TextDecoder().decode(bytes) }
}

// The index page makes "site" the site folder, so "/app.js" is found at site/app.js. The roof
// picture isn't in the site folder and is found one folder further up, at the workspace.
test('a page brings what it shows, however it is named, and names what it can’t bring', async () => {
  write({
    'site/index.html': '',
    'site/rooms/plan.html': `<!DOCTYPE html><meta charset="latin1"><title>Plan</title><link rel="stylesheet" href="../look.css?v=2">
      <script type="module" src="/app.js"></script><img src="../../photos/my%20roof.png#top" srcset="a.png 1x, b.png 2x">
      <p style="background: url('a.png')">A&amp;B</p><a href="kitchen.html#sink">Kitchen</a> <a href="#here">Here</a>
      <img src="https://web.test/a.png"><img src="../../../../etc/passwd"><img src="gone.png"><img src="/.env"><img src="${data('image/png', 'x')}">`,
    'site/.env': 'KEY=1',
    'site/look.css': '@import "more.css"; body { background: url(rooms/a.png) }',
    'site/more.css': 'p { color: red }',
    'site/app.js': "import { a } from './lib/a.js'; a()",
    'site/lib/a.js': 'export const a = () => {}',
    'site/rooms/a.png': 'A',
    'site/rooms/b.png': 'B',
    'photos/my roof.png': 'ROOF',
  })
  const { contents, text } = await copyOf('site/rooms/plan.html', 'text/html')
  expect(contents.brought.toSorted()).toEqual([
    'photos/my roof.png',
    'site/app.js',
    'site/lib/a.js',
    'site/look.css',
    'site/more.css',
    'site/rooms/a.png',
    'site/rooms/b.png',
  ])
  // Steps back stop at the root of the site, so "../../../../etc/passwd" is asked for as
  // site/etc/passwd. Missing files and linked pages are listed too, while addresses on the web are
  // not.
  expect(contents.left.toSorted()).toEqual([
    'site/.env',
    'site/etc/passwd',
    'site/rooms/gone.png',
    'site/rooms/kitchen.html',
  ])
  const page = new DOMParser().parseFromString(text!, 'text/html')
  const a = data('image/png', 'A')
  const addressOf = (selector: string, name = 'src') => page.querySelector(selector)!.getAttribute(name)!
  // Reads the inside of an embedded file, to check that the files it names were embedded in turn.
  const textOf = (address: string) => atob(address.split('base64,')[1]!)
  // The doctype must survive, and the new charset must stand first in the head.
  expect(text).toMatch(/^<!DOCTYPE html>\n<html><head><meta charset="utf-8">/)
  expect(text).not.toContain('latin1')
  expect(addressOf('img')).toBe(`${data('image/png', 'ROOF')}#top`)
  expect(addressOf('img', 'srcset')).toBe(`${a} 1x, ${data('image/png', 'B')} 2x`)
  expect(addressOf('p', 'style')).toBe(`background: url("${a}")`)
  expect(textOf(addressOf('script'))).toContain(
    `from '${data('text/javascript;charset=utf-8', files.get(`${ROOT}/site/lib/a.js`)!)}'`,
  )
  expect(textOf(addressOf('link', 'href'))).toContain(`url("${a}")`)
  expect(text).toContain('https://web.test/a.png')
})

// Covers a title with escaped quotes, a picture named through a definition, and a picture inside a
// code span, which is only text and must not change.
test('a note brings its pictures, and the rest of it stays word for word', async () => {
  write({ 'notes/plan.md': '', 'notes/a.png': 'A', 'b (1).png': 'B' })
  const note = `# Plan\n\n![The *roof*](a.png "Old \\"one\\"") ![][b] [more](more.md) ![web](https://web.test/a.png)\n\n[b]: <../b (1).png>\n\n\`![x](a.png)\`\n`
  files.set(`${ROOT}/notes/plan.md`, note)
  const { contents, text } = await copyOf('notes/plan.md', 'text/markdown')
  // The linked note is listed as left and not embedded, because a link isn't a picture.
  expect(contents).toEqual({ brought: ['notes/a.png', 'b (1).png'], left: ['notes/more.md'] })
  expect(text).toBe(
    note.replace('(a.png', `(${data('image/png', 'A')}`).replace('<../b (1).png>', data('image/png', 'B')),
  )
})

test('nothing comes along that the user hasn’t read of, and a file without company stays as it is', async () => {
  write({ 'page.html': '<img src="a.png"><img src="secret.png">', 'a.png': 'A', 'secret.png': 'S' })
  const { contents, text } = await copyOf('page.html', 'text/html', ['a.png'])
  expect(contents).toEqual({ brought: ['a.png'], left: ['secret.png'] })
  expect(text).toContain('src="secret.png"')
  // It is not enough that the secret stays out of the copy: it must not be read at all.
  expect(read).not.toContain('secret.png')
  // An empty list allows nothing, so no new bytes are made even though the page names two
  // pictures.
  expect(await copyOf('page.html', 'text/html', [])).toMatchObject({ text: undefined })
  // A type that is neither HTML nor Markdown comes back alone, with both lists empty.
  expect(await copyOf('page.html', 'text/plain')).toEqual({ contents: { brought: [], left: [] }, text: undefined })
})
