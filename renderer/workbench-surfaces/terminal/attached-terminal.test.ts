/*
 * Checks how keystrokes and the emulator's own replies are told apart, how titles are cut, and how
 * `attachTerminal` passes input and sizes on to the device. The last three tests go through
 * `attach`, which joins a fake client and a fake emulator to a real output store. A write or
 * resize hangs until the test settles it, so `sent` can be looked at while a call is in flight and
 * something else waits behind it.
 */
import { expect, test, vi } from 'vitest'
import { attachTerminal } from './attached-terminal.ts'
import type { TerminalClient } from './terminal-client.ts'
import type { TerminalEmulatorEvents, TerminalSize } from './terminal-emulator.ts'
import { TerminalOutputStore } from './terminal-output-store.ts'
import { sanitizeTerminalTitle } from './terminal-titles.ts'
import type { TerminalSession } from './terminal-values.ts'
import { countTypedInput, isTerminalReply } from './typed-input.ts'

const POSITION = '\x1b[5;1R'

// The count is carried from one piece of input to the next. Three deletes after `ab` stop at 0
// instead of going negative, arrow keys and Tab add nothing, and Ctrl+C wipes what stood before it
// even within one piece, so `abc\x03d` leaves 1.
test.each([
  [['l', 's'], 2],
  [['ls', '\r'], 0],
  [['ab', '\x7f', '\x7f', '\x7f'], 0],
  [['a', '\x1b[A', '\x1b[1;5C', 'b', '\t'], 2],
  [['abc\x03d'], 1],
])('typing %j leaves %i characters unsent', (keys, count) => {
  expect(keys.reduce(countTypedInput, 0)).toBe(count)
})

test('what the emulator answers to programs is not typed', () => {
  const replies = ['\x1b[I', '\x1b[O', POSITION, '\x1b]11;rgb:ffff/ffff/ffff\x1b\\', '\x1bP1$r0m\x1b\\\x1b[?1;2c']
  expect(replies.filter(isTerminalReply)).toEqual(replies)
  // A reply has to fill the whole string and be finished: a reply with an `a` behind it or a
  // colour answer without its end does not count as one.
  expect(['', 'R', '\x1b[A', '\x1b', `${POSITION}a`, '\x1b]11;rgb', '\x1b]1\r\x07'].filter(isTerminalReply)).toEqual([])
  expect(countTypedInput(3, POSITION)).toBe(3)
})

test('programs cannot break the row of tabs with their titles', () => {
  // `a`, one space and `b` make 3, so 77 emoji fill the title up to 80 code points, and none is
  // cut in half.
  expect(sanitizeTerminalTitle(` a\x07\x9b\n b${'😀'.repeat(200)}`)).toBe(`a b${'😀'.repeat(77)}`)
  expect(sanitizeTerminalTitle(undefined)).toBe('')
})

/** A terminal whose device answers when `settle` is called. */
function attach({ isNew }: { isNew: boolean }) {
  const calls: { what: unknown; settle: PromiseWithResolvers<void> }[] = []
  const call = async (what: unknown) => {
    const settle = Promise.withResolvers<void>()
    calls.push({ what, settle })
    await settle.promise
    return { sessionId: 's', state: 'running' } as const
  }
  const client = {
    writeTerminalInput: (_target, _id, data) => call(data),
    resizeTerminalSession: (_target, _id, size) => call(size),
  } satisfies Partial<TerminalClient>
  let next = 0n
  const output = new TerminalOutputStore(async () => {
    next += 1n
    const chunks = [{ cursor: next, data: new Uint8Array(4) }]
    return { sessionId: 's', state: 'running', chunks, nextCursor: next, truncatedBeforeCursor: false }
  })
  let events!: TerminalEmulatorEvents
  let size: TerminalSize = { rows: 24, cols: 80 }
  const onError = vi.fn()
  const terminal = attachTerminal({
    session: { sessionId: 's', ...size } as TerminalSession,
    isNew,
    target: { conversationId: 'c', runtimeWorkspaceId: 'w' },
    surfaceId: 'p',
    stores: { client: client as unknown as TerminalClient, output },
    isLive: () => true,
    onTyped() {},
    onError,
    onTitle() {},
    onLink() {},
    onLeave() {},
    createEmulator(_size, given) {
      events = given
      return { size: () => size, write: async () => {}, focus() {}, followTheme() {}, dispose() {} }
    },
  })
  return {
    terminal,
    onError,
    type: (data: string) => events.onInput(data),
    resize(cols: number) {
      size = { rows: 24, cols }
      events.onResize()
    },
    sent: () => calls.map(({ what }) => what),
    async settle(error?: Error) {
      const { settle } = calls.at(-1)!
      if (error) settle.reject(error)
      else settle.resolve()
      // A timer fires after the pending promise callbacks, so the send loop has already made its
      // next call when this returns.
      await new Promise((resolve) => setTimeout(resolve))
    },
  }
}

test('repainted questions are not answered once more, new ones are', async () => {
  const old = attach({ isNew: false })
  old.type(POSITION)
  expect(old.sent()).toEqual([])
  // The answer holds 4 bytes, far from full, so repainting ends here and the same reply now goes
  // through.
  await old.terminal.read()
  old.type(POSITION)
  expect(old.sent()).toEqual([POSITION])

  const fresh = attach({ isNew: true })
  fresh.type(POSITION)
  expect(fresh.sent()).toEqual([POSITION])
})

test('keys arrive one after another, and none after one that was lost', async () => {
  const { type, sent, settle, onError } = attach({ isNew: true })
  for (const key of 'rm x') type(key)
  expect(sent()).toEqual(['r'])
  await settle()
  expect(sent()).toEqual(['r', 'm'])
  // Losing `m` also throws away the space and the `x` still waiting, so the `l` typed later is the
  // next thing sent.
  await settle(new Error('gone'))
  expect(onError).toHaveBeenCalledOnce()
  type('l')
  expect(sent()).toEqual(['r', 'm', 'l'])
})

test('while the panel is dragged only the last width follows', async () => {
  const { resize, sent, settle } = attach({ isNew: true })
  // 81 goes out at once. 82 and 83 come during that call, and once it settles the loop asks for
  // the current size and finds 83. The second settle finds no difference, which ends the loop.
  for (const cols of [81, 82, 83]) resize(cols)
  await settle()
  await settle()
  expect(sent()).toEqual([
    { rows: 24, cols: 81 },
    { rows: 24, cols: 83 },
  ])
})
