/*
 * Pins down how stored avatars of old and new forms are rewritten, and which of them can be
 * displayed. The first table feeds the normalizer; the later tests cover the functions built on it
 * or on the same URL parser, where unreadable input gives different results.
 */
import { expect, test } from 'vitest'
import {
  avatarImageSource,
  canonicalizeAvatarUri,
  isRenderableAvatarStorageValue,
  normalizeQuillsteadAvatarStorageValue,
  subagentAvatarUri,
} from './avatar-references.ts'

const SERVICE = 'avatars.example'

// Style names in URLs are matched exactly, so `ROBOT` leaves the text untouched, while token names
// ignore case. Names such as `constructor` and `toString` must not hit inherited object
// properties. A lone `%` can't be decoded, is kept as text and comes out as `%25`. A service URL
// without a seed uses its generator style as the seed.
test.each([
  // URLs of the shell's own scheme
  ['quillstead-avatar://system/robot/TOLVEN', 'quillstead-avatar://system/robot/Quillstead'],
  ['quillstead-avatar://system/robot/runtime', 'quillstead-avatar://system/robot/Runtime'],
  ['quillstead-avatar://system/pixel/operator', 'quillstead-avatar://system/pixel/Operator'],
  ['quillstead-avatar://system/bot/', 'quillstead-avatar://system/bot/bot'],
  ['quillstead-avatar://system/bot/constructor', 'quillstead-avatar://system/bot/constructor'],
  ['quillstead-avatar://system/ROBOT/Nova', 'quillstead-avatar://system/ROBOT/Nova'],
  ['quillstead-avatar://system/bot/50%25%20%E5%B0%8F', 'quillstead-avatar://system/bot/50%25%20%E5%B0%8F'],
  ['quillstead-avatar://system/bot/50%', 'quillstead-avatar://system/bot/50%25'],
  ['quillstead-avatar://agent/', 'quillstead-avatar://agent/agent'],
  // retired schemes
  [' tavel-avatar://system/bot/Nova ', 'quillstead-avatar://system/bot/Nova'],
  ['tolven-avatar://agent/Sam', 'quillstead-avatar://agent/Sam'],
  // tokens
  ['bottts:Nova', 'quillstead-avatar://system/robot/Nova'],
  ['BOT: renquo', 'quillstead-avatar://system/bot/Quillstead'],
  ['avataaars:Sam', 'quillstead-avatar://agent/Sam'],
  ['toString:Sam', 'toString:Sam'],
  ['bot:', 'bot:'],
  // the avatar web service
  ['https://api.avatars.example/7.x/lorelei/svg?seed=mia', 'quillstead-avatar://system/portrait/Mia'],
  ['https://AVATARS.example/7.x/other/svg', 'quillstead-avatar://agent/other'],
  ['https://avatars.example/7.x/lorelei/png?seed=Mia', 'https://avatars.example/7.x/lorelei/png?seed=Mia'],
  ['https://myavatars.example/7.x/lorelei/svg?seed=Mia', 'https://myavatars.example/7.x/lorelei/svg?seed=Mia'],
  [null, ''],
])('%s is stored as %s', (value, expected) => {
  expect(normalizeQuillsteadAvatarStorageValue(value, SERVICE)).toBe(expected)
})

test('what an image element can show', () => {
  // The wrapper keeps the index that `every` and `some` pass along from landing in the
  // `serviceDomain` parameter.
  const shown = (value: string) => isRenderableAvatarStorageValue(value, SERVICE)
  expect(['bot:Nova', 'data:image/png;base64,', 'tavel-avatar://agent/Sam'].every(shown)).toBe(true)
  expect(['', 'Nova', 'data:text/html,x', 'javascript:alert(1)', 'HTTPS://x.example/'].some(shown)).toBe(false)
})

test('what a page loads for an avatar', () => {
  const shown = ['bot:Nova', 'HTTPS://x.example/a.png', 'quillstead-avatar://system/odd/a']
  // Only the token is rewritten. The URL with the unknown style `odd` can't be parsed, yet its
  // scheme lets it through unchanged; `canonicalizeAvatarUri` below turns the same URL into an
  // empty string.
  expect(shown.map(avatarImageSource)).toEqual(['quillstead-avatar://system/bot/Nova', ...shown.slice(1)])
  // The joined text is empty only if each of the six results is.
  expect(
    ['/Users/a/me.png', 'file:///me.png', 'C:\\me.png', 'ftp://x/a', 'me', null].map(avatarImageSource).join(''),
  ).toBe('')
  expect(
    ['quillstead-avatar://system/odd/a', 'quillstead-avatar://agent', 'no URL'].map(canonicalizeAvatarUri),
  ).toEqual(['', 'quillstead-avatar://agent/agent', ''])
  expect([subagentAvatarUri(''), subagentAvatarUri('a b')]).toEqual([
    'quillstead-avatar://system/robot/subagent',
    'quillstead-avatar://system/robot/a%20b',
  ])
})
