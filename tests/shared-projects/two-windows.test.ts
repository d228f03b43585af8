import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { hold } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, connectModel, hears, say, type Window } from '../conversation/chat-window.ts'
import { openWindow, signInByCode, startCloud } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

/** What a shared conversation says, message by message. */
const messagesOf = ({ page }: Window) =>
  page.evaluate<string[]>(`[...document.querySelectorAll('.shared-message')].map(({ innerText }) => innerText.trim())`)

/** Ticks the box with this label. */
const check = ({ page }: Window, label: string) =>
  vi.waitFor(async () => {
    const boxes = `[...document.querySelectorAll('[type=checkbox]')]`
    const isThere = `({ labels }) => labels[0]?.innerText.trim() === ${JSON.stringify(label)}`
    expect(await page.evaluate(`${boxes}.find(${isThere})?.click() === undefined && ${boxes}.some(${isThere})`)).toBe(
      true,
    )
  })

const shows = (user: Window, message: string) =>
  vi.waitFor(async () => expect((await messagesOf(user)).at(-1)).toContain(message))

test('two people work on a folder, each in a window of their own', async () => {
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  onTestFinished(() => model.close())
  const { port } = await startCloud(await temporaryFolder())

  const folder = await temporaryFolder()
  const ann = await openWindow(folder, port)
  await signInByCode(ann)
  await connectModel(ann, model)
  const house = path.join(folder, 'House')
  await mkdir(house)
  await writeFile(path.join(house, 'rooms.txt'), 'Kitchen')
  const { id } = await ann.call<WorkspaceRecord>('quillstead_workspace_register', { path: house })
  await ann.page.evaluate(`location.assign('/workbench/new?workspace_id=${id}')`)
  model.play(['Under the mat.'])
  await say(ann, 'Where is the key?')
  await hears(ann, 'Under the mat.')

  await ann.press('Collaboration')
  await ann.press('Prepare sharing')
  await check(ann, 'Where is the key?')
  await ann.press('Show what will be shared')
  await ann.sees('rooms.txt')
  await ann.press('Share this')
  await ann.sees('This workspace is shared.')
  await ann.press('Close')

  await ann.press('Work directory actions')
  await ann.press('Open project')
  await ann.sees('Connected')
  await ann.press('Project settings')
  await ann.press('Members and invitations')
  await ann.fill('Email address', 'bea@mail.test')
  await ann.press('Create invitation link')
  await ann.sees('This code cannot be displayed again after closing.')
  const link = await ann.page.evaluate<string>(`document.querySelector('[readonly]').value`)
  await ann.press('Close')

  const bea = await openWindow(await temporaryFolder(), port)
  await signInByCode(bea, 'bea@mail.test')
  await click(bea, 'Projects')
  await bea.press('Join a project')
  await bea.fill('Invitation link or code', link)
  await bea.press('Preview invitation')
  await bea.press('Confirm and join')

  for (const user of [ann, bea]) {
    await click(user, 'Where is the key?')
    await shows(user, 'Under the mat.')
  }
  model.play(['Mind ', hold(), 'the step.'])
  await say(bea, 'May I go in?')
  for (const user of [ann, bea]) await shows(user, 'Mind')
  model.release()
  for (const user of [ann, bea]) await shows(user, 'Mind the step.')

  model.play(['Let me ', hold(), 'see.'])
  await say(bea, 'Is somebody there?')
  await shows(ann, 'Let me')
  await ann.press('Stop')
  for (const user of [ann, bea]) await user.sees('Cancelled')

  await bea.quit()
  await ann.quit()
})
