/*
 * Checks what a stranger gets to see behind a link, by asking the reader with injected requests
 * instead of over a network. Before a test, a new service is started and somebody signs in, since
 * a copy needs an account that owns it. The reader works on the store and the clock of that
 * service, so whatever `share` writes there can be asked for at once by the path that it returns.
 * Two tests build a reader of their own, to shorten the drawing time or to watch the log.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { CloudApp } from '../app.ts'
import { createCopies } from '../publications/copies.ts'
import { createShares } from '../publications/shares.ts'
import { signInByCode, startTestService, type TestService } from '../service.fixture.ts'
import { createNoteDrawings } from './note-drawings.ts'
import { shareOriginOf } from './open-reader.ts'
import { createReader } from './reader.ts'

let service: TestService
let reader: CloudApp
beforeEach(async () => {
  service = await startTestService()
  await signInByCode(service)
  reader = createReader({ store: service.store, now: () => service.clock.now, log: console })
})

/**
 * `contents` are the pieces of one copy in their order, which counts: of an artifact with several
 * pieces, the reader leaves out the first.
 */
interface SharedFile {
  title: string
  contents: [mediaType: string, content: string | Buffer][]
  isArtifact?: boolean
}

/** Answers the path of its link. */
function share({ title, contents, isArtifact = false }: SharedFile): string {
  const now = () => service.clock.now
  const copies = createCopies(service.store, now)
  const accountId = service.store.get<{ id: string }>('SELECT id FROM accounts')!.id
  const bytes = Buffer.concat(contents.map(([, content]) => Buffer.from(content)))
  let offset = 0
  // The pieces lie end to end in one buffer, and `offset` is where a piece begins. Adding the
  // length and taking it off again yields the old value while moving on: pieces of 10 and 5 bytes
  // get the offsets 0 and 10, and `offset` ends at 15. Lengths are in bytes, so "ä" counts as two.
  const parts = contents.map(([mediaType, content]) => {
    const length = Buffer.byteLength(content)
    return { mediaType, length, offset: (offset += length) - length }
  })
  const artifactId = isArtifact ? 'artifact' : null
  const facts = {
    title,
    size: bytes.length,
    contents: parts,
    replaces: null,
    artifactId,
    sha256: null,
    uploadKey: null,
  }
  // The order matters: a copy is begun, gets its bytes as a single part, and is completed before a
  // link to it is made.
  const copy = copies.begin(accountId, facts)
  copies.addPart(copy, 1, bytes)
  copies.complete(copy, parts)
  return `/${createShares(service.store, now).create(accountId, copy.id, { allowsDownload: false, expiresAt: null }).slug}`
}

test('a note and Markdown become a page, on which nothing of a stranger runs or loads', async () => {
  // Holds a heading, a table, a tag, a script address and a picture from elsewhere, so that one
  // text tries what the reader has to change.
  const text =
    '# Plan\n\n|a|b|\n|-|-|\n|1|2|\n\nSee <script>alert(1)</script> [x](javascript:alert(1)) ![map](https://spy.test/?of=me)'
  // The reader skips the leading JSON and joins the rest with blank lines, which undoes the split
  // here and gives the same text again.
  const inBlocks: [string, string][] = [
    ['application/json', '{"blocks":[]}'],
    ...text.split('\n\n').map((block): [string, string] => ['text/markdown;charset=utf-8', block]),
  ]
  // The same note in the four forms that the reader tells apart: a Markdown file, JSON with its
  // text in `content`, an artifact of one plain piece, and an artifact in blocks.
  const notes: SharedFile[] = [
    { title: 'Plan.md', contents: [['text/markdown', text]] },
    { title: 'Plan', contents: [['application/json', JSON.stringify({ content: text })]], isArtifact: true },
    { title: 'Plan', contents: [['text/plain', text]], isArtifact: true },
    { title: 'Plan', contents: inBlocks, isArtifact: true },
  ]
  for (const note of notes) {
    const { body, headers } = await reader.inject(share(note))
    expect(headers['content-type']).toBe('text/html; charset=utf-8')
    expect(headers['content-security-policy']).toContain("default-src 'none'")
    expect(body).toContain('<h1>Plan</h1>')
    expect(body).toContain('<div class="wide"><table>')
    expect(body).toContain('&lt;script&gt;')
    expect(body).toContain('<a href="https://spy.test/?of=me">map</a>')
    // The picture has become the link that is expected above, so no image tag may be left that
    // would load it.
    expect(body).not.toMatch(/<script|javascript:|<img/)
  }
  // An empty note is still a page. In the title only "<" is escaped, which is enough to keep it
  // from closing its element early.
  const { body } = await reader.inject(share({ title: '</title><b>', contents: [['text/markdown', '']] }))
  expect(body).toContain('<title>&lt;/title>&lt;b></title>')
})

