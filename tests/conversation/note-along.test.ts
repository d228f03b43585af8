/*
 * Streams a tool call in two halves and checks that the open card shows the first half before the
 * second exists. The hold between them ends only with release, after the panel has been read.
 */
import { hold, type ReceivedRequest, send, type Turn } from '@quillstead/test-model-provider/turns'
import { expect, test, vi } from 'vitest'
import { click, hears, openChatForAll, say, type Window } from './chat-window.ts'

/**
 * Both pieces carry index 0, so they belong to one call, and their argument strings form valid
 * JSON only when joined.
 */
const part = (piece: object, finish_reason: string | null = null) =>
  send({ id: 'answer', choices: [{ index: 0, delta: { tool_calls: [{ index: 0, ...piece }] }, finish_reason }] })

/** A note, of which the second half waits until the test has looked. */
const NOTE: Turn = [
  'Here it comes.',
  part({
    id: 'note',
    type: 'function',
    function: { name: 'artifact_note_create', arguments: '{"title": "Colours", "content": "Slate is grey.' },
  }),
  hold(),
  part({ function: { arguments: ' Moss is green."}' } }, 'tool_calls'),
]

/**
 * A tool result at the end means that the note is written; anything else starts it.
 */
function write({ body: { messages } }: ReceivedRequest): Turn {
  return messages.at(-1)!.role === 'tool' ? ['Done.'] : NOTE
}

const chat = openChatForAll({ turns: write })

test('whoever opens the card of a note reads along while the agent writes it', async () => {
  const { user, model } = await chat()
  await say(user, 'Write a note')
  await click(user, 'Colours')
  await shows(user, 'Slate is grey.')
  model.release()
  await hears(user, 'Done.')
  await shows(user, 'Slate is grey. Moss is green.')
})

function shows({ page }: Window, text: string): Promise<void> {
  const panel = `document.querySelector('.workbench-layout__surface')?.innerText`
  return vi.waitFor(async () => expect(await page.evaluate(panel)).toContain(text))
}
