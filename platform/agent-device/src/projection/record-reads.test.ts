/*
 * Reads records through the port of a fresh device whose new conversation stands at position 3.
 * One test lets a subscriber fall far behind and expects an unbroken row of positions, the other
 * sets a cursor at the end of the conversation against one just past it.
 */
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestDevice, startConversation, type TestDevice, type userOf } from '../conversations.fixture.ts'

let device: TestDevice
let chat: ReturnType<typeof userOf>
beforeEach(async () => {
  device = openTestDevice()
  chat = await startConversation(device.port)
})
afterEach(() => device.close())

function cursorAt(seq: number): string {
  return encodeAgentLedgerCursor({ conversation_id: chat.id, home_epoch: '1', after_conversation_seq: String(seq) })
}

test('a subscriber gets every record once, however slowly it reads', async () => {
  const ending = new AbortController()
  const onConnected = vi.fn()
  const records = device.port.subscribeRecords(chat.id, cursorAt(2), ending.signal, { onConnected })
  const seen: number[] = []
  // No position equals this, so the loop cannot stop before the real end is known.
  let last = Infinity
  const run = await chat.say('Hello')
  for await (const { conversation_seq } of records) {
    seen.push(Number(conversation_seq))
    if (seen.length === 1) expect(onConnected).toHaveBeenCalledOnce()
    // The reader pauses here while more than 500 records are written, which is more than one page
    // of the stream holds, so it has to catch up over several reads.
    if (seen.length === 4) {
      device.journal.begin(run)
      device.journal.together(() => {
        for (let note = 0; note < 500; note++) device.journal.append(run, { case: 'usageRecorded', value: {} })
      })
      last = Number((await chat.head()).expected_cursor.after_conversation_seq)
    }
    if (seen.at(-1) === last) break
  }
  // The cursor stood at 2, so the row starts at 3: a last position of 10 would mean 8 numbers.
  expect(seen).toEqual(Array.from({ length: last - 2 }, (_, index) => index + 3))
})

test('a position that the conversation has never reached is refused', async () => {
  // Position 4 is one past the end and fails, while 3 is the end itself and gives an empty page
  // with the same cursor.
  await expect(device.port.listRecords(chat.id, cursorAt(4), undefined)).rejects.toMatchObject({ retryable: false })
  expect(await device.port.listRecords(chat.id, cursorAt(3), undefined)).toMatchObject({
    records: [],
    next_cursor: cursorAt(3),
    has_more: false,
  })
})
