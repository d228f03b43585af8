import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeAll, it, onTestFinished } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { ACCOUNT, openWindow, signInByCode, startCloud } from './open-window.ts'

beforeAll(prepareBuild)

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
  await first.hasStored()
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
  await first.hasStored()
  await first.quit()

  await returned.close()
  const second = await openWindow(folder, cloud.port)
  await second.sees('Temporarily unable to connect')
  await startCloud(dir, cloud.port)
  await second.press(ACCOUNT)
  await second.sees('ann@mail.test')
  await second.quit()
})
