/*
 * Tests the finished SVG text from drawAvatar: that seeds spread over many different pictures, and
 * which letters the initials style writes for awkward names.
 */
import { expect, test } from 'vitest'
import { drawAvatar } from './avatar.ts'

test('seeds tell avatars apart', () => {
  // A set keeps equal drawings once, so with forty seeds up to nine repeats still pass.
  const drawings = new Set<string>()
  for (let seed = 0; seed < 40; seed++) drawings.add(drawAvatar('avataaars', `agent-${seed}`))
  expect(drawings.size).toBeGreaterThan(30)
})

test.each([
  ['QZ', 'QZ'],
  ['dev', 'DEV'],
  ['Mara von Lindqvist', 'ML'],
  ['小明', '小明'],
  ['Quillstead', 'Q'],
  ['👩‍🚀 Nova', '👩‍🚀N'],
  ['...', '...'],
  ['<a>', '&#60;A&#62;'],
  ['& "', '&#38;&#34;'],
  ['a\u0000\ud800', 'A'],
])('the initials of %j are %j', (name, initials) => {
  expect(/<text[^>]*>(.*)<\/text>/.exec(drawAvatar('initials', name))?.[1]).toBe(initials)
})
