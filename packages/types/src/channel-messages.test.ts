import { expect, test } from 'vitest'
import { channelPairingCode, decodeChannelIngressText } from './channel-messages.ts'

test('a message from a messenger is taken out of its wrapping', () => {
  const mediaType = 'application/vnd.tavel.channel.We.Talk-ingress+json'
  const decode = (message: unknown) => decodeChannelIngressText(mediaType, JSON.stringify(message))
  expect(decode({ text: ' hi ', provider: 'wetalk' })).toEqual({ text: ' hi ', channelProvider: 'wetalk' })
  expect(decode({ text: 'hi', provider: ' ' })).toEqual({ text: 'hi', channelProvider: 'channel.we.talk' })
  expect(decode({ text: 'hi', sender: ' Ada\nLi ' })).toMatchObject({ channelSender: 'Ada Li' })
  for (const message of [{ text: ' ' }, ['hi'], 'hi']) expect(decode(message)).toBeUndefined()
  expect(decodeChannelIngressText('text/plain', '{"text":"hi"}')).toBeUndefined()
  expect(decodeChannelIngressText(mediaType, 'hi')).toBeUndefined()
})

test('a pairing code is the same for all who reckon it', () => {
  expect(channelPairingCode('a', 'b')).toBe('08BD-8540')
  expect(channelPairingCode('a', '李雷')).toMatch(/^[0-9A-F]{4}-[0-9A-F]{4}$/)
})
