/*
 * Plays a conversation in the real window with a scripted model: the agent drafts a skill and
 * improves it, the user installs it from the panel, and a new task picks it by name. What the
 * model was sent is read from its last request, which shows whether the skill reached it.
 */
import { call } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { beginTask, click, hears, openChat, rowsOf, say } from '../conversation/chat-window.ts'
import { keyboardOf } from '../page/keyboard.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { skillText } from './device-skills.ts'

beforeAll(prepareBuild)

it('the agent writes a skill, the user installs it beside the conversation, and the next message asks for it', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const files = [
    { path: 'SKILL.md', content: skillText('quotes') },
    { path: 'scripts/sum.py', content: 'print(1)' },
  ]
  model.play([call('create_skill_package_preview', { files })], ['It is ready.'])
  await say(user, 'Write a skill that compares quotes')
  await hears(user, 'It is ready.')
  // A draft isn't offered to the agent as a skill, so its reference is nowhere in the request.
  expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('quotes@1')

  // The result of the tool is JSON inside JSON, so `\W+` skips the escaped quotes and the colon
  // before the id of 36 characters.
  const [, preview_id] = /preview_id\W+([\da-f-]{36})/.exec(JSON.stringify(model.requests.at(-1)?.body)) ?? []
  model.play([call('update_skill_package_preview', { preview_id, files })], ['It is better.'])
  await say(user, 'Make it better')
  await hears(user, 'It is better.')
  await hears(user, 'Files of the skill')
  // Creating and updating concern the same draft and share one row.
  expect((await rowsOf(user)).filter((row) => row.includes('Files of the skill'))).toHaveLength(1)

  await click(user, 'Files of the skill')
  await user.sees('Read everything first.')
  await user.sees('Ready to save or install')
  await user.press('Install')
  await user.sees('Installed')

  await beginTask(user)
  const { press } = keyboardOf(user.page)
  await user.fill('Task request', '@quo')
  await user.sees('Knows all about quotes')
  await press('Enter')
  model.play(['Nordlund is the best value.'])
  await say(user, 'Which quote is the best value?')
  await hears(user, 'Nordlund is the best value.')
  // This sentence stands in the instructions of the skill, so picking it brought them to the
  // model.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Read everything first.')
})
