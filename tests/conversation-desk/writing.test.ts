import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { hears, rowsOf } from '../conversation/chat-window.ts'
import { openWindow, signInByCode } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

it('whoever has no model yet learns how to get one, and keeps what they have written', async () => {
  const user = await openWindow(await temporaryFolder())
  await signInByCode(user)
  await user.fill('Task request', 'Good morning')
  await user.sees('Your assistant needs a model to think with.')
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  onTestFinished(() => model.close())
  await user.press('Connect a model')
  await user.press('Add Custom Endpoint')
  await user.fill('Base URL', model.baseUrl)
  await user.press('Save and validate')
  // That leads back to the message.
  const isWriting = `document.activeElement.ariaLabel === 'Task request' && !document.querySelector('[role=dialog]')`
  await vi.waitFor(async () => expect(await user.page.evaluate(isWriting)).toBe(true))
  model.play(['Hello Ann.'])
  await user.press('Send')
  await hears(user, 'Hello Ann.')
  expect((await rowsOf(user))[0]).toContain('Good morning')
  await user.quit()
})
