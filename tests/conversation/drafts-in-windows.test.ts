/*
 * Checks with two windows of one application that an unsent message is shared between them,
 * outlives sending another one elsewhere, and vanishes from the other window once it is sent.
 */
import { expect, it, vi } from 'vitest'
import { drive } from '../page/page-driver.ts'
import { beginTask, hears, openChatForAll, reload, written } from './chat-window.ts'

const chat = openChatForAll()

it('whoever sends in one window loses nothing that they write in another, and has no sent words left there', async () => {
  const { user } = await chat()
  const isWritten = (text: string, window = user) => vi.waitFor(async () => expect(await written(window)).toBe(text))
  await user.fill('Task request', 'A long letter')
  await user.call('desktop_open_new_window', {})
  const page = await user.pageOf(2)
  // The spread keeps the first window's other abilities, while `drive` and `page` point the
  // helpers at the second one.
  const second = { ...user, ...drive(page), page }
  await isWritten('A long letter', second)
  await second.fill('Task request', 'A quick question')
  await second.press('Send')
  await hears(second, 'Done.')
  await reload(user)
  await isWritten('A long letter')

  await beginTask(second)
  await isWritten('A long letter', second)
  await user.press('Send')
  await hears(user, 'Done.')
  await isWritten('', second)
})
