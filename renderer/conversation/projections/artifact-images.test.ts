/*
 * Checks which artifacts count as pictures, which of several artifacts for one picture is kept,
 * and which pictures are taken out of a message. Artifacts are made by anImage, an available PNG
 * unless fields say otherwise. The tests of removal compare whole texts, so spaces and line breaks
 * matter in them.
 */
import { expect, test } from 'vitest'
import type { ConversationEntryArtifact } from '../domain/entry.ts'
import { ArtifactId, RunId } from '../domain/identifiers.ts'
import { dedupeImageArtifacts, isImageArtifact, stripDuplicateArtifactImages } from './artifact-images.ts'

const anImage = (id: string, fields: Partial<ConversationEntryArtifact> = {}): ConversationEntryArtifact => ({
  id: ArtifactId(id),
  name: id,
  mediaType: 'image/png',
  availability: 'available',
  ...fields,
})

// The media type decides first, then the ending of the source, and the name only without a source.
// So the last case is no picture, in spite of its name.
test.for<[boolean, Partial<ConversationEntryArtifact>]>([
  [true, { name: 'a.PNG?size=2' }],
  [true, { name: 'x', source: ' /a/b.jpeg#top ' }],
  [true, { mediaType: 'IMAGE/x', source: 'a.txt' }],
  [false, { name: 'a.png', source: 'a.jpg.txt' }],
])('says %s to whether an artifact is a picture: %o', ([expected, fields]) => {
  expect(isImageArtifact(anImage('a', { mediaType: 'text/plain', ...fields }))).toBe(expected)
})

const names = (artifacts: readonly ConversationEntryArtifact[]) =>
  dedupeImageArtifacts(artifacts).map(({ name }) => name)

test('shows each picture once, as the best of its artifacts', () => {
  const canonicalIdentity = 'sun'
  // 'local' scores 30 against 10 for 'remote' and takes its place at the front. 'later' has 30 as
  // well, and a tie changes nothing. Of two artifacts with one id the last counts, at the place of
  // the first. Fragments are ignored in addresses but not in Windows paths.
  expect(
    names([
      anImage('remote', { canonicalIdentity, source: 'https://a.example/sun.png' }),
      anImage('text', { mediaType: 'text/plain' }),
      anImage('local', { canonicalIdentity, source: '/files/sun.png' }),
      anImage('later', { canonicalIdentity, source: '/files/sun 2.png' }),
      anImage('part', { source: 'HTTPS://B.example/x.png#1' }),
      anImage('other part', { source: 'https://b.example/x.png#2' }),
      anImage('text', { mediaType: 'text/plain', name: 'text again' }),
      anImage('path', { source: String.raw`C:\pictures\#1.png` }),
      anImage('other path', { source: String.raw`C:\pictures\#2.png` }),
    ]),
  ).toEqual(['local', 'text again', 'part', 'path', 'other path'])
})

test('prefers the files of a run to the addresses that they came from, if there is one for each', () => {
  const runId = RunId('run')
  const remote = ['a', 'b'].map((id) =>
    anImage(id, {
      runId,
      source: `https://a.example/${id}.png`,
      provenance: { sourceKind: 'remote_media', toolName: 'Image_Generate' },
    }),
  )
  const files = ['x', 'y'].map((id) =>
    anImage(id, { runId, source: `/files/${id}.png`, provenance: { sourceKind: 'workspace_diff' } }),
  )
  // Nothing links a file to its address, so only the numbers are compared: two and two match, and
  // the addresses go.
  expect(names([...remote, ...files])).toEqual(['x', 'y'])
  // With one file for two addresses it is open which one is covered, so all three stay.
  expect(names([...remote, files[0]!])).toEqual(['a', 'b', 'x'])
})

test('takes pictures out of the text that its artifacts show', () => {
  // Brackets, the question mark and the asterisk have a meaning in patterns, but here they must be
  // matched as plain characters.
  const source = 'https://a.example/sun(1).png?a=*'
  const artifacts = [anImage('a', { source })]
  const strip = (text: string) => stripDuplicateArtifactImages(text, artifacts)
  for (const image of [
    `![sun](${source})`,
    `![a \\] b]( <${source.toUpperCase()}> "The (sun)" )`,
    `![](${source} 'x')`,
    `![](${source} (x))`,
    `<img alt="x" src = '${source}'/>`,
    `<IMG SRC=${source}>`,
    `<img src="${source}" width=5>`,
  ]) {
    // Both spaces around the picture stay, since only spaces before a line break and at the ends
    // are removed.
    expect(strip(`See ${image} here`)).toBe('See  here')
  }
  // None of these shows the picture itself: another address, broken syntax, a plain link, another
  // attribute or element, or code.
  for (const text of [
    `![sun](${source}x)`,
    `![sun](<${source})`,
    `![sun]${source}`,
    `[sun](${source})`,
    `<img data-src="${source}">`,
    `<image src="${source}">`,
    `\`\`\`md\n![sun](${source})\n\`\`\``,
  ]) {
    expect(strip(text)).toBe(text)
  }
  // Taking the picture out leaves five line breaks in a row, which become two.
  expect(strip(`one  \n\n![sun](${source})\n\n\ntwo\n`)).toBe('one\n\ntwo')
  const untouched = ' one  \n\n\n\n![sun](x) '
  // Without a picture among the artifacts the text comes back as it was, with its spaces and empty
  // lines.
  expect(stripDuplicateArtifactImages(untouched, [anImage('text', { mediaType: 'text/plain' })])).toBe(untouched)
})

test('a picture that was published is known by its name', () => {
  // The artifact has no source, so its name is looked for, plain and encoded, each with and
  // without "./".
  const strip = (text: string) => stripDuplicateArtifactImages(text, [anImage('My roof.png')])
  expect([strip('See ![](./My%20roof.png)'), strip('See ![](<My roof.png>)')]).toEqual(['See', 'See'])
  // A picture in another folder isn't the published one, even if the file name is the same.
  expect(strip('See ![](old/My%20roof.png)')).toBe('See ![](old/My%20roof.png)')
})

test('copes with pictures that are their own address, and with text that never ends one', { timeout: 5000 }, () => {
  // The address has about 1.2 million characters.
  const source = `data:image/png;base64,${'iVBORw0KGgo+'.repeat(100_000)}`
  expect(stripDuplicateArtifactImages(`a ![sun](${source}) b`, [anImage('a', { source })])).toBe('a  b')
  // Opens 50,000 pictures and ends none. Work that grew with the square of the length would run
  // into the time limit.
  const hostile = `${'![<img '.repeat(50_000)}${' '.repeat(50_000)}x.png`
  expect(stripDuplicateArtifactImages(hostile, [anImage('a', { source: 'x.png' })])).toBe(hostile)
})
