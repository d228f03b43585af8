import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { beginTask, click, hears, reload, say, type Window } from '../conversation/chat-window.ts'
import { keyboardOf } from '../page/keyboard.ts'
import { openWindow, signInByCode } from '../page/open-window.ts'
import { answerPathDialogs } from '../page/path-dialog.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { check, createInvitation, openSharedWindows, shows } from './shared-windows.ts'

const PROJECT = 'Angebote Müller & Söhne'
const FILE = 'Termin 14:30.md'
const SHOWN = { headless: false }

/** Each test begins with both in the project. Null without a display, where nobody can choose a folder or a file. */
const windows = forAllTests(async () => {
  const display = await openVirtualDisplay(afterUse, '1440x960')
  if (!display) return null
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  await prepareBuild()
  const disk = await temporaryFolder()
  const choose = await answerPathDialogs(disk)
  const opened = await openSharedWindows({ [FILE]: 'Offen', 'rooms.txt': 'Kitchen' }, SHOWN, PROJECT)
  return { ...opened, disk, choose }
})

type Opened = NonNullable<ReturnType<typeof windows>>

test('what is lent, copied and shared can be taken back, and the owner’s folder stays as it was', async ({ skip }) => {
  const opened = windows()
  if (!opened) return skip('Xvfb is missing')
  const { ann, bea, house, model, disk, choose } = opened
  const seeds = path.join(disk, 'Seeds')
  await mkdir(seeds)
  await writeFile(path.join(seeds, 'spring.txt'), 'Peas and beans')
  await choose(seeds)
  await lendFolder(bea)
  const reading = [
    call('list_lent_files'),
    call('read_lent_file', { path: 'Seeds/spring.txt' }),
    call('read_file', { path: 'rooms.txt' }),
  ]
  model.play(reading, [call('write_file', { path: 'rooms.txt', content: 'Garden' })], ['Peas it is.'])
  await say(bea, 'What shall we sow?')
  await shows(ann, 'Peas it is.')
  const told = JSON.stringify(model.requests.at(-1)!.body.messages)
  for (const words of ['Seeds/ (lent by bea)', 'Peas and beans']) expect(told).toContain(words)

  await bea.press('Project settings')
  await bea.press('Shared files and tools')
  await bea.press('Authorization history')
  await bea.press('Revoke access')
  await bea.sees('Revoked')
  await bea.press('Close')
  await keepCopy(bea)
  await removeCopy(bea)

  await ann.press('Work directory actions')
  await ann.press('Collaboration')
  await ann.press('Stop sharing')
  await ann.sees('Members lose their access at once.')
  await ann.press('Stop sharing')
  await bea.sees('This project isn’t shared any more.')
  const archive = path.join(disk, 'last.tar')
  await choose(archive)
  await ann.press('Show the kept files')
  await ann.press('Export project files')
  await ann.sees('The project files are exported.')
  expect(await readFile(archive, 'utf8')).toContain('Garden')
  await ann.press('Close')
  expect(await readdir(house)).toEqual([FILE, 'rooms.txt'])
  expect(await readFile(path.join(house, 'rooms.txt'), 'utf8')).toBe('Kitchen')

  await click(ann, 'Where is the key?')
  await hears(ann, 'Peas it is.')
  await ann.press('Collaboration')
  await ann.press('Share again')
  await ann.sees('A new project begins with your folder as it is now.')
  await ann.press('Share again')
  await ann.press('Prepare sharing')
  await check(ann, 'Where is the key?')
  await ann.press('Show what will be shared')
  await ann.press('Share this')
  await ann.sees('This workspace is shared.')
  await ann.press('Close')
  // Whoever wants to begin something there is led to the project.
  await beginTask(ann)
  await ann.press('Open project')
  await ann.sees('Connected')
  await ann.press('Project settings')
  await ann.press('Members and invitations')
  await inviteAgain(opened)
  await click(bea, 'Where is the key?')
  await shows(bea, 'Peas it is.')
})

test('whoever is removed finds what they wrote, also when they are back', async ({ skip }) => {
  const opened = windows()
  if (!opened) return skip('Xvfb is missing')
  const { ann, bea } = opened
  const { write, reads, saves, findsAgain } = await openDraft(opened)
  await write('Wer holt uns ab?')
  await ann.press('Project settings')
  await ann.press('Members and invitations')
  await ann.press('Remove member: bea')
  await bea.sees('you no longer have access')
  await reads()
  await saves()
  await findsAgain()
  await inviteAgain(opened)
  await reads()
})

