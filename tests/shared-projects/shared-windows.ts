import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { createTestModelProvider, type TestModelProvider } from '@quillstead/test-model-provider/server'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, vi } from 'vitest'
import { click, hears, say, type Window } from '../conversation/chat-window.ts'
import { copyAnnsData } from '../page/anns-data.ts'
import { openWindow, signInByCode, startCloud } from '../page/open-window.ts'
import { afterUse } from '../shell/end-of-use.ts'
import { quietPort } from '../shell/quiet-port.ts'
import { temporaryFolder } from '../shell/running-application.ts'

export interface SharedWindows {
  /** The owner. */
  ann: Window
  bea: Window
  /** The folder that Ann shares. */
  house: string
  /** All that Ann's application keeps. */
  annsFolder: string
  /** All that Bea's application keeps. */
  beasFolder: string
  model: TestModelProvider
  service: SharedService
}

/** What both sign in to. */
export interface SharedService {
  readonly port: number
  stop(): Promise<void>
  /** At the same address, with what it had, or with nothing. */
  start(options?: { isEmpty?: boolean }): Promise<void>
}

/** Ann shares a folder and its one conversation with Bea, and both have opened the project. */
export async function openSharedWindows(
  files: Record<string, string>,
  options?: Parameters<typeof openWindow>[2],
  name = 'House',
): Promise<SharedWindows> {
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  afterUse(() => model.close())
  const folder = await temporaryFolder()
  await copyAnnsData(folder, model)
  const service = await startService(path.join(folder, 'data/cloud'))
  const { port } = service
  const ann = await openWindow(folder, port, options)
  await ann.sees('New task')
  const house = path.join(folder, name)
  await beginInHouse(ann, house, files)
  model.play(['Under the mat.'])
  await say(ann, 'Where is the key?')
  await hears(ann, 'Under the mat.')

  await ann.press('Collaboration')
  await ann.press('Prepare sharing')
  await check(ann, 'Where is the key?')
  await ann.press('Show what will be shared')
  await ann.sees(Object.keys(files)[0]!)
  await ann.press('Share this')
  await ann.sees('This workspace is shared.')
  await ann.press('Close')

  await ann.press('Work directory actions')
  await ann.press('Open project')
  await ann.sees('Connected')
  await ann.press('Project settings')
  await ann.press('Members and invitations')
  const link = await createInvitation(ann)
  await ann.press('Close')

  const beasFolder = await temporaryFolder()
  const bea = await openWindow(beasFolder, port, options)
  // She follows the link before she has signed in.
  await bea.page.evaluate(`window.isOldPage = true; location.assign('/shared-projects${new URL(link).hash}')`)
  await vi.waitFor(async () => expect(await bea.page.evaluate('window.isOldPage')).toBeUndefined())
  await signInByCode(bea, 'bea@mail.test')
  await bea.press('Confirm and join')

  for (const user of [ann, bea]) {
    await click(user, 'Where is the key?')
    await shows(user, 'Under the mat.')
  }
  return { ann, bea, house, annsFolder: folder, beasFolder, model, service }
}

/** For Bea, in the open dialog of the project's members. */
export async function createInvitation(ann: Window): Promise<string> {
  await ann.fill('Email address', 'bea@mail.test')
  await ann.press('Create invitation link')
  await ann.sees('This code cannot be displayed again after closing.')
  return ann.page.evaluate<string>(`document.querySelector('[readonly]').value`)
}

async function startService(folder: string): Promise<SharedService> {
  const port = quietPort()
  let cloud = await startCloud(folder, port)
  return {
    port,
    stop: () => cloud.close(),
    async start({ isEmpty = false } = {}) {
      cloud = await startCloud(isEmpty ? await temporaryFolder() : folder, port)
    },
  }
}

/** Makes a folder of that name, and ends where a task in it begins. */
export async function beginInHouse(user: Window, house: string, files: Record<string, string>): Promise<void> {
  await mkdir(house)
  for (const [name, text] of Object.entries(files)) await writeFile(path.join(house, name), text)
  const { id } = await user.call<WorkspaceRecord>('quillstead_workspace_register', { path: house })
  await user.page.evaluate(`location.assign('/workbench/new?workspace_id=${id}')`)
  // What is written before the new page is there goes with the old one.
  await user.sees(`· ${path.basename(house).toUpperCase()}`)
}

/** Ticks the box with this label. */
export const check = ({ page }: Window, label: string) =>
  vi.waitFor(async () => {
    const boxes = `[...document.querySelectorAll('[type=checkbox]')]`
    const isThere = `({ labels }) => labels[0]?.innerText.trim() === ${JSON.stringify(label)}`
    expect(await page.evaluate(`${boxes}.find(${isThere})?.click() === undefined && ${boxes}.some(${isThere})`)).toBe(
      true,
    )
  })

/** What a shared conversation says, message by message. */
export const messagesOf = ({ page }: Window) =>
  page.evaluate<string[]>(`[...document.querySelectorAll('.shared-message')].map(({ innerText }) => innerText.trim())`)

export const shows = (user: Window, message: string) =>
  vi.waitFor(async () => expect((await messagesOf(user)).at(-1)).toContain(message))
