/*
 * Checks that a long message whose slices can no longer be fetched is taken from its whole text
 * instead, still ahead of what was sent after it.
 */
import { expect, test, vi } from 'vitest'
import { createValueCodec } from '../in-page/value-codec.ts'
import type { ToHost } from '../in-page/wire.ts'
import { openDocumentChannel } from './document-channel.ts'

const { stringify } = createValueCodec({ encode: () => '', decode: () => new Uint8Array() })

test('a long text arrives whole from a document that goes while it is fetched, and keeps its place', async () => {
  const text = stringify(['send', 'save', ['long text']] satisfies ToHost)
  const { promise: fetching, reject: goAway } = Promise.withResolvers<never>()
  // The first slice, nine characters, arrives; the second stays pending until goAway rejects it.
  const send = vi
    .fn()
    .mockResolvedValueOnce({ result: { value: text.slice(0, 9) } })
    .mockReturnValueOnce(fetching)
  const received: ToHost[] = []
  const channel = openDocumentChannel({
    session: { send } as never,
    contextId: 'document',
    receive: (message) => received.push(message),
    complain: expect.unreachable,
  })
  channel.take(stringify(['long', 1, 2] satisfies ToHost))
  channel.take(stringify(['send', 'after', []] satisfies ToHost))
  await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(2))

  // Has to come before the rejection: the failed fetch looks for this text once, and without it
  // the error would reach `complain`.
  channel.take(stringify(['whole', 1, text] satisfies ToHost))
  goAway(new Error('The page has gone away'))
  await vi.waitFor(() => expect(received).toHaveLength(2))
  expect(received).toEqual([
    ['send', 'save', ['long text']],
    ['send', 'after', []],
  ])
})
