/*
 * Two tests follow an unsent message: one loses an attached file before it is sent, the other is
 * open in two windows at once. Both compare the message field with what was sent.
 */
import { expect, it, vi } from 'vitest'
import { drive } from '../page/page-driver.ts'
import { beginTask, hears, openChatForAll, pasteFile, reload, rowsOf, written } from './chat-window.ts'

const chat = openChatForAll()

it('a draft whose files were cleared says which, keeps its words, and goes out without them', async () => {
  const { user, model } = await chat()
  const kept = () => user.page.evaluate(`document.querySelectorAll('[data-attachment-status=ready]').length`)
  await user.fill('Task request', 'Compare the offers')
  await pasteFile(user, 'first offer.txt', 'Slate for 640')
  await vi.waitFor(async () => expect(await kept()).toBe(1))
  await user.call('local_attachment_clear', { category: 'all' })
  // The name has 45 times 5 characters and 9 more, 234 in all, to test at the end whether the sent
  // message stays within its width.
  await pasteFile(user, `${'long '.repeat(45)}offer.txt`, 'Tin for 300')
  // Still counts the first file: clearing goes unnoticed in the field until Send.
  await vi.waitFor(async () => expect(await kept()).toBe(2))
  await user.press('Send')
  await user.sees('No longer kept on this computer: first offer.txt.')
  expect(await rowsOf(user)).toEqual([])
  expect(await written(user)).toBe('Compare the offers')

  await user.press('Remove attachment：first offer.txt')
  await user.press('Send')
  await hears(user, 'Done.')
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Tin for 300')
  const isInside = `(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth)(document.querySelector('.user-message'))`
  expect(await user.page.evaluate(isInside)).toBe(true)
})

it('whoever sends in one window loses nothing that they write in another, and has no sent words left there', async () => {
  const { user } = await chat()
  const isWritten = (text: string, window = user) => vi.waitFor(async () => expect(await written(window)).toBe(text))
  await user.fill('Task request', 'A long letter')
  await user.call('desktop_open_new_window', {})
  const page = await user.pageOf(2)
  // The later parts win, so both the actions and the helpers that read page reach the second
  // window.
  const second = { ...user, ...drive(page), page }
  await isWritten('A long letter', second)
  await second.fill('Task request', 'A quick question')
  await second.press('Send')
  await hears(second, 'Done.')
  // After a reload the field can't rely on the memory of the old page, so the letter must have
  // been kept despite the sending next door.
  await reload(user)
  await isWritten('A long letter')

  await beginTask(second)
  await isWritten('A long letter', second)
  await user.press('Send')
  await hears(user, 'Done.')
  await isWritten('', second)
})
