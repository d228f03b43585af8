/*
 * Checks which texts count as web links or local paths, as whole texts through parseExternalUrl
 * and localPathOf and as parts of longer ones through findInteractiveTargets. Two sets of options
 * decide which relative paths are let in. Where a list of texts is filtered, the comparison is
 * with the whole list or an empty one, so a failure names the text that was judged wrongly.
 */
import { expect, test } from 'vitest'
import { findInteractiveTargets, isExternalWebLink, localPathOf, parseExternalUrl } from './interactive-targets.ts'

test('a web link comes in its normal form', () => {
  // Outer spaces are trimmed, scheme and host come out in lower case, and the port stays because
  // 8443 isn't the default of https.
  expect(parseExternalUrl(' HTTPS://Example.com:8443/a?b=1#c ')).toEqual({
    url: 'https://example.com:8443/a?b=1#c',
    host: 'example.com:8443',
    secure: true,
  })
  expect(parseExternalUrl('http://[::1]/')).toMatchObject({ host: '[::1]', secure: false })
})

test.each([
  [
    'another scheme',
    ['javascript:alert(1)', 'file:///etc/passwd', 'data:text/html,x', 'ftp://a.example', '//a.example'],
  ],
  ['a user name', ['https://bank.example@evil.example/', 'https://u:p@evil.example', 'https://a.example%40b@c']],
  ['nothing behind the scheme', ['https://', 'https:///path', 'http://?q']],
  ['what browsers read differently', ['https:\\\\evil.example', 'https://a.example\\@evil.example', 'https:a.example']],
  [
    'something inside that can’t be seen',
    ['https://a.example/\u202egnp.exe', 'https://a\u200b.example', 'https://a.\0b'],
  ],
  ['white space inside', ['https://a.example/ b', 'java\tscript:alert(1)', 'https://a.example\n.evil.example']],
  ['endless length', [`https://a.example/${'a'.repeat(9000)}`]],
])('no web link: %s', (_why, texts) => {
  expect(texts.filter(isExternalWebLink)).toEqual([])
})

const inWorkspace = { allowRelativeLocalPaths: true }
/**
 * Paths like "docs/plan.md" count only with both flags set, so this builds on the set above.
 */
const anywhere = { ...inWorkspace, allowProjectRelativeLocalPaths: true }

test.each([
  ['See https://a.example/b_(c), or (https://d.example/e).', {}, ['https://a.example/b_(c)', 'https://d.example/e']],
  ['请打开https://a.example/login查看', {}, ['https://a.example/login']],
  ['In /Users/mara/a.txt, "C:\\work\\b.md" and D:/c.', {}, ['/Users/mara/a.txt', 'C:\\work\\b.md', 'D:/c']],
  ['已保存到/tmp/报告.md里。', {}, ['/tmp/报告.md']],
  ['./a.md and ../b/c', {}, []],
  ['./a.md and ../b/c', inWorkspace, ['./a.md', '../b/c']],
  ['docs/plan.md, README.md', inWorkspace, []],
  ['docs/plan.md, README.md', anywhere, ['docs/plan.md', 'README.md']],
  [
    '\\\\evil.example\\a.md, //evil.example/a.md, and/or, 1/2, /help, //x, a:b, text/html, console.log, e.g. 3.5, https://a.example@b/tmp/x',
    anywhere,
    [],
  ],
])('the targets of "%s"', (text, options, expected) => {
  const targets = findInteractiveTargets(text, options)
  expect(targets.map((target) => target.text)).toEqual(expected)
  // The offsets must cut the same characters out of the original text, also after closing marks
  // were dropped.
  expect(targets.map(({ start, end }) => text.slice(start, end))).toEqual(expected)
})

test.each([
  [['Costs.csv', 'Letter.docx', 'plan.pdf', 'notes.txt', 'roof.png'], true],
  [['event.key', 'process.env', 'sheet.numbers', 'evil.example', 'array.length'], false],
])('inline code that says %s names a file: %s', (texts, isFile) => {
  expect(texts.filter((text) => localPathOf(text, anywhere) !== undefined)).toEqual(isFile ? texts : [])
})

test('a path leaves out the place in the file', () => {
  expect(findInteractiveTargets('at /tmp/a.ts:12:5')).toMatchObject([{ text: '/tmp/a.ts:12:5', value: '/tmp/a.ts' }])
  expect(localPathOf('src/a.ts#L3-L9', anywhere)).toBe('src/a.ts')
  // A whole text may contain spaces, whereas the search in a longer text ends a path at the first
  // one.
  expect(localPathOf('/Users/mara/My notes.md')).toBe('/Users/mara/My notes.md')
})
