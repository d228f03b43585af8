import { mkdir, rename } from 'node:fs/promises'
import path from 'node:path'
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { call } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { beginTask, click, hears, openChat, say, type Window } from '../conversation/chat-window.ts'
import { ACCOUNT, connectModel, signInByCode, signOut } from '../page/open-window.ts'
import { answerPathDialogs } from '../page/path-dialog.ts'
import { check } from '../shared-projects/shared-windows.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'

beforeAll(prepareBuild)

test('what is made in a week stays within reach, whatever happens to its folder, model and account', async ({
  skip,
}) => {
  // Without one nobody can choose a folder.
  const display = await openVirtualDisplay(onTestFinished, '1440x960')
  if (!display) return skip('Xvfb is missing')
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const disk = await temporaryFolder()
  const choose = await answerPathDialogs(disk)
  const { user, model: studio } = await openChat(await temporaryFolder(), {}, { headless: false })

  // Monday: a folder, and a report in it.
  const house = path.join(disk, 'House')
  await mkdir(house)
  await choose(house)
  await beginTask(user)
  await addFolder(user)
  await beginsIn(user, 'House')
  const report = '# Report\n\nThe numbers are in [the comparison](data/comparison.csv).'
  const write = (name: string, content: string) => call('write_file', { path: name, content })
  studio.play([write('data/comparison.csv', 'roof,price\nslate,21200'), write('report.md', report)], ['Written.'])
  await say(user, 'Compare the offers')
  await hears(user, 'Written.')
  await readReport(user)

  // Tuesday: an automation goes on with it, and has a question.
  await click(user, 'Automation')
  await user.press('Create')
  await user.fill('Automation title', 'Roof prices')
  await user.fill('Add a prompt, for example: check project status every day and summarize risks', 'Update the report')
  await user.press('Result location')
  await user.press('New session')
  await user.press('Run timing')
  await user.press('Run once now')
  studio.play([call('interaction_request', { kind: 'text_input', title: 'Which roof?' })], ['Slate it is.'])
  await user.press('Create')
  await click(user, 'Waits for you')
  await user.fill('Which roof?', 'Slate')
  await user.press('Confirm')
  await hears(user, 'Slate it is.')

  // Wednesday: the folder is shared, and what isn't part of the project waits in it.
  await click(user, 'Compare the offers')
  await user.press('Collaboration')
  await user.press('Prepare sharing')
  await check(user, 'Compare the offers')
  await user.press('Show what will be shared')
  await user.press('Share this')
  await user.sees('This workspace is shared.')
  await user.press('Close')
  await unfold(user, 'House')
  await click(user, 'Roof prices')
  await hears(user, 'Slate it is.')
  await user.sees('This folder is shared.')
  await user.press('Open project')
  await user.sees('Connected')
  await click(user, 'Compare the offers')
  studio.play([write('offer.md', 'Slate, 21200')], ['The offer is ready.'])
  await say(user, 'Write the offer')
  await user.sees('The offer is ready.')

  // Thursday: it comes back, and the agent knows what isn't there.
  await user.press('Work directory actions')
  await user.press('Collaboration')
  await user.press('Stop sharing')
  await user.sees('Members lose their access at once.')
  await user.press('Stop sharing')
  await user.sees('This workspace is no longer shared.')
  await user.press('Close')
  // The folder counts its own conversations again, in place of those of the project.
  await user.sees('House\n2')
  await click(user, 'Compare the offers')
  await hears(user, 'The offer is ready.')
  await user.press('offer.md\nIn the files kept from the project')
  await user.sees('Show the kept files')
  await user.press('Close')
  await user.press('offer.md')
  await user.sees('offer.md isn’t in this folder.')
  await user.press('Show the kept files')
  await user.sees('This workspace is no longer shared.')
  await user.press('Close')
  studio.play(['I know.'])
  await say(user, 'The project is over')
  await hears(user, 'I know.')
  expect(JSON.stringify(studio.requests.at(-1)!.body)).toContain('The sharing has ended')

  // Friday: another model. The former one hears of nothing any more.
  const attic = await createTestModelProvider({ format: 'openai', wantsKey: false })
  onTestFinished(() => attic.close())
  await disconnectModel(user)
  await connectModel(user, attic)
  const heard = studio.requests.length
  await click(user, 'Automation')
  attic.play(['Still slate.'])
  await user.press('Task actions')
  await user.press('Run now')
  await vi.waitFor(() => expect(attic.requests.length).toBeGreaterThan(0))
  await user.sees('Healthy')

  // Saturday: the folder has another name.
  const villa = path.join(disk, 'Villa')
  await rename(house, villa)
  await choose(villa)
  await user.page.evaluate(`window.dispatchEvent(new Event('focus'))`)
  await user.sees('It isn’t where it was.')
  await user.press('Find folder…')
  await user.sees('Villa')
  await click(user, 'Compare the offers')
  await readReport(user)
  await beginTask(user)
  await beginsIn(user, 'Villa')
  attic.play([call('read_file', { path: 'report.md' })], ['It is all there.'])
  await say(user, 'Is the report still there?')
  await hears(user, 'It is all there.')
  expect(JSON.stringify(attic.requests.at(-1)!.body)).toContain('The numbers are in')
  expect(studio.requests).toHaveLength(heard)

  // Sunday: somebody else signs in.
  await signOut(user)
  await signInByCode(user, 'bea@mail.test')
  await user.sees('Appears after you send your first request')
  expect(await user.page.evaluate('document.body.innerText')).not.toContain('Villa')
  await user.quit()
})

async function addFolder(user: Window) {
  await user.press('Add work directory')
  await clickFirst(user, '[role=menuitem]')
}

const clickFirst = ({ page }: Window, selector: string) =>
  vi.waitFor(async () => {
    const isDone = await page.evaluate(`(() => {
      const element = document.querySelector(${JSON.stringify(selector)})
      element?.click()
      return Boolean(element)
    })()`)
    expect(isDone, selector).toBe(true)
  })

/** A shared folder is closed until somebody opens it. */
const unfold = ({ page }: Window, name: string) =>
  vi.waitFor(async () => {
    const header = `[...document.querySelectorAll('.workspace-header__toggle')]
      .find(({ innerText }) => innerText.startsWith(${JSON.stringify(name)}))`
    await page.evaluate(`${header}.ariaExpanded === 'false' && ${header}.click()`)
    expect(await page.evaluate(`document.querySelector('.project-conversations__row') !== null`)).toBe(true)
  })

/** The folder of the next task. */
const beginsIn = ({ page }: Window, name: string) =>
  vi.waitFor(async () =>
    expect(await page.evaluate(`document.querySelector('.context-picker').innerText`)).toContain(name),
  )

async function readReport(user: Window) {
  await click(user, 'report.md')
  await click(user, 'the comparison')
  await user.sees('2 rows × 2 columns')
}

async function disconnectModel(user: Window) {
  await user.press(ACCOUNT)
  await user.press('Account settings')
  await user.press('Models & providers')
  await clickFirst(user, '.settings-shell article [aria-haspopup=menu]')
  await user.press('Disconnect')
  await user.sees('Disconnect Studio?')
  await user.press('Disconnect')
  await user.sees('Provider disconnected')
  await user.press('Back to app')
}
