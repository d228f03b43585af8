/*
 * Follows the process of the agent runtime's device through a session: it starts at sign-in, comes
 * back after being killed, and is gone after sign-out. Identities are compared along the way: an
 * account keeps its own through a restart and through somebody else's session, and another account
 * gets a different one.
 */
import type { AgentRuntimeDeviceStatus, ProductReadiness } from '@quillstead/types/agent-runtime-device'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { openWindow, signInByCode, signOut } from './open-window.ts'

beforeAll(prepareBuild)

it('starts the device of whoever signs in, also after its death, and ends it when they sign out', async () => {
  const user = await openWindow(await temporaryFolder())
  const status = () => user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})
  /** Who works on which device, once there is somebody. */
  const identity = () =>
    vi.waitFor(async () => {
      // A failed expectation makes waitFor ask again, so the identity is read once the device is
      // ready.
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
  expect(await identity()).toEqual(ann)

  // Asks for the process id anew, since the restart has changed it.
  const { pid } = (await status()).process
  await signOut(user)
  expect(await status()).toMatchObject({ ready: false, process: { ready: false } })
  // Signal 0 ends nothing and merely asks whether the process exists. ESRCH says that it doesn't,
  // whatever the status claims.
  expect(() => process.kill(pid!, 0)).toThrow('ESRCH')

  await signInByCode(user, 'bea@mail.test')
  const bea = await identity()
  expect([bea.principalId, bea.deviceId]).not.toEqual([ann.principalId, ann.deviceId])
  // The pair above differs as soon as one half does, so the device is compared by itself.
  expect(bea.deviceId).not.toBe(ann.deviceId)
  await signOut(user, "Open bea's user profile")
  await signInByCode(user)
  expect(await identity()).toEqual(ann)
  await user.quit()
})
