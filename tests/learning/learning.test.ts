/*
 * Drives the window as a user would, with a model whose answers are laid out beforehand. The
 * second test goes full circle: a conversation gives the evidence, a dream proposes an experience,
 * the user adopts it, and the next task carries it to the model.
 */
import { call } from '@quillstead/test-model-provider/turns'
import { expect, it, vi } from 'vitest'
import { beginTask, click, hears, openChatForAll, say } from '../conversation/chat-window.ts'

const chat = openChatForAll()

it('an agent that has just begun says so on the page of its growth, and nothing where a task begins', async () => {
  const { user } = await chat()
  await vi.waitFor(async () => {
    // While the element is missing this gives undefined, not 0, so the check passes only once the
    // element is there and empty.
    const growth = await user.page.evaluate(`document.querySelector('.landing__growth')?.childElementCount`)
    expect(growth).toBe(0)
  })
  await click(user, 'Growth')
  await user.sees('There are no new experiences waiting for your decision.')
})

it('the agent dreams when it is asked to, and uses what the user lets it keep', async () => {
  const { user, model } = await chat()
  model.play(['The report lies there as a PDF.'])
  await say(user, 'Write the quarterly report for finance')
  await hears(user, 'The report lies there as a PDF.')

  await click(user, 'Growth')
  await user.sees('Automatic dreams are off')
  const experience = {
    kind: 'procedure',
    claim: 'Quarterly reports go to finance as a PDF',
    outcome: 'Reports arrive in the right form',
    conditions: [{ key: 'scope', value: 'reports' }],
    runs: [1],
  }
  // Two turns, one for each request of the dream: it proposes, then verifies. They must be laid
  // out before the button starts it.
  model.play([call('learning_propose', { experiences: [experience] })], [call('learning_verify', { verified: [1] })])
  await user.press('Dream settings')
  await user.press('Review now')
  // The page looks once a minute while a dream hasn't begun, and at once when the user comes back.
  await vi.waitFor(() => expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('learning_verify'))
  await beginTask(user)
  await user.press('View growth →')
  await vi.waitFor(async () => expect(await user.page.evaluate('location.pathname')).toBe('/learning'))
  await user.sees('Found 1 experience worth confirming')
  await user.press('View findings')
  await user.press('Use this experience')
  await user.sees('This experience is adopted.')

  await beginTask(user)
  model.play(['It is on its way.'])
  await say(user, 'Send the quarterly reports to finance')
  await hears(user, 'It is on its way.')
  // The user's message doesn't contain the claim's wording, so finding it in the last request
  // shows that the adopted experience was sent along.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain(experience.claim)
})
