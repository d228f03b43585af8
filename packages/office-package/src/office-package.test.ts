/*
 * Builds small archives and XML in memory and reads them back through the layers of the package:
 * unpacking with limits, references between parts, and elements by name. Half of the cases are
 * broken or oversized input, which has to end in an error with a known message.
 */
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { openOfficeParts } from './office-parts.ts'
import { unpack } from './unpack.ts'
import { descendants, eachElement, parseXml, textOf } from './xml.ts'

const LIMITS = { maxFiles: 10, maxBytes: 1000 }
const files = { 'a/b.txt': strToU8('Hello'), 'large.txt': new Uint8Array(100_000) }

test('references lead from part to part, and outside', () => {
  const reference = (id: string, target: string, more = '') =>
    `<Relationship Id="${id}" Type="http://x/image" Target="${target}"${more}/>`
  const references = [
    reference('a', '../media/my picture.png'),
    reference('b', '/xl/b.xml'),
    reference('c', 'https://a.example/../c', ' TargetMode="External"'),
  ]
  const parts = openOfficeParts(zipSync({ 'ppt/slides/_rels/s.xml.rels': strToU8(`<r>${references.join('')}</r>`) }))
  // From the folder `ppt/slides/`, `../media` leads to `ppt/media`. The leading "/" starts at the
  // root instead, and the external address keeps its ".." untouched.
  expect([...parts.targets('ppt/slides/s.xml').values()]).toEqual([
    { path: 'ppt/media/my picture.png', type: 'image', fullType: 'http://x/image', isExternal: false },
    { path: 'xl/b.xml', type: 'image', fullType: 'http://x/image', isExternal: false },
    { path: 'https://a.example/../c', type: 'image', fullType: 'http://x/image', isExternal: true },
  ])
  expect(parts.targets('ppt/none.xml').size).toBe(0)
})

test('sizes are counted before anything is unpacked, of the wanted files alone', () => {
  const archive = zipSync(files)
  expect(() => unpack(archive, LIMITS)).toThrow('too much')
  // Only the 5 bytes of "Hello" count against the 1000 here, as the filter skips the large file
  // before its size is added.
  expect(unpack(archive, LIMITS, (path) => path.startsWith('a/'))).toEqual(new Map([['a/b.txt', files['a/b.txt']]]))
})

test('a file that is longer than it claims gets no longer than that', () => {
  const archive = zipSync({ 'large.txt': files['large.txt'] })
  // Its size stands in front of it, and in the list of all files.
  const sizes = new DataView(archive.buffer)
  for (let place = 0; place < archive.length - 4; place += 1) {
    // The claim of 500 passes the limit of 1000, while the packed data still holds 100,000 bytes.
    if (sizes.getUint32(place, true) === 100_000) sizes.setUint32(place, 500, true)
  }
  let length = 0
  try {
    length = unpack(archive, LIMITS).get('large.txt')!.length
  } catch {
    // Refusing it is as good.
  }
  expect(length).toBeLessThanOrEqual(500)
})

// The cut at 200 bytes takes away the list of files, which a ZIP archive has at its end.
test.each([new Uint8Array(), strToU8('PK'), zipSync(files).subarray(0, 200)])(
  'what is no archive is refused',
  (bytes) => {
    expect(() => unpack(bytes, LIMITS)).toThrow('damaged')
  },
)

test('elements are found by their names, whatever their prefix', () => {
  const xml =
    '<?xml version="1.0"?><w:a xmlns:w="x"><w:p r:id="1">One &amp; <b>two</b></w:p><p><![CDATA[<3>]]></p></w:a>'
  const root = parseXml(xml)
  expect([...descendants(root, 'p')].map(textOf)).toEqual(['One & two', '<3>'])
  const seen: string[] = []
  // The same document as bytes, to cover decoding; the second `p` has no `r:id` and gives an empty
  // text.
  eachElement(strToU8(xml), ['p'], ({ attributes }) => void seen.push(attributes['r:id'] ?? ''))
  expect(seen).toEqual(['1', ''])
})

// Nesting is refused beyond 200 levels, long before the 100,000 here. Entities that a document
// declares itself are not expanded, so `&y;` counts as an error.
test.each([
  ['<a><b></a>', 'no XML'],
  ['<a>'.repeat(100_000), 'too deeply'],
  ['', 'no XML'],
  ['<!DOCTYPE a [<!ENTITY x "ha"><!ENTITY y "&x;&x;">]><a>&y;</a>', 'no XML'],
])('%.20s… is refused', (xml, message) => expect(() => parseXml(xml)).toThrow(message))
