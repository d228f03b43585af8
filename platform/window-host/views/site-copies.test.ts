import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { ViewInput } from '../in-page/wire.ts'
import { watchSiteCopies } from './site-copies.ts'

const POINTER = { x: 9, y: 9, modifiers: 0 }
const MOUSE = { ...POINTER, kind: 'mouse', button: 0, buttons: 0, clicks: 0 } as const
const PRESS: ViewInput = { ...MOUSE, type: 'mousePressed' }

/** A site that copies whatever it likes. */
async function openSite(writeClipboardText: (text: string) => Promise<void>) {
  let name = ''
  const listeners = new Map<string, (event: { name: string; payload: string }) => void>()
  const session = {
    on: (event: string, listener: () => void) => listeners.set(event, listener),
    async send(method: string, binding: { name: string }) {
      if (method === 'Runtime.addBinding') name = binding.name
      return { frameTree: { frame: { id: '' } }, executionContextId: 1, result: { value: true } }
    },
  } as unknown as DevtoolsSession
  const copies = watchSiteCopies(writeClipboardText, () => {})
  await copies.watch(session)
  return { used: copies.used, copy: (payload: string) => listeners.get('Runtime.bindingCalled')!({ name, payload }) }
}

test('a site fills the clipboard after a press, not because the pointer passes over it', async () => {
  const written: string[] = []
  const site = await openSite(async (text) => void written.push(text))
  const doings: ViewInput[] = [
    { ...MOUSE, type: 'mouseMoved' },
    { ...POINTER, kind: 'wheel', deltaX: 0, deltaY: 90 },
    PRESS,
  ]
  for (const [index, input] of doings.entries()) {
    site.used(input)
    site.copy(`${index}`)
  }
  await vi.waitFor(() => expect(written).toEqual(['2']))
})

test('what was copied last stays on the clipboard, though the one before took longer', async () => {
  const slow = Promise.withResolvers<void>()
  let clipboard = ''
  const site = await openSite(async (text) => {
    if (text === 'first') await slow.promise
    clipboard = text
  })
  site.used(PRESS)
  site.copy('first')
  site.copy('last')
  await nextTurn()
  slow.resolve()
  await nextTurn()
  expect(clipboard).toBe('last')
})