// Links to files beside the note and to paths such as /etc lose their address but keep their
// words. Those with a scheme, and those that begin with "#", keep it.
test('what a note takes from its folder is named, since no link leads there', async () => {
  const text =
    '![Costs](costs.svg) [more](Other.md#a) [x](/etc) [web](https://a.test) [mail](mailto:a@b.test) [^1]\n\n[^1]: End'
  const { body } = await reader.inject(share({ title: 'Plan.md', contents: [['text/markdown', text]] }))
  expect(body.slice(body.indexOf('<main'))).toContain(
    '<a>Costs</a> <a>more</a> <a>x</a> <a href="https://a.test">web</a>',
  )
  // The last two belong to the footnote: one leads down to it, the other back up. They stay
  // because they lead to places within the page.
  expect(Array.from(body.matchAll(/<a href="([^"]*)"/g), ([, address]) => address)).toEqual([
    'https://a.test',
    'mailto:a@b.test',
    '#user-content-fn-1',
    '#user-content-fnref-1',
  ])
})

test('a note shows the pictures that it brings along', async () => {
  const picture = `data:image/png;base64,${'iVBORw0KGgo'.repeat(1000)}=`
  // One picture in three places: as an image with a title, as the target of a link, and within
  // code. It is over 11,000 characters long and is set aside before Markdown is read, so it has to
  // come back unharmed in whichever place it stood.
  const text = `![Roof](${picture} "Old") [x](${picture}) \`${picture}\``
  const { body } = await reader.inject(share({ title: 'Plan.md', contents: [['text/markdown', text]] }))
  expect(body).toContain(`<img src="${picture}" alt="Roof" title="Old" />`)
  expect(body).toContain(`<code>${picture}</code>`)
})

test('formulas are drawn as their owner sees them, and prices and code are none', async () => {
  // "$5 or $6" is no formula, since a space stands before the second dollar sign and a digit after
  // it. "\$7" is an escaped sign, and what stands in backticks or a fence is code. In the table,
  // "$|v|$" is set aside before Markdown is read, or its bars would split the cell.
  const text =
    'Area $a_1*b_1*c$ costs $5 or $6, \\$7, `$x$` and \\(y<1\\)<br>End\n\n$$\n+ z\n$$\n\n|a|\n|-|\n|$|v|$|\n\n```\n$w$\n```\n'
  const { body } = await reader.inject(share({ title: 'Plan.md', contents: [['text/markdown', text]] }))
  const formulas = Array.from(
    body.matchAll(/<annotation encoding="application\/x-tex">([^<]*)</g),
    ([, source]) => source,
  )
  // The sources come in the order of the page. "y<1" is escaped within its annotation, and "+ z"
  // has lost the line breaks around it.
  expect(formulas).toEqual(['a_1*b_1*c', 'y&lt;1', '+ z', '|v|'])
  // Only the formula between double dollar signs stands as a block.
  expect(body).toContain('display="block"')
  for (const part of ['costs $5 or $6, $7, <code>$x$</code>', '<br>End', '<pre><code>$w$\n</code></pre>']) {
    expect(body).toContain(part)
  }
})

test('Markdown that takes too long is shown as text, once for all, while others are answered', async () => {
  // Half a second instead of the usual three, so that the test needn't wait as long for the
  // drawing to be given up.
  const drawings = createNoteDrawings({ maxMs: 500 })
  const draw = vi.spyOn(drawings, 'draw')
  const patient = createReader({ store: service.store, now: () => service.clock.now, log: console, drawings })
  // 200,000 characters of tags and emphasis that is never closed, which take far longer to draw
  // than the time allowed.
  const hard = share({ title: 'Hard.md', contents: [['text/markdown', '<b> *a_ '.repeat(25_000)]] })
  const easy = share({ title: 'Easy.md', contents: [['text/markdown', '# Easy']] })
  const both = [patient.inject(hard), patient.inject(hard)]
  // Both requests must have reached the drawing before the clock starts, or the next answer would
  // be timed while nothing is being drawn.
  await expect.poll(() => draw.mock.calls.length).toBe(2)
  const startedAt = performance.now()
  expect((await patient.inject('/none')).statusCode).toBe(404)
  // Less than the 500 ms of the drawing, so the answer can't have waited for its end.
  expect(performance.now() - startedAt).toBeLessThan(400)
  for (const { body } of await Promise.all(both)) expect(body).toContain('&lt;b> *a_ &lt;b> *a_ ')
  // The very same promise, so the second request didn't start a drawing of its own.
  expect(draw.mock.results[0]!.value).toBe(draw.mock.results[1]!.value)
  // Giving up ended the thread along with its work. This note gets a new one, whose start doesn't
  // count towards the 500 ms.
  expect((await patient.inject(easy)).body).toContain('<h1>Easy</h1>')
  // Closing the reader also ends the thread that draws.
  await patient.close()
})

