import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { TestModelProvider } from '@quillstead/test-model-provider/server'
import { expect } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import { createCloud, type Cloud } from '../../platform/cloud/server.ts'
import { createLocalServices } from '../../platform/local-services.ts'
import { PAGE_ORIGIN } from '../../platform/window-host/page-origin.ts'
import { startApplication } from '../shell/application-window.ts'
import { afterUse } from '../shell/end-of-use.ts'
import { drive, type PageDriver } from './page-driver.ts'

/** The button of the account that `signInByCode` makes by default. */
export const ACCOUNT = "Open ann's user profile"

/** The last one that the service has sent. */
let code = ''

export type WindowOptions = Parameters<typeof startApplication>[2] & {
  /** Where whatever the engine looks for below ".test" is found. */
  internetPort?: number
}

/** A new start of the application, with a service of its own unless one runs at this port. */
export async function openWindow(folder: string, cloudPort: number | null = null, options: WindowOptions = {}) {
  const { internetPort, ...others } = options
  const services = createLocalServices({
    version: '1.0.0',
    apiOrigin: CLOUD_ORIGIN,
    cloudPort,
    resourcesRoot: path.join(import.meta.dirname, '../../resources'),
    developmentServerUrl: null,
    notice: (_owner, notice) => void (code = notice.text),
  })
  async function start(userDataRoot: string) {
    const { resolverRules, publicEndpoints, ...started } = await services.start(userDataRoot)
    const isOnline = internetPort !== undefined
    return {
      ...started,
      resolverRules: [...resolverRules, ...(isOnline ? [`MAP *.test 127.0.0.1:${internetPort}`] : [])],
      publicEndpoints: [
        ...publicEndpoints,
        ...(isOnline ? [`127.0.0.1:${internetPort}`] : []),
        ...(await formerEndpoints(userDataRoot)),
      ],
    }
  }
  const application = await startApplication(folder, { ...services, start }, others)
  return {
    ...application,
    ...drive(application.page),
    async quit() {
      await application.quit()
      await services.close()
    },
  }
}

/**
 * From where the engine has what it keeps in this folder. Other copies of the folder may have that port by now, and
 * without it the engine would compile the whole page anew.
 */
async function formerEndpoints(userDataRoot: string): Promise<string[]> {
  const port = await readFile(path.join(userDataRoot, 'page-engine.port'), 'utf8').catch(() => '')
  return port ? [`127.0.0.1:${port.trim()}`] : []
}

export async function startCloud(dir: string, port = 0, shareOrigin?: string): Promise<Cloud> {
  const cloud = await createCloud({
    dir,
    port,
    pageOrigins: [PAGE_ORIGIN],
    version: '1.0.0',
    shareOrigin,
    deliver: (mail) => void (code = mail.code),
    log: console,
  })
  afterUse(cloud.close)
  return cloud
}

export async function signInByCode(user: PageDriver, email = 'ann@mail.test') {
  await user.fill('Email', email)
  await user.press('Send sign-in code')
  await user.sees(`Enter the verification code for ${email}.`)
  expect(code).toMatch(/^\d{6}$/)
  await user.fill('Sign-in code', code)
  await user.press('Continue')
  await user.sees('New task')
}

/** As a user does. Ends where a new conversation begins. */
export async function connectModel(
  user: PageDriver,
  { baseUrl }: Pick<TestModelProvider, 'baseUrl'>,
  account = ACCOUNT,
): Promise<void> {
  await user.press(account)
  await user.press('Account settings')
  await user.press('Models & providers')
  await user.press('Add Custom Endpoint')
  await user.press('More options')
  await user.fill('Connection name', 'Studio')
  await user.fill('Base URL', baseUrl)
  await user.press('Save and validate')
  await user.sees('1 configured, ')
  await user.press('Back to app')
}

export async function signOut(user: PageDriver, account = ACCOUNT) {
  await user.press(account)
  await user.press('Log out')
  await user.sees('Log out now?')
  await user.press('Log out')
  await user.sees('Send sign-in code')
}
