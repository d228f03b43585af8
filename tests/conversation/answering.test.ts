/*
 * Plays whole conversations in a real window, while a test provider answers with turns laid down
 * beforehand. Each test queues the turns first, then speaks or clicks, and waits until the window
 * shows the result. Where the words that reach the model matter, they are looked up in the
 * requests the provider has received.
 */
import { call, hold } from '@quillstead/test-model-provider/turns'
import { expect, it, vi } from 'vitest'
import { keyboardOf } from '../page/keyboard.ts'
import {
  beginTask,
  click,
  hears,
  isAsked,
  openChatForAll,
  pasteFile,
  pressIn,
  reload,
  rowsOf,
  say,
  type Window,
  written,
} from './chat-window.ts'

const chat = openChatForAll()

/** Takes the option with that label, of a question or a menu. */
function choose({ page }: Window, label: string): Promise<void> {
  return vi.waitFor(async () => {
    // Compares just the first line of an option, so a description below the label does no harm. An
    // option that isn't there yet gives false, and the wait tries again. Once one is found it is
    // clicked, and the loop ends.
    const isDone = await page.evaluate(`(() => {
      const options = [...document.querySelectorAll('label:has(input), [role="option"]')]
      const option = options.find(({ innerText }) => innerText.split('\\n')[0].trim() === ${JSON.stringify(label)})
      option?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
      option?.click()
      return Boolean(option)
    })()`)
    expect(isDone, label).toBe(true)
  })
}

it('the agent gets the answers to its questions, and rests from its goal when it is told to', async () => {
  const { user, model } = await chat()
  // Without labels the options are left out altogether, as for the text question and the
  // confirmation.
  const ask = (kind: string, title: string, ...labels: string[]) =>
    call('interaction_request', {
      kind,
      title,
      ...(labels.length > 0 && { options: labels.map((label) => ({ label })) }),
    })

  // One turn for each request: every answer of the user leads to the next question, and the fifth
  // turn ends the run.
  model.play(
    [ask('single_select', 'Which colour?', 'Red', 'Blue')],
    [ask('multi_select', 'Which rooms?', 'Hall', 'Attic')],
    [ask('text_input', 'Whose house is it?')],
    [ask('confirm', 'Begin now?')],
    ['On my way.'],
  )
  await say(user, 'Paint the house')
  await choose(user, 'Blue')
  await user.press('Confirm')
  await choose(user, 'Attic')
  await choose(user, 'Something else')
  await user.fill('Write your own answer…', 'The shed')
  await user.press('Confirm')
  const field = `document.activeElement.getAttribute('aria-label')`
  // The keyboard types into whatever has the focus, so the question's field must have it before
  // the first key.
  await vi.waitFor(async () => expect(await user.page.evaluate(field)).toBe('Whose house is it?'))
  await keyboardOf(user.page).type('Ann and Bo')
  await user.press('Confirm')
  // First the option of that name, then the button that sends the choice.
  await choose(user, 'Confirm')
  await user.press('Confirm')
  await hears(user, 'On my way.')
  // The last request carries the earlier answers too, so one look covers what was picked, written
  // as an own answer and typed.
  const told = JSON.stringify(model.requests.at(-1))
  for (const answer of ['Blue', 'Attic', 'The shed', 'Ann and Bo']) expect(told).toContain(answer)

  await user.fill('Task request', '@')
  await choose(user, 'Goal mode')
  // The answer halts in its middle, so the goal is surely still at work when it is paused. The
  // rest arrives after the release, which shows that a pause lets the current run finish.
  model.play(['I begin with ', hold(), 'the door.'])
  await say(user, 'A house that shines')
  await hears(user, 'I begin with')
  await user.sees('Executing · run 1')
  await user.press('Pause future work')
  await user.sees('Paused')
  model.release()
  await hears(user, 'the door.')
  await user.press('Show goal details')
  await user.press('Delete goal')
  await user.press('Delete')
  await vi.waitFor(async () => expect(await user.page.evaluate(`document.querySelector('.standing-goal')`)).toBeNull())
})

it('the agent can be stopped while it asks, by a button and by keys', async () => {
  const { user, model } = await chat()
  // Counted from here, since the provider may have had requests before this test.
  const before = model.requests.length
  const ask = () => call('interaction_request', { kind: 'confirm', title: 'Begin now?' })
  model.play([ask()], [ask()])
  await say(user, 'Paint the house')
  await isAsked(user, 'Begin now?')
  await user.press('Stop')
  await user.sees('Stopped')
  await say(user, 'Paint the shed')
  await isAsked(user, 'Begin now?')
  // Ctrl and the full stop, sent to the focused element, from where the event bubbles up to any
  // listener above it.
  await user.page.evaluate(`document.activeElement.dispatchEvent(
    new KeyboardEvent('keydown', { key: '.', ctrlKey: true, bubbles: true, cancelable: true }))`)
  await vi.waitFor(async () => expect(await user.page.evaluate(`document.querySelector('.dock-frame')`)).toBeNull())
  // One request for each message. A stop that answered the question instead would have led to a
  // third.
  expect(model.requests).toHaveLength(before + 2)
})

