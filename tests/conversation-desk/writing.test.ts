import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { hears, openChat, pasteFile, reload, rowsOf, say, type Window } from '../conversation/chat-window.ts'
import { openWindow, signInByCode } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

/** What stands in the composer, and whether the next key goes there. */
function writtenIn({ page }: Window): Promise<[string, boolean]> {
  return page.evaluate(`(({ value }) => [value, document.activeElement.value === value])(
    document.querySelector('.conversation-composer textarea'))`)
}

function filesOf({ page }: Window): Promise<string[]> {
  return page.evaluate(`[...document.querySelectorAll('[data-attachment-status]')]
    .map(({ dataset }) => dataset.attachmentStatus)`)
}

it('what is written while a conversation is being made goes on in it, with the files of a paste', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  model.play(['Hello ', hold(), 'Ann.'])
  await say(user, 'Good morning')
  await user.fill('Task request', 'Count these')
  await hears(user, 'Hello')
  expect(await writtenIn(user)).toEqual(['Count these', true])
  await pasteFile(user, 'roof.png', '', 'image/png')
  await user.sees('The current model does not support images.')
  await pasteFile(user, 'slates.txt', 'Seven grey slates')
  await vi.waitFor(async () => expect(await filesOf(user)).toEqual(['ready']))
  await reload(user)
  await user.sees('slates.txt')
  await vi.waitFor(async () => expect(await writtenIn(user)).toEqual(['Count these', true]))
  model.release()
  await hears(user, 'Hello Ann.')

  model.play(['Seven.'])
  await user.press('Send')
  await hears(user, 'Seven.')
  expect(JSON.stringify(model.requests.at(-1))).toContain('Seven grey slates')
  expect((await rowsOf(user)).at(-2)).toContain('Count these')
  expect(await writtenIn(user)).toEqual(['', true])
  await user.quit()
})

it('whoever has no model yet learns how to get one, and keeps what they have written', async () => {
  const user = await openWindow(await temporaryFolder())
  await signInByCode(user)
  await user.fill('Task request', 'Good morning')
  await user.sees('Your assistant needs a model to think with.')
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  onTestFinished(() => model.close())
  await user.press('Connect a model')
  await user.press('Add Custom Endpoint')
  await user.fill('Connection name', 'Studio')
  await user.fill('Base URL', model.baseUrl)
  await user.press('Save and validate')
  await user.sees('1 configured, ')
  await user.press('Back to app')
  model.play(['Hello Ann.'])
  await user.press('Send')
  await hears(user, 'Hello Ann.')
  expect((await rowsOf(user))[0]).toContain('Good morning')
  await user.quit()
})
