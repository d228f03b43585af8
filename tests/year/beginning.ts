/*
 * Starts a cloud service and the built application, then clicks through sign-in, the model's
 * connection and the folders, so that all of it is left in the data folder. The cloud comes first,
 * because the application is told its port through the environment and the code it would mail is
 * caught for the sign-in form. At the end the application quits before the services it talks to.
 */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { createTestModelProvider, type TestModelProvider } from '@quillstead/test-model-provider/server'
import type { Page } from 'playwright-core'
import { createCloud } from '../../platform/cloud/server.ts'
import { PAGE_ORIGIN } from '../../platform/window-host/page-origin.ts'
import { dataOf, startDriven } from './driven-application.ts'

/** Ann signs in there for the first time, connects a model and adds her folders. Without `model` it is gone afterwards. */
export async function begin(
  folder: string,
  workspaces: readonly string[],
  env: NodeJS.ProcessEnv,
  model?: Pick<TestModelProvider, 'baseUrl'>,
): Promise<void> {
  let code = ''
  const dir = path.join(dataOf(folder), 'cloud')
  await mkdir(dir, { recursive: true, mode: 0o700 })
  const cloud = await createCloud({
    dir,
    pageOrigins: [PAGE_ORIGIN],
    version: '1.0.0',
    deliver: (mail) => void (code = mail.code),
    log: console,
  })
  // Either `model` or `passing` is there, never both, so the base URL below always has a source.
  const passing = model ? null : await createTestModelProvider({ format: 'openai', wantsKey: false })
  const application = await startDriven(folder, { ...env, QUILLSTEAD_LOCAL_CLOUD: String(cloud.port) })
  try {
    const page = await application.page()
    await page.getByRole('textbox', { name: 'Email' }).fill('ann@mail.test')
    await press(page, 'Send sign-in code')
    await page.getByRole('textbox', { name: 'Sign-in code' }).fill(code)
    await press(page, 'Continue')
    // Its pages come one after the other, and the menu would close with the first.
    await page.getByText('Appears after you send your first request').waitFor()
    await press(page, "Open ann's user profile")
    await press(page, 'Account settings')
    await press(page, 'Models & providers')
    await press(page, 'Add Custom Endpoint')
    await press(page, 'More options')
    await page.getByRole('textbox', { name: 'Connection name' }).fill('Studio')
    await page.getByRole('textbox', { name: 'Base URL' }).fill((model ?? passing)!.baseUrl)
    await press(page, 'Save and validate')
    await page.getByText('1 configured, ').waitFor()
    await press(page, 'Back to app')
    for (const workspace of workspaces) await addWorkspace(page, workspace)
  } finally {
    await application.quit()
    await cloud.close()
    await passing?.close()
  }
}

/**
 * Several buttons can share a name, and the last in the document is taken. Without `exact`, a part
 * of a longer name would match too.
 */
const press = (page: Page, name: string): Promise<void> =>
  page.getByRole('button', { name, exact: true }).last().click()

function addWorkspace(page: Page, workspace: string): Promise<unknown> {
  // The call is run as text in the page, so the path becomes a quoted literal. Backslashes and
  // quotes in it stay intact that way.
  const register = `__QUILLSTEAD_DESKTOP__.invoke('quillstead_workspace_register', { path: ${JSON.stringify(workspace)} })`
  return page.evaluate(register)
}
