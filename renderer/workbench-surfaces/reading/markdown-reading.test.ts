/*
 * Checks what the reading page derives from a text and its details: title and body, length, name
 * and time of the last change. Tables hold the small cases, and one test feeds very long input.
 */
import { expect, test } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { countReadCharacters, describeUpdate, nameOfArtifact, splitTitle } from './markdown-reading.ts'

// Only a single mark followed by a blank makes a title. Byte order mark, blank lines, indentation
// and closing marks before or around it don't matter.
test.each([
  ['# Hello *World*\n\nText', 'Hello World', 'Text'],
  ['\uFEFF\r\n\r\n  # Roof ##\r\nSlate\r\n', 'Roof', 'Slate'],
  ['## Roof\nSlate', '', '## Roof\nSlate'],
  ['#Roof', '', '#Roof'],
  [' \n', '', ''],
])('%j has the title %j', (content, title, body) => {
  expect(splitTitle(content)).toEqual({ title, body })
})

// In the third row 5 for Title, 4 for link, 3 for alt and 4 for code make 16.
test.each([
  ['**a** b', 2],
  ['```js\nx = 1\n```', 3],
  ['# Title\n- [link](https://a.b) ![alt](c.png) `code`', 16],
  ['屋顶 🏠', 3],
])('%j has %i characters to read', (content, count) => {
  expect(countReadCharacters(content)).toBe(count)
})

// The sizes matter here: an expression that goes back over each run of signs would take far too
// long.
test('no text holds up the page', () => {
  const blanks = ' '.repeat(50_000)
  expect(splitTitle(`# a${blanks}b`).title).toBe(`a${blanks}b`)
  expect(countReadCharacters('['.repeat(300_000))).toBe(300_000)
  expect(countReadCharacters(`a${'\n'.repeat(300_000)}b`)).toBe(2)
})

test('a text without a title is called like its file', () => {
  expect(nameOfArtifact({ title: 'report.final.md' })).toBe('report.final')
  expect(nameOfArtifact({ title: ' ', path: 'C:\\docs\\plan.md' })).toBe('plan')
})

test('the last change is told the more roughly the longer it is ago', async () => {
  await setInterfaceLocale('zh-CN')
  // Built in local time, so the expected clock time and date hold in any time zone.
  const now = new Date(2026, 2, 12, 14, 30)
  const ago = (minutes: number) => describeUpdate(new Date(now.getTime() - minutes * 60_000).toISOString(), now)
  expect([ago(-3), ago(3), ago(42), ago(120), ago(2000)]).toEqual([
    '刚刚更新',
    '刚刚更新',
    '42 分钟前更新',
    '12:30 更新',
    '2026/03/11 更新',
  ])
  expect(describeUpdate('never')).toBe('刚刚更新')
})
