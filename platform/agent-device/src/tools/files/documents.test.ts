import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { emptyPicture, wordDocument } from '../../attachments/documents.fixture.ts'
import { wordText } from '../../attachments/word-text.ts'
import { createWorkplace, type TestWorkplace } from '../tools.fixture.ts'

let work: TestWorkplace
beforeEach(() => void (work = createWorkplace()))
afterEach(() => work.remove())

const at = (...names: string[]): string => path.join(work.folder, ...names)

test('a letter is read and changed as the Markdown that it was written in, also when its picture has gone', async () => {
  const letter =
    '# Your roof\n\nDear **Ada**,\n\n![Plan](../plan%20b.png)\n\n| Work | Price |\n|---|--:|\n| Gutter | 640 |\n'
  writeFileSync(at('plan b.png'), emptyPicture(40, 20))
  await work.use('write_file', { path: 'letters/ada.docx', content: letter })
  rmSync(at('plan b.png'))
  expect(wordText(readFileSync(at('letters/ada.docx'))).text).toBe(
    '# Your roof\n\nDear Ada,\n\nWork | Price\nGutter | 640',
  )
  expect(await work.use('read_file', { path: 'letters/ada.docx' })).toMatchObject({ content: letter.trimEnd() })
  const changed = await work.use('edit_file', { path: 'letters/ada.docx', old_text: '**Ada**', new_text: '**Ben**' })
  expect(changed).toMatchObject({ diff: expect.stringContaining('\n-Dear **Ada**,\n+Dear **Ben**,\n') })
  const same = { path: 'letters/ada.docx', old_text: '**Ben**', new_text: '**Ben**' }
  await expect(work.use('edit_file', same)).rejects.toThrow('Nothing changes')
  const anew = await work.use('write_file', { path: 'letters/ada.docx', content: letter.replace('640', '700') })
  expect(anew).toMatchObject({ diff: expect.stringContaining('\n+| Gutter | 700 |\n') })
})

/** Office programs keep what has a password in a container of the older kind. */
function lockedDocument(): Uint8Array {
  const file = Buffer.alloc(1024)
  file.set([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1])
  file.write('EncryptedPackage', 512, 'utf16le')
  return file
}

const patch = '--- /dev/null\n+++ b/new.docx\n@@ -0,0 +1 @@\n+made\n'

test.each<[string, string, object, string]>([
  ['text for a PDF', 'write_file', { path: 'a.pdf', content: 'A' }, 'Write a Word document'],
  ['text for slides', 'write_file', { path: 'a.pptx', content: 'A' }, 'presentation_author'],
  ['a new document with programs', 'write_file', { path: 'a.docm', content: 'A' }, 'ends in .docx'],
  ['somebody else’s document, anew', 'write_file', { path: 'theirs.docx', content: 'A' }, 'edit_file'],
  ['a locked one', 'edit_file', { path: 'locked.docx', old_text: 'A', new_text: 'B' }, 'by a password'],
  ['one that is open elsewhere', 'edit_file', { path: 'open.docx', old_text: 'A', new_text: 'B' }, 'another program'],
  ['a passage that isn’t there', 'edit_file', { path: 'theirs.docx', old_text: 'Ben', new_text: 'B' }, 'Read it again'],
  ['a picture that isn’t there', 'write_file', { path: 'a.docx', content: '![](no.png)' }, 'no file named no.png'],
  ['a picture of the web', 'write_file', { path: 'a.docx', content: '![](https://a.example/b.png)' }, 'Download it'],
  ['a picture of others', 'write_file', { path: 'a.docx', content: '![](../secret.png)' }, 'outside'],
  ['a document by a patch', 'apply_file_patch', { patch }, 'Use write_file'],
])('%s is refused, and all files stay', async (_, tool, args, reason) => {
  writeFileSync(at('../secret.png'), emptyPicture(10, 10))
  const theirs = Buffer.from(wordDocument('Dear Ada'))
  const files = {
    '.~lock.open.docx#': Buffer.from('Ada'),
    'locked.docx': lockedDocument(),
    'open.docx': theirs,
    'theirs.docx': theirs,
  }
  for (const [name, bytes] of Object.entries(files)) writeFileSync(at(name), bytes)
  await expect(work.use(tool, args)).rejects.toThrow(reason)
  expect(readdirSync(work.folder).toSorted()).toEqual(Object.keys(files).toSorted())
  for (const [name, bytes] of Object.entries(files)) expect(readFileSync(at(name))).toEqual(bytes)
})

test('one question covers a document and the pictures that it shows from elsewhere', async () => {
  mkdirSync(at('../pictures'))
  writeFileSync(at('../pictures/logo.png'), emptyPicture(10, 10))
  const leave = (name: string, content: string) => work.leave('write_file', { path: name, content })
  const logo = path.resolve(at('../pictures/logo.png'))
  expect(await leave('a.docx', '![](plan.png)')).toBeNull()
  expect(await leave('a.docx', '![](../pictures/logo.png)')).toMatchObject({
    question: 'readOutside',
    description: logo,
  })
  expect(await leave('../b.docx', `![](<${logo}>)`)).toMatchObject({
    question: 'changeOutside',
    description: `${path.resolve(at('../b.docx'))} ← ${logo}`,
  })
})
