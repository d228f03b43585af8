/*
 * Checks that an event whose command never settles holds up the later ones only for a while. The
 * fake session notes the type or text of what is sent, leaves `mousePressed` pending and answers
 * the rest at once.
 */
import { expect, test, vi } from 'vitest'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { ViewInput } from '../in-page/wire.ts'
import { createViewInput } from './view-input.ts'

const MOUSE = { kind: 'mouse', x: 9, y: 9, button: 0, buttons: 1, clicks: 1, modifiers: 0 } as const

test('a press that the engine never answers for doesn’t silence the tab', async () => {
  const sent: unknown[] = []
  const send = (_method: string, { type, text }: { type?: string; text?: string }) => {
    sent.push(type ?? text)
    return type === 'mousePressed' ? new Promise(() => {}) : Promise.resolve({ result: {} })
  }
  const session = { send } as unknown as DevtoolsSession
  const complain = vi.fn()
  const input = createViewInput({ session, cursorChanged() {}, writeClipboardText: async () => {}, complain })
  const doings: ViewInput[] = [
    { ...MOUSE, type: 'mousePressed' },
    { ...MOUSE, type: 'mouseReleased' },
    { kind: 'text', text: 'Hello' },
  ]
  for (const one of doings) input(one)
  // The release goes out only when the wait for the press has run out after 300 ms, hence the
  // polling.
  await vi.waitFor(() => expect(sent).toEqual(['mousePressed', 'mouseReleased', 'Hello']))
  expect(complain).not.toHaveBeenCalled()
})
