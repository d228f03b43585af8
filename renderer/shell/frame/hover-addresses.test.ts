/*
 * Drives the hiding of link addresses with synthetic events on one link and one field, and reads
 * the href after each. Giving an address back happens within the event; hiding it again waits for
 * a timer, hence the polling.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { hideOwnAddresses } from './hover-addresses.ts'

test('a link of ours that the pointer is on has its address only while a press needs it', async () => {
  document.body.innerHTML = '<a href="/growth">Growth</a><input>'
  const [link, field] = [document.querySelector('a')!, document.querySelector('input')!]
  onTestFinished(hideOwnAddresses(window, () => true))
  const send = (event: Event, target: Element = link) => {
    target.dispatchEvent(event)
    return link.getAttribute('href')
  }
  const mouse = (type: string, init: MouseEventInit = {}) => new MouseEvent(type, { bubbles: true, ...init })
  const key = (name: string) => new KeyboardEvent('keydown', { key: name, bubbles: true })
  const isHidden = () => vi.waitFor(() => expect(link.hasAttribute('href')).toBe(false))

  expect(send(mouse('pointerover'))).toBeNull()
  // Neither the right button, nor a key pressed in the field, nor a key other than Enter brings
  // the address back.
  expect(send(mouse('pointerdown', { button: 2 }))).toBeNull()
  expect(send(key('a'), field)).toBeNull()
  expect(send(key('Enter'), field)).toBeNull()
  expect(send(key('Shift'))).toBeNull()

  expect(send(key('Enter'))).toBe('/growth')
  await isHidden()
  expect(send(mouse('pointerdown', { ctrlKey: true }))).toBe('/growth')
  expect(send(mouse('click', { ctrlKey: true }))).toBe('/growth')
  await isHidden()
  expect(send(mouse('pointerdown', { button: 1 }))).toBe('/growth')
  // The pointer leaves during a middle press. The timer set by the later auxclick then finds no
  // link to hide, so the address stays.
  expect(send(mouse('pointerover'), field)).toBe('/growth')
  send(mouse('auxclick', { button: 1 }), field)
  await new Promise((resolve) => setTimeout(resolve))
  expect(link.getAttribute('href')).toBe('/growth')
})
