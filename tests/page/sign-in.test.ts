import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeAll, expect, it, onTestFinished } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import { createCloud, type Cloud } from '../../platform/cloud/server.ts'
import { createLocalServices } from '../../platform/local-services.ts'
import { PAGE_ORIGIN } from '../../platform/window-host/page-origin.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { startApplication } from '../shell/application-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { drive, type PageDriver } from './page-driver.ts'

beforeAll(prepareBuild)

const ACCOUNT = "Open ann's user profile"
let code = ''

it('makes an account with a password, which outlives a restart', async () => {
  const folder = await temporaryFolder()
  const first = await openWindow(folder)
  await signInByCode(first)

  await first.press(ACCOUNT)
  await first.press('Add a sign-in password')
  await first.fill('Password', 'abc123')
  await first.fill('Confirm password', 'abc123')
  await first.press('Save password and continue')

  await first.press(ACCOUNT)
  await first.press('Log out')
  await first.sees('Log out now?')
  await first.press('Log out')
  await first.press('Use a password')
  await first.fill('Email', 'ann@mail.test')
  await first.fill('Password', 'abc123')
  await first.press('Sign in')
  await first.press(ACCOUNT)
  await first.quit()

  const second = await openWindow(folder)
  await second.press(ACCOUNT)
  await second.sees('ann@mail.test')
  await second.quit()
})

it('keeps the sign-in while the service is away, and recovers by itself', async () => {
  const folder = await temporaryFolder()
  const dir = await mkdtemp(path.join(tmpdir(), 'quillstead-cloud-'))
  onTestFinished(() => rm(dir, { recursive: true, force: true }))
  const cloud = await startCloud(dir)
  const first = await openWindow(folder, cloud.port)
  await signInByCode(first)

  await cloud.close()
  await first.page.evaluate('location.reload()')
  await first.sees('Temporarily unable to connect')
  const returned = await startCloud(dir, cloud.port)
  await first.sees('Connection restored')
  await first.press(ACCOUNT)
  await first.quit()

  await returned.close()
  const second = await openWindow(folder, cloud.port)
  await second.sees('Temporarily unable to connect')
  await startCloud(dir, cloud.port)
  await second.press(ACCOUNT)
  await second.sees('ann@mail.test')
  await second.quit()
})

/** A new start of the application, with a service of its own unless one runs at this port. */
async function openWindow(folder: string, cloudPort: number | null = null) {
  const services = createLocalServices({
    version: '1.0.0',
    apiOrigin: CLOUD_ORIGIN,
    cloudPort,
    developmentServerUrl: null,
    notice: (_owner, notice) => void (code = notice.text),
  })
  const { page, quit } = await startApplication(folder, services)
  return {
    page,
    ...drive(page),
    async quit() {
      await quit()
      await services.close()
    },
  }
}

async function startCloud(dir: string, port = 0): Promise<Cloud> {
  const cloud = await createCloud({
    dir,
    port,
    pageOrigins: [PAGE_ORIGIN],
    version: '1.0.0',
    deliver: (mail) => void (code = mail.code),
    log: console,
  })
  onTestFinished(cloud.close)
  return cloud
}

async function signInByCode(user: PageDriver) {
  await user.fill('Email', 'ann@mail.test')
  await user.press('Send sign-in code')
  await user.sees('Enter the verification code for ann@mail.test.')
  expect(code).toMatch(/^\d{6}$/)
  await user.fill('Sign-in code', code)
  await user.press('Continue')
  await user.sees('New task')
}