it('what was said can be taken back, or gone on from, and nothing written is lost by it', async () => {
  const { user, model } = await chat()
  // Compares all rows in their order, and called with nothing it waits for an empty conversation.
  const shows = (...rows: string[]) => vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
  model.play(['Slate.'])
  await say(user, 'What for the roof?')
  await hears(user, 'Slate.')
  model.play(['Larch.'])
  await say(user, 'And the walls?')
  await hears(user, 'Larch.')

  // The branch keeps everything up to the chosen answer, so the walls and the larch are missing
  // from it.
  await pressIn(user, 'Slate.', 'Branch conversation from here')
  await shows('What for the roof?', 'Slate.')
  model.play(['Oak.'])
  await say(user, 'And the floor?')
  await hears(user, 'Oak.')
  // The way back lasts, and so does the one to here.
  await reload(user)
  await click(user, 'You also went on with')
  await shows('What for the roof?', 'Slate.', 'And the walls?', 'Larch.')
  // The original now names the branch by the first thing said there.
  await user.sees('And the floor?')

  // A visit elsewhere changes nothing of all that.
  await beginTask(user)
  await shows()
  await click(user, 'What for the roof?')
  await shows('What for the roof?', 'Slate.', 'And the walls?', 'Larch.')
  await user.fill('Task request', 'In red?')
  await pressIn(user, 'And the walls?', 'Recall to composer')
  await user.press('Take back')
  await shows('What for the roof?', 'Slate.')
  // The recalled words go before the draft, with an empty line between, so neither replaces the
  // other.
  await vi.waitFor(async () => expect(await written(user)).toBe('And the walls?\n\nIn red?'))
  // Undo takes out just the recalled words. The insertion must therefore be a step in the field's
  // own undo history.
  await user.page.evaluate(`document.execCommand('undo')`)
  expect(await written(user)).toBe('In red?')
})

it('what is written while a conversation is being made goes on in it, with the files of a paste', async () => {
  const { user, model } = await chat()
  model.play(['Hello ', hold(), 'Ann.'])
  await say(user, 'Good morning')
  await user.fill('Task request', 'Count these')
  await hears(user, 'Hello')
  // The second value shows that the cursor has stayed in the composer while the answer was coming
  // in.
  expect(await writtenIn(user)).toEqual(['Count these', true])
  await pasteFile(user, 'roof.png', '', 'image/png')
  await user.sees('The current model does not support images.')
  await pasteFile(user, 'slates.txt', 'Seven grey slates')
  // A single status: the refused picture has left no attachment behind.
  await vi.waitFor(async () => expect(await filesOf(user)).toEqual(['ready']))
  // Reloaded while the answer is still held, so the draft, its file and the focus must all come
  // back in the middle of a run.
  await reload(user)
  await user.sees('slates.txt')
  await vi.waitFor(async () => expect(await writtenIn(user)).toEqual(['Count these', true]))
  model.release()
  await hears(user, 'Hello Ann.')

  model.play(['Seven.'])
  await user.press('Send')
  await hears(user, 'Seven.')
  expect(JSON.stringify(model.requests.at(-1))).toContain('Seven grey slates')
  // The last row is the answer, so the user's message is the one before it.
  expect((await rowsOf(user)).at(-2)).toContain('Count these')
  expect(await writtenIn(user)).toEqual(['', true])
})

it('whoever knows that a model understands images says so in the settings, and shows it some', async () => {
  const { user } = await chat()
  await pasteFile(user, 'roof.png', '', 'image/png')
  await user.press('Open model settings')
  await choose(user, 'Vision')
  await user.sees('Manual · Openai')
  await user.press('Back to app')
  await pasteFile(user, 'roof.png', 'A roof', 'image/png')
  // One file after two pastes: the first was refused, and the second came after the model was
  // marked as able to see.
  await vi.waitFor(async () => expect(await filesOf(user)).toHaveLength(1))
})

/** What stands in the composer, and whether the next key goes there. */
function writtenIn({ page }: Window): Promise<[string, boolean]> {
  // Focus is told by comparing values. An element without a value yields undefined, which differs
  // even from an empty composer.
  return page.evaluate(`(({ value }) => [value, document.activeElement.value === value])(
    document.querySelector('.conversation-composer textarea'))`)
}

function filesOf({ page }: Window): Promise<string[]> {
  return page.evaluate(`[...document.querySelectorAll('[data-attachment-status]')]
    .map(({ dataset }) => dataset.attachmentStatus)`)
}
