/*
 * Opens real windows for an owner and a member, has the member type into a shared file, and takes
 * away the service, the owner's computer, her access or the service's data. After each loss the
 * text has to be in the editor, be savable to disk and be found again after a reload. The helpers
 * of openDrafts share one expected text, which grows as letters are typed, so they have to be used
 * on the file that was opened there.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, reload, type Window } from '../conversation/chat-window.ts'
import { keyboardOf } from '../page/keyboard.ts'
import { openWindow, signInByCode } from '../page/open-window.ts'
import { answerPathDialogs } from '../page/path-dialog.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { createInvitation, openSharedWindows } from './shared-windows.ts'

// The windows run the built application, so the build has to be there before either test.
beforeAll(prepareBuild)

/**
 * Umlauts, an ampersand, blanks and a colon: names that have to be escaped in some places and are
 * not allowed as file names everywhere.
 */
const PROJECT = 'Angebote Müller & Söhne'
const FILE = 'Termin 14:30.md'
const SHOWN = { headless: false }

test('while the service restarts or the owner’s computer is off, a member writes on and loses nothing', async ({
  skip,
}) => {
  const windows = await openDrafts()
  if (!windows) return skip('Xvfb is missing')
  const { ann, bea, annsFolder, service, write, reads, saves, findsAgain } = windows
  // Not awaited yet: 36 letters with 60 ms after each take over two seconds, so the service stops
  // and starts while she is typing.
  const writing = write('Wir kommen um halb drei, und bringen')
  await service.stop()
  await service.start()
  await writing
  await bea.sees('Connected')
  // The caret has stayed where it was, so this continues the sentence.
  await write(' Proben mit.')
  await reads()
  await click(bea, 'Conversations and execution history')
  // A request that is written but not sent. It has to outlast the owner's absence and, further
  // down, a reload of the page.
  await bea.fill('Task request', 'Wer bezahlt die Proben?')
  await bea.page.evaluate(`document.querySelector('textarea').focus()`)

  // The process id has to be asked for through Ann's window, so before she quits. The kill gives
  // her device no time to say goodbye.
  const { pid } = (await ann.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})).process
  process.kill(pid!, 'SIGKILL')
  await ann.quit()
  await bea.sees('computer is away')
  await vi.waitFor(async () => expect(await textOf(bea)).toBe('Wer bezahlt die Proben?'))
  await click(bea, FILE)
  await reads()
  await saves()
  await findsAgain()
  await saves()
  // The unsent request is found in the list by its own words.
  await click(bea, 'Wer bezahlt die Proben?')
  await vi.waitFor(async () => expect(await textOf(bea)).toBe('Wer bezahlt die Proben?'))

  const back = await openWindow(annsFolder, service.port, SHOWN)
  await back.sees('New task')
  await vi.waitFor(async () => {
    const buttons = `[...document.querySelectorAll('button')]`
    // Tried again and again until she is connected. The button may not be there, as when the
    // connection has come back by itself, and then nothing is clicked.
    await bea.page.evaluate(`${buttons}.find(({ innerText }) => innerText === 'Reconnect')?.click()`)
    expect(await bea.page.evaluate('document.body.innerText')).toContain('Connected')
  })
  await reads()
  await back.quit()
  await bea.quit()
})

