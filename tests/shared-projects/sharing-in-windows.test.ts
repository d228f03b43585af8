/*
 * Drives two windows through lending, copying and sharing, and then through taking each of them
 * back. The agent reads the folder that Bea lends and overwrites a file of the shared project;
 * after that the loan, Bea's copy and the sharing itself are ended, and Ann shares anew. The steps
 * build on each other, so their order can't be changed freely. The helpers at the end press
 * through the dialogs and wait for the words that confirm the result. Ann's folder must come out
 * of it with its one file unchanged.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { beginTask, click, hears, say, type Window } from '../conversation/chat-window.ts'
import { answerPathDialogs } from '../page/path-dialog.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { check, openSharedWindows, shows } from './shared-windows.ts'

beforeAll(prepareBuild)

test('what is lent, copied and shared can be taken back, and the owner’s folder stays as it was', async ({ skip }) => {
  // Without one nobody can choose a folder.
  const display = await openVirtualDisplay(onTestFinished, '1440x960')
  if (!display) return skip('Xvfb is missing')
  // The variables have to be set before the windows open, since a process gets its environment
  // when it starts.
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const files = await temporaryFolder()
  const choose = await answerPathDialogs(files)
  const { ann, bea, house, model } = await openSharedWindows({ 'rooms.txt': 'Kitchen' }, { headless: false })

  const seeds = path.join(files, 'Seeds')
  await mkdir(seeds)
  await writeFile(path.join(seeds, 'spring.txt'), 'Peas and beans')
  // The path is laid ready before `lendFolder` presses the button that asks for it.
  await choose(seeds)
  await lendFolder(bea)
  const reading = [
    call('list_lent_files'),
    call('read_lent_file', { path: 'Seeds/spring.txt' }),
    call('read_file', { path: 'rooms.txt' }),
  ]
  // Three turns: the first makes three reading calls at once, the second overwrites the project's
  // file, and the third is the answer that Ann's window waits for.
  model.play(reading, [call('write_file', { path: 'rooms.txt', content: 'Garden' })], ['Peas it is.'])
  await say(bea, 'What shall we sow?')
  await shows(ann, 'Peas it is.')
  // The last request carries what came before it, results of the calls included. It therefore
  // shows what the model was told of the lent folder and of the text in its file.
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
  // Nothing is pressed in Bea's window for this: it has to learn by itself that the sharing has
  // ended.
  await bea.sees('This project isn’t shared any more.')
  const archive = path.join(files, 'last.tar')
  await choose(archive)
  await ann.press('Show the kept files')
  await ann.press('Export project files')
  await ann.sees('The project files are exported.')
  // A plain tar archive holds its files uncompressed, so their text can be found by reading it as
  // a string. The kept project has 'Garden', as the agent wrote it.
  expect(await readFile(archive, 'utf8')).toContain('Garden')
  await ann.press('Close')
  // The agent's change went to the shared project. Here the folder must have gained no file, and
  // its text must still be the one from before the sharing.
  expect(await readdir(house)).toEqual(['rooms.txt'])
  expect(await readFile(path.join(house, 'rooms.txt'), 'utf8')).toBe('Kitchen')

  await click(ann, 'Where is the key?')
  await hears(ann, 'Peas it is.')
  await ann.press('Collaboration')
  await ann.press('Share again')
  await ann.sees('A new project begins with your folder as it is now.')
  await ann.press('Share again')
  await ann.press('Prepare sharing')
  await ann.press('Show what will be shared')
  await ann.press('Share this')
  await ann.sees('This workspace is shared.')
  await ann.press('Close')
  // Whoever wants to begin something there is led to the project.
  await beginTask(ann)
  await ann.press('Open project')
  await ann.sees('Connected')
  await bea.quit()
  await ann.quit()
})

async function lendFolder(user: Window) {
  await user.press('Project settings')
  await user.press('Shared files and tools')
  await user.press('Resource scope')
  await click(user, 'Entire directory')
  await user.press('Choose resource and review')
  await user.sees('Seeds')
  // The script fails if the dialog has no box yet, so the name of the folder is awaited first.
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
  // Waiting for this keeps `removeCopy` from beginning while the copy is still being made.
  await user.sees('Synced')
}

async function removeCopy(user: Window) {
  await user.press("Open bea's user profile")
  await user.press('Account settings')
  await user.press('Advanced')
  await user.press('Show copies')
  await user.sees('Project House')
  await user.press('Drafts and removal')
  await user.press('Check what is left')
  // `check` compares the whole label after trimming, so this text has to match the dialog's word
  // for word.
  await check(
    user,
    'End this device’s consent and remove the files of this copy. Other connections under the same consent stop too; taking part again needs a new consent.',
  )
  await user.press('End consent and remove copy')
  await user.sees('All project files of this copy are removed.')
  await user.press('Back to app')
}
