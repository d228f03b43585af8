import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it, vi } from 'vitest'
import { startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { portOver } from '../agent-device/product-port.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, hears, openChat, rowsOf, say } from './chat-window.ts'

beforeAll(prepareBuild)

/** More than two windows hold: 40 messages come at first, then up to 100 at a time. */
const COUNT = 150

it('earlier messages come up to the very first, while the agent answers and after it was away', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const port = portOver({ agent: (command, payload = {}) => user.call(`agent_runtime_${command}`, payload) })
  const conversation = await startConversation(port, { title: 'Long talk' })
  // Nobody answers them, since they name no model.
  const texts = Array.from({ length: COUNT }, (_, index) => `Question ${index + 1}.`)
  for (const text of texts) await conversation.say(text)
  const questions = async () => (await rowsOf(user)).filter((row) => row.startsWith('Question '))

  await click(user, 'Long talk')
  await vi.waitFor(async () => expect(await questions()).toEqual(texts.slice(-40)))
  model.play(['I am ', hold()])
  await say(user, 'Tell me')
  await hears(user, 'I am')
  await user.press('Show earlier messages')
  await vi.waitFor(async () => expect(await questions()).toHaveLength(140))

  const { process: device } = await user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})
  process.kill(device.pid!, 'SIGKILL')
  await hears(user, 'Stopped')
  await user.press('Show earlier messages')
  await vi.waitFor(async () => expect(await questions()).toEqual(texts))
  await user.quit()
})
