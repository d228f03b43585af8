import { expect, test } from 'vitest'
import { isSafeFileName, toSafeFileName } from './safe-file-name.ts'

test.each([
  ['Report 2026.pdf', 'Report 2026.pdf'],
  ['CON.txt', 'file-CON.txt'],
  ['../../.ssh/config', '_.._.ssh_config'],
  ['a:b', 'a_b'],
  ['tab\tand \u202Egnp.exe', 'tab_and _gnp.exe'],
  [' .. \u00A0hidden. . ', 'hidden'],
  ['...', 'content'],
  ['', 'content'],
  ['Cafe\u0301', 'Caf\u00E9'],
  ['\u{1F600}'.repeat(50), '\u{1F600}'.repeat(45)],
  [`${'a'.repeat(179)}. b`, 'a'.repeat(179)],
])('%j is kept as %j', (title, name) => {
  expect(toSafeFileName(title, 'content')).toBe(name)
  expect(isSafeFileName(name)).toBe(true)
})

test.each(['', '.profile', 'a.', 'a ', ' a', 'a/b', 'a\\b', 'a\nb', 'nul', 'LPT1.log', 'Cafe\u0301', 'a'.repeat(241)])(
  '%j is no safe name',
  (name) => expect(isSafeFileName(name)).toBe(false),
)
