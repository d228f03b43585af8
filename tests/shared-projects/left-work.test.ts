import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, reload, type Window } from '../conversation/chat-window.ts'
import { keyboardOf } from '../page/keyboard.ts'
import { openWindow } from '../page/open-window.ts'
import { answerPathDialogs } from '../page/path-dialog.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { openSharedWindows } from './shared-windows.ts'

beforeAll(prepareBuild)

const PROJECT = 'Angebote Müller & Söhne'
const FILE = 'Termin 14:30.md'
const SHOWN = { headless: false }

test('whatever is away, all that a member writes can be read, saved, and found again', async ({ skip }) => {
  // Without one nobody can choose where to save.
  const display = await openVirtualDisplay(onTestFinished, '1440x960')
  if (!display) return skip('Xvfb is missing')
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const disk = await temporaryFolder()
  const choose = await answerPathDialogs(disk)
  const { ann, bea, annsFolder, service } = await openSharedWindows({ [FILE]: 'Offen' }, SHOWN, PROJECT)
  const keyboard = keyboardOf(bea.page)
  let text = ''
  /** In the place where the caret is. */
  async function write(words: string) {
    text += words
    for (const letter of words) {
      await keyboard.type(letter)
      await new Promise((resolve) => setTimeout(resolve, 60))
    }
  }
  const reads = () => vi.waitFor(async () => expect(await textOf(bea)).toBe(text))
  async function saves() {
    const target = path.join(disk, `saved ${text.length}.md`)
    await choose(target)
    await bea.press('Save to my computer')
    await vi.waitFor(async () => expect(await readFile(target, 'utf8')).toBe(text))
  }
  /** From anywhere, and after a new start of the page. */
  async function findsAgain() {
    await reload(bea)
    await bea.page.evaluate(`location.assign('/projects?tab=shared')`)
    await bea.sees('Join a project')
    await bea.press('Open project')
    await reads()
  }

  await click(bea, 'Project files')
  await bea.press('Edit project files')
  await click(bea, FILE)
  await vi.waitFor(async () => expect(await textOf(bea)).toBe('Offen'))
  await bea.page.evaluate(`document.querySelector('.cm-content').focus()`)
  await keyboard.press('a', { control: true })

  const writing = write('Wir kommen um halb drei, und bringen')
  await service.stop()
  await service.start()
  await writing
  await bea.sees('Connected')
  await write(' Proben mit.')
  await reads()

  const { pid } = (await ann.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})).process
  process.kill(pid!, 'SIGKILL')
  await ann.quit()
  await write(' Wer holt uns')
  await bea.sees('computer is away')
  await reads()
  await saves()
  await write(' ab?')
  await findsAgain()
  await saves()

  const back = await openWindow(annsFolder, service.port, SHOWN)
  await back.sees('New task')
  await vi.waitFor(async () => {
    await bea.page.evaluate(
      `[...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Reconnect')?.click()`,
    )
    expect(await bea.page.evaluate('document.body.innerText')).toContain('Connected')
  })
  await reads()
  await back.quit()
  await bea.quit()
})

/** Of the file that is open. */
const textOf = ({ page }: Window) =>
  page.evaluate<string | undefined>(`document.querySelector('.cm-content')?.innerText.trim()`)
