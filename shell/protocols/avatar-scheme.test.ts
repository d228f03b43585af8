import { drawAvatar } from '@quillstead/avatar-generator/avatar'
import { expect, test } from 'vitest'
import { createAvatarScheme } from './avatar-scheme.ts'

async function show(url: string, { handleQuillsteadAvatarProtocolRequest } = createAvatarScheme({ drawAvatar })) {
  const response = await handleQuillsteadAvatarProtocolRequest({ url })
  return response.text()
}

test.each([
  ['quillstead-avatar://system/robot/tavel', 'bottts', 'Quillstead'],
  ['quillstead-avatar://system/initials/Mara%20Lindqvist', 'initials', 'Mara Lindqvist'],
  ['quillstead-avatar://agent/Sam', 'avataaars', 'Sam'],
  ['quillstead-avatar://system/ROBOT/Nova', 'avataaars', 'agent'],
  ['tavel-avatar://system/bot/Nova', 'avataaars', 'agent'],
] as const)('%s shows the %s of %s', async (url, style, seed) => {
  expect(await show(url)).toBe(drawAvatar(style, seed))
})

test('an address is drawn once while it is in use, and the memory of drawings stays small', async () => {
  const drawn: string[] = []
  const scheme = createAvatarScheme({ drawAvatar: (_style, seed) => `${seed} ${drawn.push(seed)}` })
  const first = await show('quillstead-avatar://agent/Sam', scheme)
  for (let index = 0; index < 2000; index++) {
    await show(`quillstead-avatar://agent/${index}`, scheme)
    if (index < 1000) expect(await show('quillstead-avatar://agent/Sam', scheme)).toBe(first)
  }
  await show('quillstead-avatar://agent/Sam', scheme)
  expect(drawn.filter((seed) => seed === 'Sam')).toHaveLength(2)
})

test('a generator that fails is a server error with its message', async () => {
  const scheme = createAvatarScheme({
    drawAvatar: () => {
      throw new Error('out of paint')
    },
  })
  const response = await scheme.handleQuillsteadAvatarProtocolRequest({ url: 'quillstead-avatar://agent/Sam' })
  expect([response.status, await response.text()]).toEqual([500, 'out of paint'])
})
