/*
 * Plays automation from the user's side: a task is made by a sentence in the chat or by the form,
 * and its run then shows as a file, an unread title or words in a conversation. The model's turns
 * are laid down with `model.play` before the step that sets them off. Runs go on apart from the
 * clicks, so their results are awaited and not read at once.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import { beginTask, click, hears, openChatForAll, say, unreadTitles } from '../conversation/chat-window.ts'

const chat = openChatForAll()

it('people make tasks by saying so or by a form, and they run by themselves in their folder', async () => {
  const { user, model } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})

  const weather = { name: 'Weather', instruction: 'Tell me the weather', cron: '0 8 * * *' }
  // The first list is the turn that calls the tool, the second what the model says once the tool
  // has answered.
  model.play([call('schedules_create', weather)], ['You will hear of it.'])
  await say(user, 'Every morning at eight, tell me the weather')
  await user.press('Allow once')
  await hears(user, 'You will hear of it.')

  await click(user, 'Automation')
  // The cron text '0 8 * * *' means minute 0 of hour 8 on every day, and the page puts that into
  // words.
  await user.sees('Daily, 8:00')
  await user.press('Create')
  await user.fill('Automation title', 'Morning news')
  await user.fill('Add a prompt, for example: check project status every day and summarize risks', 'Write the news')
  await user.press('Result location')
  await user.press('New session')
  await user.press('Run timing')
  await user.press('Run once now')
  // Laid down before the form is sent, because a task that runs at once asks the model right
  // after.
  model.play([call('write_file', { path: 'news.md', content: 'All is well.' })], ['Written.'])
  await user.press('Create')
  // Reading throws until the file exists, and the wait tries again until the content fits. The
  // relative path news.md has to end up in the default workspace.
  await vi.waitFor(async () => expect(await readFile(path.join(folder, 'news.md'), 'utf8')).toBe('All is well.'))
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual(['Morning news']))

  await beginTask(user)
  await click(user, 'Automation')
  // The task from the chat and the one from the form; the one that ran once is still listed.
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
  // The run stops at the question, and the second list is played only after the answer.
  model.play([call('interaction_request', { kind: 'text_input', title: 'Whose news?' })], ['All is well.'])
  await user.press('Create')
  await click(user, 'Waits for you')
  await user.fill('Whose news?', 'Ours')
  await user.press('Confirm')
  await hears(user, 'All is well.')
  model.play(['The sun shines.'])
  await say(user, 'And the weather?')
  await hears(user, 'The sun shines.')

  // Results can go to a conversation that has a name.
  await click(user, 'Automation')
  await user.press('Create')
  await user.fill('Automation title', 'Evening news')
  await user.fill('Add a prompt, for example: check project status every day and summarize risks', 'Write on')
  await user.press('Result location')
  await user.press('Existing session')
  await user.press('Run timing')
  await user.press('Run once now')
  // The form names no conversation here; the test then finds the result under 'Village news'.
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
  // Saving starts a run just as creating does, so the turn has to be ready by then.
  model.play(['The stars shine.'])
  await user.press('Save')
  await click(user, 'Village news')
  await hears(user, 'The stars shine.')
})
