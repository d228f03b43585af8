/*
 * Leads one application through sign-in, sign-out, the death of its device process and the loss of
 * its service. The four tests share the window and the service of `application` and build on each
 * other in this order: the first ends signed out, the second leaves the default account signed in,
 * the third gives it a password, and the last starts from there and quits. Codes travel from
 * `startCloud` to `signInByCode` within `open-window.ts`.
 */
import path from 'node:path'
import type { AgentRuntimeDeviceStatus, ProductReadiness } from '@quillstead/types/agent-runtime-device'
import { expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { ACCOUNT, openWindow, signInByCode, signOut, startCloud } from './open-window.ts'
import { drive } from './page-driver.ts'

/** A first start, with a service that can end before the application does. */
const application = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  const services = path.join(folder, 'cloud')
  const cloud = await startCloud(services)
  // The application holds on to this port, so a service that takes over later has to listen there
  // too.
  return { folder, services, cloud, user: await openWindow(folder, cloud.port) }
})

it('begins with the sign-in, comes back where it was, and keeps its windows together', async () => {
  const { user: first } = application()
  const errors: string[] = []
  first.page.on('console', (level, text) => level === 'error' && errors.push(text))
  const address = () => first.page.evaluate('location.pathname + location.search')
  await first.sees('Make yourself at home.')
  await signInByCode(first)
  expect(await address()).toBe('/workbench/new')

  await first.page.evaluate(`location.assign('/workbench/new?draft=one')`)
  // Until the address changes, the old document shows the same.
  await vi.waitFor(async () => expect(await address()).toBe('/workbench/new?draft=one'))
  await first.sees('New task')
  expect(await address()).toBe('/workbench/new?draft=one')
  // Unless the page refuses the drop, an engine would open the file in place of the application.
  expect(await first.page.evaluate(DROP_A_FILE)).toBe('refused')
  // Host and path of the link together make the address: `workbench` and `/new?draft=two` become
  // `/workbench/new?draft=two`.
  first.page.send('quillstead:event:external-deep-link', { url: 'quillstead://workbench/new?draft=two' })
  await vi.waitFor(async () => expect(await address()).toBe('/workbench/new?draft=two'))

  await first.call('desktop_open_new_window', {})
  const other = await first.pageOf(2)
  const second = drive(other)
  await second.press(ACCOUNT)
  await second.press('Log out')
  await second.sees('Log out now?')
  await second.press('Log out')
  for (const window of [first, second]) await window.sees('Make yourself at home.')
  expect(errors).toEqual([])
  // Not awaited, and its failure ignored: the page that should answer goes away with the call. The
  // next tests go on in the first window.
  other.evaluate('close()').catch(() => {})
})

it('starts the device of whoever signs in, also after its death, and ends it when they sign out', async () => {
  const { user } = application()
  const status = () => user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})
  /** Who works on which device, once there is somebody. */
  const identity = () =>
    vi.waitFor(async () => {
      const readiness = await user.call<ProductReadiness>('agent_runtime_product_readiness', {})
      expect(readiness).toMatchObject({ ready: true })
      return readiness.identity!
    })

  await signInByCode(user)
  const ann = await identity()
  const { pid: killed } = (await status()).process
  process.kill(killed!, 'SIGKILL')
  // The list of conversations needs it, and may have it again before anybody has looked.
  await vi.waitFor(async () => expect((await status()).process.pid).not.toBe(killed))
  // The new process has to come back as the same principal on the same device, not as a fresh one.
  expect(await identity()).toEqual(ann)

  const { pid } = (await status()).process
  await signOut(user)
  expect(await status()).toMatchObject({ ready: false, process: { ready: false } })
  // Signal 0 does nothing to a process but tells whether it exists. ESRCH means that it is gone,
  // while a lack of rights would give another error.
  expect(() => process.kill(pid!, 0)).toThrow('ESRCH')

  await signInByCode(user, 'bea@mail.test')
  const bea = await identity()
  expect([bea.principalId, bea.deviceId]).not.toEqual([ann.principalId, ann.deviceId])
  expect(bea.deviceId).not.toBe(ann.deviceId)
  // The button carries the name of whoever is signed in, so the default one wouldn't be found
  // here.
  await signOut(user, "Open bea's user profile")
  await signInByCode(user)
  expect(await identity()).toEqual(ann)
})

it('takes a password in place of a code', async () => {
  const { user } = application()
  await user.press(ACCOUNT)
  await user.press('Add a sign-in password')
  await user.fill('Password', 'abc123')
  await user.fill('Confirm password', 'abc123')
  await user.press('Save password and continue')

  await signOut(user)
  await user.press('Use a password')
  await user.fill('Email', 'ann@mail.test')
  await user.fill('Password', 'abc123')
  await user.press('Sign in')
  // This is the check: `press` waits for the account's button, which must be there once the
  // password is accepted.
  await user.press(ACCOUNT)
})

it('keeps the sign-in while the service is away, also after a restart, and recovers by itself', async () => {
  const { folder, services, cloud, user: first } = application()
  await cloud.close()
  await first.page.evaluate('location.reload()')
  await first.sees('Temporarily unable to connect')
  // The same folder brings back the accounts, the same port lets the running application find
  // them.
  const returned = await startCloud(services, cloud.port)
  await first.sees('Connection restored')
  await first.press(ACCOUNT)
  await first.hasStored()
  await first.quit()

  // Has to end before the second start, which is meant to begin without a service.
  await returned.close()
  const second = await openWindow(folder, cloud.port)
  await second.sees('Temporarily unable to connect')
  await startCloud(services, cloud.port)
  // Nobody has signed in since the restart: the account comes from what the first run left in
  // `folder`.
  await second.press(ACCOUNT)
  await second.sees('ann@mail.test')
  await second.quit()
})

const DROP_A_FILE = `(() => {
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['<h1>Gone</h1>'], 'other.html'))
  const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer })
  document.querySelector('main').dispatchEvent(drop)
  return drop.defaultPrevented ? 'refused' : 'taken'
})()`
