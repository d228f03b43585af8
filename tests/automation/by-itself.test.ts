/*
 * Follows work that the agent does away from the conversation at hand: a review that turns past
 * work into an experience the user may adopt, and tasks that run on a schedule or at once. The
 * scripted model gets its turns before the step that needs them, and `model.requests` shows what
 * it was really asked. Background work has no fixed moment at which it is done, so the tests poll
 * for its traces.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import { beginTask, click, hears, openChatForAll, say, unreadTitles } from '../conversation/chat-window.ts'

/** What the agent does without being asked in a conversation. */
const chat = openChatForAll()

it('an agent that has just begun says so on the page of its growth, and nothing where a task begins', async () => {
  const { user } = await chat()
  await vi.waitFor(async () => {
    // While the element is missing this gives undefined, which isn't 0, so the wait ends only when
    // the element is there and has no children.
    const growth = await user.page.evaluate(`document.querySelector('.landing__growth')?.childElementCount`)
    expect(growth).toBe(0)
  })
  await click(user, 'Growth')
  await user.sees('There are no new experiences waiting for your decision.')
})

it('the agent dreams when it is asked to, and uses what the user lets it keep', async () => {
  const { user, model } = await chat()
  // This conversation comes first because the review needs past work to look at.
  model.play(['The report lies there as a PDF.'])
  await say(user, 'Write the quarterly report for finance')
  await hears(user, 'The report lies there as a PDF.')

  await click(user, 'Growth')
  await user.sees('Automatic dreams are off')
  // The claim is looked for again at the end of the test, in what the model receives for a new
  // task.
  const experience = {
    kind: 'procedure',
    claim: 'Quarterly reports go to finance as a PDF',
    outcome: 'Reports arrive in the right form',
    conditions: [{ key: 'scope', value: 'reports' }],
    runs: [1],
  }
  // Both turns are tool calls without closing words, so there is no sentence to wait for, and the
  // test looks at the model's requests instead.
  model.play([call('learning_propose', { experiences: [experience] })], [call('learning_verify', { verified: [1] })])
  await user.press('Dream settings')
  await user.press('Review now')
  // The page looks once a minute while a dream hasn't begun, and at once when the user comes back.
  await vi.waitFor(() => expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('learning_verify'))
  // Leaving the page makes the next step a return, which spares the wait of up to a minute.
  await beginTask(user)
  await user.press('View growth →')
  // The address may change a moment after the click, so it is polled.
  await vi.waitFor(async () => expect(await user.page.evaluate('location.pathname')).toBe('/learning'))
  await user.sees('Found 1 experience worth confirming')
  await user.press('View findings')
  // The experience is only a proposal until the user takes it; the check at the end depends on
  // this step.
  await user.press('Use this experience')
  await user.sees('This experience is adopted.')

  // A new task, so the claim can't reach the model through the messages of the first conversation.
  await beginTask(user)
  model.play(['It is on its way.'])
  await say(user, 'Send the quarterly reports to finance')
  await hears(user, 'It is on its way.')
  // The answer has been heard, so the last request is the one for this sentence. The user's words
  // don't contain the claim, so it must have been added from what was adopted. It has no quotes or
  // line breaks, so it reads the same inside the JSON text.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain(experience.claim)
})

it('people make tasks by saying so or by a form, and they run by themselves in their folder', async () => {
  const { user, model } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})

  const weather = { name: 'Weather', instruction: 'Tell me the weather', cron: '0 8 * * *' }
  model.play([call('schedules_create', weather)], ['You will hear of it.'])
  await say(user, 'Every morning at eight, tell me the weather')
  // Making a schedule from the chat waits for the user's consent; the model's closing words come
  // after it.
  await user.press('Allow once')
  await hears(user, 'You will hear of it.')

  await click(user, 'Automation')
  await user.sees('Daily, 8:00')
  await user.press('Create')
  await user.fill('Automation title', 'Morning news')
  await user.fill('Add a prompt, for example: check project status every day and summarize risks', 'Write the news')
  await user.press('Result location')
  // The result gets a conversation of its own, which later shows up as unread under the task's
  // title.
  await user.press('New session')
  await user.press('Run timing')
  await user.press('Run once now')
  model.play([call('write_file', { path: 'news.md', content: 'All is well.' })], ['Written.'])
  await user.press('Create')
  // Nobody presses an approval in this run, yet the file has to appear in the default workspace.
  await vi.waitFor(async () => expect(await readFile(path.join(folder, 'news.md'), 'utf8')).toBe('All is well.'))
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual(['Morning news']))

  await beginTask(user)
  await click(user, 'Automation')
  // One task came from the chat and one from the form, and both are in the same list.
  await user.sees('2 tasks')
  await user.sees('Healthy')
})

it('what a task asks is answered in its conversation, where people write on', async () => {
  const { user, model } = await chat()
  await click(user, 'Automation')
  await user.press('Create')
  await user.fill('Automation title', 'Village news')
  await user.fill('Add a prompt, for example: check project status every day and summarize risks', 'Write the news')
  await user.press('Run timing')
  await user.press('Run once now')
  model.play([call('interaction_request', { kind: 'text_input', title: 'Whose news?' })], ['All is well.'])
  await user.press('Create')
  // Leads from the list of tasks to the conversation in which the run is waiting.
  await click(user, 'Waits for you')
  await user.fill('Whose news?', 'Ours')
  await user.press('Confirm')
  await hears(user, 'All is well.')
  // An ordinary turn: after the run has ended, its conversation goes on like any other.
  model.play(['The sun shines.'])
  await say(user, 'And the weather?')
  await hears(user, 'The sun shines.')

  // Results can go to a conversation that has a name.
  await click(user, 'Automation')
  await user.press('Create')
  await user.fill('Automation title', 'Evening news')
  await user.fill('Add a prompt, for example: check project status every day and summarize risks', 'Write on')
  await user.press('Result location')
  // No conversation is chosen by name; the result is then looked for under 'Village news'.
  await user.press('Existing session')
  await user.press('Run timing')
  await user.press('Run once now')
  model.play(['The moon shines.'])
  await user.press('Create')
  await user.sees('Write back to current session')
  await click(user, 'Village news')
  await hears(user, 'The moon shines.')

  // Whoever changes a task can have it run at once, too.
  await click(user, 'Automation')
  await click(user, 'Evening news')
  await user.press('Run timing')
  await user.press('Run once now')
  // Each run uses up its own turn, so the changed task needs a new one before it is saved.
  model.play(['The stars shine.'])
  await user.press('Save')
  await click(user, 'Village news')
  await hears(user, 'The stars shine.')
})