test('whatever happens to the service and the owner’s computer, a member writes on and loses nothing', async ({
  skip,
}) => {
  const opened = windows()
  if (!opened) return skip('Xvfb is missing')
  const { ann, bea, annsFolder, service } = opened
  const { write, reads, saves, findsAgain } = await openDraft(opened)
  const writing = write('Wir kommen um halb drei, und bringen')
  await service.stop()
  await service.start()
  await writing
  await bea.sees('Connected')
  await write(' Proben mit.')
  await reads()
  await click(bea, 'Conversations and execution history')
  await click(bea, 'Where is the key?')
  await bea.fill('Task request', 'Wer bezahlt die Proben?')
  await bea.page.evaluate(`document.querySelector('textarea').focus()`)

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
  await click(bea, 'Wer bezahlt die Proben?')
  await vi.waitFor(async () => expect(await textOf(bea)).toBe('Wer bezahlt die Proben?'))

  const back = await openWindow(annsFolder, service.port, SHOWN)
  await back.sees('New task')
  await vi.waitFor(async () => {
    const buttons = `[...document.querySelectorAll('button')]`
    await bea.page.evaluate(`${buttons}.find(({ innerText }) => innerText === 'Reconnect')?.click()`)
    expect(await bea.page.evaluate('document.body.innerText')).toContain('Connected')
  })
  await reads()

  await click(back, 'Where is the key?')
  await back.press('Open project')
  await back.sees('Connected')
  // It has lost everything.
  await service.stop()
  await service.start({ isEmpty: true })
  for (const [user, address] of [
    [bea, 'bea@mail.test'],
    [back, 'ann@mail.test'],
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
  await back.sees('The service doesn’t know this project any more')
  await back.press('Close')
  await findsAgain()
  await saves()
  await click(back, 'Where is the key?')
  await back.press('Open project')
  await back.sees('The service doesn’t know this project any more')
  await back.press('Stop sharing')
  await back.sees('Members lose their access at once.')
  await back.press('Stop sharing')
  await back.sees('Show the kept files')
  await back.quit()
  await bea.quit()
})

/** From the open dialog of the project's members, which Bea joins once more. */
async function inviteAgain({ ann, bea }: Opened) {
  const link = await createInvitation(ann)
  await ann.press('Close')
  await bea.page.evaluate(`location.assign('/shared-projects${new URL(link).hash}')`)
  await bea.press('Confirm and join')
  await bea.sees('Connected')
}

async function lendFolder(user: Window) {
  await user.press('Project settings')
  await user.press('Shared files and tools')
  await user.press('Resource scope')
  await click(user, 'Entire directory')
  await user.press('Choose resource and review')
  await user.sees('Seeds')
  await user.page.evaluate(`document.querySelector('[role=dialog] [type=checkbox]').click()`)
  await user.press('Confirm access')
  await user.sees('Confirmed')
  await user.press('Close')
}

async function keepCopy(user: Window) {
  await click(user, 'Project files')
  await user.press('Edit project files')
  await user.press('Authorize this device')
  await user.press('Review consent')
  await user.press('Confirm consent')
  await user.press('Close')
  await user.sees('Synced')
}

async function removeCopy(user: Window) {
  await user.press("Open bea's user profile")
  await user.press('Account settings')
  await user.press('Advanced')
  await user.press('Show copies')
  await user.sees(`Project ${PROJECT}`)
  await user.press('Drafts and removal')
  await user.press('Check what is left')
  await check(
    user,
    'End this device’s consent and remove the files of this copy. Other connections under the same consent stop too; taking part again needs a new consent.',
  )
  await user.press('End consent and remove copy')
  await user.sees('All project files of this copy are removed.')
  await user.press('Back to app')
}

/** Bea is about to write into a file of Ann's project. */
async function openDraft({ bea, disk, choose }: Opened) {
  const keyboard = keyboardOf(bea.page)
  await click(bea, 'Conversations and execution history')
  await click(bea, 'Project files')
  await bea.press('Edit project files')
  await click(bea, FILE)
  await vi.waitFor(async () => expect(await textOf(bea)).toBeTruthy())
  await bea.page.evaluate(`document.querySelector('.cm-content').focus()`)
  await keyboard.press('a', { control: true })

  let text = ''
  const reads = () => vi.waitFor(async () => expect(await textOf(bea)).toBe(text))
  return {
    reads,
    /** Letter by letter, where the caret is. */
    async write(words: string) {
      text += words
      for (const letter of words) {
        await keyboard.type(letter)
        await new Promise((resolve) => setTimeout(resolve, 60))
      }
    },
    async saves() {
      const target = path.join(disk, `${randomUUID()}.md`)
      await choose(target)
      await bea.press('Save to my computer')
      await vi.waitFor(async () => expect(await readFile(target, 'utf8')).toBe(text))
    },
    /** From elsewhere, after a new start of the page. */
    async findsAgain() {
      // Whoever closes the page before all is kept is asked, and nobody would answer.
      const asksNobody = `dispatchEvent(new Event('beforeunload', { cancelable: true }))`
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
