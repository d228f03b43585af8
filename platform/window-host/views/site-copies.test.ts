import { expect, test, vi } from 'vitest'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { ViewInput } from '../in-page/wire.ts'
import { watchSiteCopies } from './site-copies.ts'

const POINTER = { x: 9, y: 9, modifiers: 0 }
const MOUSE = { ...POINTER, kind: 'mouse', button: 0, buttons: 0, clicks: 0 } as const

test('a site fills the clipboard after a press, not because the pointer passes over it', async () => {
  let name = ''
  const listeners = new Map<string, (event: { name: string; payload: string }) => void>()
  const session = {
    on: (event: string, listener: () => void) => listeners.set(event, listener),
    send: async (_method: string, binding: { name: string }) => void (name = binding.name),
  } as unknown as DevtoolsSession
  const write = vi.fn(async () => {})
  const copies = watchSiteCopies(write, () => {})
  await copies.watch(session)

  const doings: ViewInput[] = [
    { ...MOUSE, type: 'mouseMoved' },
    { ...POINTER, kind: 'wheel', deltaX: 0, deltaY: 90 },
    { ...MOUSE, type: 'mousePressed' },
  ]
  for (const input of doings) {
    copies.used(input)
    listeners.get('Runtime.bindingCalled')!({ name, payload: `After ${input.kind}` })
  }
  expect(write.mock.calls).toEqual([['After mouse']])
})
