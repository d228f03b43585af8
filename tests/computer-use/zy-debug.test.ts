import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import { TEST_MODEL } from '@quillstead/test-model-provider/server'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { hears, openChat, reload, say } from '../conversation/chat-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { startTestHost } from '../window-host/test-host.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { startWindowManager } from './window-manager.ts'

beforeAll(prepareBuild)

const PAGE = `<!doctype html><title>Another program</title>
  <textarea style="position: fixed; inset: 0; width: 100%; height: 100%"></textarea>`
const TEXT = 'Ünï "x\\y" 你好，世界 €'
const ENDLESS = 'a'.repeat(20_000)

/** A model that writes into the other program's window, and then doesn't find an end. */
function writer() {
  let picture = { width: 0, height: 0 }
  let window: string | undefined
  const steps = [
    () => call('computer_use_observe'),
    () => call('computer_use_observe', { window }),
    () => {
      const point = { x: picture.width / 2, y: picture.height * 0.75 }
      return call('computer_use_act', { action: 'click', point, window })
    },
    () => call('computer_use_act', { action: 'type', text: TEXT }),
  ]
  return ({ body: { messages } }: ReceivedRequest): Turn => {
    const words = JSON.stringify(messages)
    if (words.includes('Go on writing')) return [call('computer_use_act', { action: 'type', text: ENDLESS })]
    if (!words.includes('Write there')) return ['Done.']
    const [, width, height] = [...words.matchAll(/picture of (\d+) × (\d+)/g)].at(-1) ?? []
    picture = { width: Number(width), height: Number(height) }
    window ??= /\[(\d+)\][^\[]*Another program/.exec(words)?.[1]
    return [steps.shift()?.() ?? 'It stands there.']
  }
}

test('the agent writes in another program where the user has chosen the computer, until they stop it', async ({
  skip,
}) => {
  const display = await openVirtualDisplay(onTestFinished)
  if (!display) return skip('Xvfb is missing')
  // For the shell and for all that it starts.
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  if (!(await startWindowManager(process.env, onTestFinished))) return skip('openbox is missing')
  const other = await startTestHost({ '/': PAGE }, undefined, display)
  onTestFinished(other.close)
  const { page } = await other.open('quillstead://app/')
  const written = () => page.evaluate<string>('document.querySelector("textarea").value')

  const { user, model } = await openChat(await temporaryFolder(), { turns: writer() }, { headless: false })
  const { connections } = await user.call<{ connections: { connection_id: string; revision: number }[] }>(
    'model_connection_list',
    {},
  )
  const { connection_id: connectionId, revision: expectedRevision } = connections[0]!
  const seeing = { id: TEST_MODEL, vision_enabled: true }
  await user.call('model_manual_model_upsert', { connectionId, expectedRevision, model: seeing })
  await reload(user)
  const timer = setInterval(async () => {
    const text = await user.page.evaluate('document.body.innerText').catch(String)
    console.log('-----', String(text).slice(-700), JSON.stringify(model.requests.at(-1)?.body.messages.slice(-2)).slice(0, 900), JSON.stringify(model.requests.at(-1)?.body.tools ?? '').includes('computer_use'), (await written()).slice(0,50), (await written()).length)
  }, 15000)
  onTestFinished(() => clearInterval(timer))
  await say(user, 'Good morning')
  await hears(user, 'Done.')
  expect(JSON.stringify(model.requests.at(-1)!.body.tools)).not.toContain('computer_use')

  await user.press('Computer operation')
  await say(user, 'Write there')
  await user.press('Allow same action for this session')
  await hears(user, 'It stands there.')
  expect(await written()).toBe(TEXT)

  await say(user, 'Go on writing')
  await vi.waitFor(async () => expect((await written()).length).toBeGreaterThan(TEXT.length + 10))
  await user.press('Stop')
  await vi.waitFor(async () => {
    const before = await written()
    await new Promise((resolve) => setTimeout(resolve, 1000))
    expect(await written()).toBe(before)
  })
  expect((await written()).length).toBeLessThan(ENDLESS.length)
  await user.quit()
})
