import { cp, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { createTestModelProvider, type TestModelProvider } from '@quillstead/test-model-provider/server'
import { expect, vi } from 'vitest'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { withSetupLock } from '../../scripts/setup/setup-lock.mjs'
import { processesOf, temporaryFolder } from '../shell/running-application.ts'
import { connectModel, openWindow, signInByCode } from './open-window.ts'

const ANNS_DATA = path.join(ROOT, '.cache/anns-data')
const DAY_MS = 24 * 60 * 60 * 1000
/** What every page begins with, its texts, the first screen, and what reads a conversation. */
const PAGE_SCRIPTS = 4
const LARGE_CODE_BYTES = 100_000

/**
 * Has the application begin in this folder as if Ann had signed in and connected the model the last time. She does so by
 * hand once a day, and everybody gets a copy. Its cloud service lies in `data/cloud`.
 */
export async function copyAnnsData(folder: string, model?: Pick<TestModelProvider, 'baseUrl'>): Promise<void> {
  if (!(await isFresh())) {
    await withSetupLock(async () => {
      if (!(await isFresh())) await makeAnnsData()
    })
  }
  const data = path.join(folder, 'data')
  await cp(ANNS_DATA, data, { recursive: true })
  if (!model) return
  const connections = path.join(data, 'model-connections.json')
  const text = await readFile(connections, 'utf8')
  await writeFile(connections, text.replace(/(?<="base_url": )".+"/, JSON.stringify(model.baseUrl)))
}

async function isFresh(): Promise<boolean> {
  const made = await stat(ANNS_DATA).catch(() => null)
  return made !== null && Date.now() - made.mtimeMs < DAY_MS
}

async function makeAnnsData(): Promise<void> {
  const folder = await temporaryFolder()
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  const user = await openWindow(folder)
  await signInByCode(user)
  await connectModel(user, model)
  await forgetWorkspace(user)
  await user.hasStored()
  await user.quit()
  await model.close()
  await vi.waitFor(() => expect(processesOf(folder)).toEqual([]))

  const data = path.join(folder, 'data')
  await haveCodeKept(folder, path.join(data, 'page-engine/Default/Code Cache/js'))
  const state = new DatabaseSync(path.join(data, 'quillstead-state.db'))
  state.exec('DELETE FROM workspaces')
  state.close()
  await rm(ANNS_DATA, { recursive: true, force: true })
  await cp(data, `${ANNS_DATA}.part`, { recursive: true })
  await rename(`${ANNS_DATA}.part`, ANNS_DATA)
}

/** At the second start the engine keeps the compiled code of the page, which nobody has to compile any more then. */
async function haveCodeKept(folder: string, codeFolder: string): Promise<void> {
  const user = await openWindow(folder)
  await vi.waitFor(async () => {
    const files = await readdir(codeFolder, { withFileTypes: true })
    const sizes = await Promise.all(
      files.filter((file) => file.isFile()).map(async ({ name }) => (await stat(path.join(codeFolder, name))).size),
    )
    expect(sizes.filter((size) => size > LARGE_CODE_BYTES).length).toBeGreaterThanOrEqual(PAGE_SCRIPTS)
  })
  await user.quit()
  await vi.waitFor(() => expect(processesOf(folder)).toEqual([]))
}

/** The default one lies elsewhere for everybody who gets a copy. */
function forgetWorkspace({ page }: Awaited<ReturnType<typeof openWindow>>): Promise<void> {
  return vi.waitFor(async () => {
    const isForgotten = await page.evaluate<boolean>(`(() => {
      const key = Object.keys(localStorage).find((key) => key.startsWith('quillstead.workspaces.'))
      if (!key || !JSON.parse(localStorage.getItem(key)).last) return false
      localStorage.removeItem(key)
      return true
    })()`)
    expect(isForgotten).toBe(true)
  })
}
