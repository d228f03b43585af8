/*
 * Lets an agent use the computer on a virtual display, with a scripted model in place of a real
 * one. Another program stands there with a text field; the model observes, clicks and types, and
 * the test reads the field from that program itself. Then a long wait is stopped, and the helper
 * process must be gone. The test is skipped where the display or the window manager is missing.
 */
import { readdir, readFile } from 'node:fs/promises'
import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import { TEST_MODEL } from '@quillstead/test-model-provider/server'
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { hears, openChat, reload, say } from '../conversation/chat-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { startTestHost } from '../window-host/test-host.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { startWindowManager } from './window-manager.ts'

beforeAll(prepareBuild)

/**
 * The field fills the whole page, so a click anywhere in it lands in the field.
 */
const PAGE = `<!doctype html><title>Another program</title>
  <textarea style="position: fixed; inset: 0; width: 100%; height: 100%"></textarea>`
/**
 * Accents, quotes, a backslash and Chinese characters, which no single keyboard layout types
 * directly.
 */
const TEXT = 'Ünï "x\\y" 你好，世界 €'

/** A model that writes into the other program's window, and then waits for long. */
function writer() {
  let picture = { width: 0, height: 0 }
  let window: string | undefined
  // Functions, so that each reads `picture` and `window` when its turn comes and not before they
  // are known.
  const steps = [
    () => call('computer_use_observe'),
    () => call('computer_use_observe', { window }),
    () => {
      // A picture of 1000 × 800 gives the point 500, 600.
      const point = { x: picture.width / 2, y: picture.height * 0.75 }
      return call('computer_use_act', { action: 'click', point, window })
    },
    () => call('computer_use_act', { action: 'type', text: TEXT }),
  ]
  return ({ body: { messages } }: ReceivedRequest): Turn => {
    const words = JSON.stringify(messages)
    // Asked first, because the earlier `Write there` is still among the messages by then.
    if (words.includes('Wait a minute')) return [call('computer_use_act', { action: 'wait', waitMs: 40_000 })]
    if (!words.includes('Write there')) return ['Done.']
    // The last size mentioned counts, since the newest picture is the one to click in.
    const [, width, height] = [...words.matchAll(/picture of (\d+) × (\d+)/g)].at(-1) ?? []
    picture = { width: Number(width), height: Number(height) }
    // From `[12] Another program` this takes `12`. No other bracket may stand between, so the
    // number is that of this window, and it is kept once found.
    window ??= /\[(\d+)\][^[]*Another program/.exec(words)?.[1]
    return [steps.shift()?.() ?? 'It stands there.']
  }
}

test('the agent writes in another program where the user has chosen the computer, until they stop it', async ({
  skip,
}) => {
  const display = await openVirtualDisplay(onTestFinished, '1920x1080')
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
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id: connectionId, connection_revision: expectedRevision } = providers.find(
    ({ name }) => name === 'Studio',
  )!
  const seeing = { id: TEST_MODEL, vision_enabled: true }
  await user.call('model_manual_model_upsert', { connectionId, expectedRevision, model: seeing })
  await reload(user)
  await say(user, 'Good morning')
  await hears(user, 'Done.')
  // The tools must not be offered before the user chooses computer operation.
  expect(JSON.stringify(model.requests.at(-1)!.body.tools)).not.toContain('computer_use')

  await user.press('Computer operation')
  await say(user, 'Write there')
  await user.press('Allow the whole computer for this session')
  await hears(user, 'It stands there.')
  expect(await written()).toBe(TEXT)

  await say(user, 'Wait a minute')
  await vi.waitFor(async () => expect(await helpersOn(display)).toBe(1))
  await user.press('Stop')
  // The wait would last 40 seconds, so the helper's early end comes from the stop.
  await vi.waitFor(async () => expect(await helpersOn(display)).toBe(0))
  await user.quit()
})

/** How many programs are doing something there for the agent. */
async function helpersOn(display: string): Promise<number> {
  const processes = (await readdir('/proc')).filter((name) => /^\d+$/.test(name))
  // A process may end between the listing and the reading; it then counts as empty.
  const read = (id: string, name: string) => readFile(`/proc/${id}/${name}`, 'utf8').catch(() => '')
  const found = processes.map(async (id) => {
    const isHelper = (await read(id, 'cmdline')).includes('quillstead-computer-use-helper')
    // Entries are parted by null characters and compared whole, so display `:9` isn't taken for
    // `:99`.
    return isHelper && (await read(id, 'environ')).split('\0').includes(`DISPLAY=${display}`)
  })
  return (await Promise.all(found)).filter(Boolean).length
}