// The columns are title, media type, the content type expected in the reply, and the disposition,
// which is null for what a browser shows itself. The spreadsheet is the one to be saved, with its
// name percent-encoded as UTF-8.
test.each([
  ['Site.html', 'text/html', 'text/html; charset=utf-8', null],
  ['Bild.svg', 'image/svg+xml', 'image/svg+xml', null],
  ['Brief.pdf', 'application/pdf', 'application/pdf', null],
  ['log.txt', 'text/plain', 'text/plain; charset=utf-8', null],
  [
    'Preise März.xlsx',
    'application/vnd.ms-excel',
    'application/vnd.ms-excel',
    "attachment; filename*=UTF-8''Preise%20M%C3%A4rz.xlsx",
  ],
])('%s is shown or saved, and is nobody there', async (title, mediaType, type, disposition) => {
  const { body, headers } = await reader.inject(share({ title, contents: [[mediaType, 'ä']] }))
  expect(body).toBe('ä')
  // "ä" is one character but two bytes, and the length counts bytes.
  expect(headers).toMatchObject({ 'content-type': type, 'x-content-type-options': 'nosniff', 'content-length': '2' })
  expect(headers['content-security-policy']).toMatch(/^sandbox/)
  expect(headers['content-disposition'] ?? null).toBe(disposition)
})

test('texts of older programs read as they were written', async () => {
  // In Latin-1 "ü" is the single byte FC, which never occurs in UTF-8. The second text is UTF-16
  // and begins with a byte order mark.
  for (const [bytes, text] of [
    [Buffer.from('Müller zahlt', 'latin1'), 'Müller zahlt'],
    [Buffer.from('\ufeffMüller', 'utf16le'), 'Müller'],
  ] as const) {
    // As plain text the decoded words are sent as they are, as Markdown they are drawn first, so
    // both ways have to decode.
    for (const mediaType of ['text/plain', 'text/markdown']) {
      expect((await reader.inject(share({ title: 'a', contents: [[mediaType, bytes]] }))).body).toContain(text)
    }
  }
})

test('the pages of a presentation stand below each other, and nothing else of it can be read', async () => {
  const contents: [string, string][] = [
    ['application/json', 'private'],
    ['image/png', 'one'],
    ['image/png', 'two'],
  ]
  // The JSON in front makes the pictures pages 1 and 2, as a page's number is its place among the
  // contents.
  const path = share({ title: 'Deck', contents, isArtifact: true })
  const { body } = await reader.inject(path)
  const pictures = Array.from(body.matchAll(/<img src="([^"]+)"/g), ([, address]) => address!)
  expect(await Promise.all(pictures.map(async (address) => (await reader.inject(address)).body))).toEqual([
    'one',
    'two',
  ])
  // 0 would be the private JSON and is refused by the schema, as is "x". 3 passes the schema but
  // has no content. The answer is the same for the three of them.
  for (const page of ['0', '3', 'x']) expect((await reader.inject(`${path}/${page}`)).statusCode).toBe(404)
})

test('a link that has ended says so in the language of its reader, and no other address answers', async () => {
  const path = share({ title: 'Plan.md', contents: [['text/markdown', 'secret']] })
  const shares = createShares(service.store, () => service.clock.now)
  // `open` wants the slug alone, so the slash in front is cut off.
  shares.revoke(shares.open(path.slice(1)))
  for (const address of [path, `${path}/1`, '/', '/none', '/api/v1/me']) {
    const { statusCode, body } = await reader.inject({ url: address, headers: { 'accept-language': 'zh-CN,zh' } })
    // The address is part of what is compared, so a failure tells which one it was.
    expect([address, statusCode, body.includes('此链接已失效')]).toEqual([address, 404, true])
  }
  // Without a language in the request, the notice is in English.
  expect((await reader.inject(path)).body).toContain('This link has ended')
})

test('a copy that cannot be read says so without its reason, which the terminal gets', async () => {
  const log = { error: vi.fn<Console['error']>() }
  const faulty = createReader({ store: service.store, log })
  // JSON.parse fails on this content, an error without a status, which the reader treats as its
  // own failure and not as a link that has ended.
  const path = share({ title: 'Note', contents: [['application/json', 'no JSON']], isArtifact: true })
  const { statusCode, body } = await faulty.inject(path)
  expect([statusCode, body.includes('JSON')]).toEqual([500, false])
  expect(log.error).toHaveBeenCalledOnce()
})

// A slash at the end is dropped, and an empty setting means that nothing is shared. The others
// throw: one has no scheme, one has a path, and one isn't on the web.
test('only the address of a whole host can be set', () => {
  expect(shareOriginOf('https://files.example.org/')).toBe('https://files.example.org')
  expect(shareOriginOf('')).toBeUndefined()
  for (const address of ['files.example.org', 'https://example.org/files', 'file:///etc']) {
    expect(() => shareOriginOf(address)).toThrow('QUILLSTEAD_SHARE_ADDRESS')
  }
})