test('whoever is removed, or whose service has lost everything, finds what they wrote', async ({ skip }) => {
  const windows = await openDrafts()
  if (!windows) return skip('Xvfb is missing')
  const { ann, bea, service, write, reads, saves, findsAgain } = windows
  await write('Wer holt uns ab?')
  await ann.press('Project settings')
  await ann.press('Members and invitations')
  await ann.press('Remove member: bea')
  await bea.sees('you no longer have access')
  await reads()
  await saves()
  await findsAgain()
  const link = await createInvitation(ann)
  // Only the part after the # is taken from the link, so Bea stays on the address her window
  // already has.
  await bea.page.evaluate(`location.assign('/shared-projects${new URL(link).hash}')`)
  await bea.press('Confirm and join')
  await bea.sees('Connected')
  await reads()

  await service.stop()
  // The service comes back without its data, so both have to sign in afresh and the project is
  // unknown to it.
  await service.start({ isEmpty: true })
  for (const [user, address] of [
    [bea, 'bea@mail.test'],
    [ann, 'ann@mail.test'],
  ] as const) {
    await reload(user)
    await user.sees('Send sign-in code')
    await signInByCode(user, address)
    // Whether anybody was told that they have to depends on what noticed it first. It lies over all else until it is read.
    await user.page.evaluate(
      `[...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Sign in again')?.click()`,
    )
  }
  // She had the project open.
  await ann.sees('The service doesn’t know this project any more')
  await ann.press('Close')
  // The service can't have given her the text this time: what she reads and saves was kept on her
  // side.
  await findsAgain()
  await saves()
  await click(ann, 'Where is the key?')
  await ann.press('Open project')
  await ann.sees('The service doesn’t know this project any more')
  await ann.press('Stop sharing')
  await ann.sees('Members lose their access at once.')
  // The first press only brings up the warning; the second, on the button of the same name,
  // confirms it.
  await ann.press('Stop sharing')
  await ann.sees('Show the kept files')
  await ann.quit()
  await bea.quit()
})

/** Bea is about to write into a file of Ann's project. Null where nobody can choose a place to save it. */
async function openDrafts() {
  const display = await openVirtualDisplay(onTestFinished, '1440x960')
  if (!display) return null
  // The display has to be set before the windows are opened, or they would look for another one.
  // The same goes for the answers to the path dialogs.
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const disk = await temporaryFolder()
  const choose = await answerPathDialogs(disk)
  const windows = await openSharedWindows({ [FILE]: 'Offen' }, SHOWN, PROJECT)
  const { bea } = windows
  const keyboard = keyboardOf(bea.page)
  await click(bea, 'Project files')
  await bea.press('Edit project files')
  await click(bea, FILE)
  await vi.waitFor(async () => expect(await textOf(bea)).toBe('Offen'))
  await bea.page.evaluate(`document.querySelector('.cm-content').focus()`)
  // All of the old text is selected, so the first letter typed replaces "Offen". That is why the
  // expected text starts out empty.
  await keyboard.press('a', { control: true })

  let text = ''
  let saved = 0
  // Compares with the text expected at the time of the call. What the editor shows is trimmed, so
  // a text that ends in a blank would never match.
  const reads = () => vi.waitFor(async () => expect(await textOf(bea)).toBe(text))
  return {
    ...windows,
    reads,
    /** Letter by letter, where the caret is. */
    async write(words: string) {
      // Added before the letters are typed: whoever reads meanwhile waits until the last one is
      // there.
      text += words
      for (const letter of words) {
        await keyboard.type(letter)
        await new Promise((resolve) => setTimeout(resolve, 60))
      }
    },
    async saves() {
      // Each save gets a file of its own, 0.md, then 1.md, so an earlier one with the same text
      // can't pass for it.
      const target = path.join(disk, `${saved++}.md`)
      await choose(target)
      await bea.press('Save to my computer')
      // Reading fails until the file exists, which counts as one more try.
      await vi.waitFor(async () => expect(await readFile(target, 'utf8')).toBe(text))
    },
    /** From elsewhere, after a new start of the page. */
    async findsAgain() {
      // Whoever closes the page before all is kept is asked, and nobody would answer.
      const asksNobody = `dispatchEvent(new Event('beforeunload', { cancelable: true }))`
      // dispatchEvent returns false when a listener cancels the event. True therefore means that
      // the page would now close without a question.
      await vi.waitFor(async () => expect(await bea.page.evaluate(asksNobody)).toBe(true))
      await reload(bea)
      await bea.page.evaluate(`location.assign('/projects?tab=shared')`)
      await bea.sees('Join a project')
      await bea.press('Open project')
      await reads()
    },
  }
}

/** Of the file that is open. */
const textOf = ({ page }: Window) =>
  page.evaluate<string | undefined>(`document.querySelector('.cm-content')?.innerText.trim()`)
