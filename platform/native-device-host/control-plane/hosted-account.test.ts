/*
 * Takes one device through switching its hosted connection on and off, against a relay service
 * started for the test. The control plane gets an in-memory client onto the resident's own
 * handlers, so its calls meet the device's code with no process in between. The steps build on one
 * another: each expects the state and the revision that the one before has left.
 */
import { HostedResidentState } from '@quillstead/agent-protocol/local_hosted_client'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { openTestProjects } from '@quillstead/agent-device/src/projects/projects.fixture'
import { createRelayConnection } from '@quillstead/agent-device/src/projects/relay/relay-connection'
import { ANY_SERVICE, startRelayService } from '@quillstead/agent-device/src/projects/relay/relay.fixture'
import { createResident } from '@quillstead/agent-device/src/projects/relay/resident'
import { routeToCloud } from '@quillstead/cloud/origin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sessionOf } from './cloud.fixture.ts'
import { DeviceProductControlPlane } from './product-control-plane.ts'

test('a device is reached by others once its user wants that, and stays so', async () => {
  const service = await startRelayService()
  const ada = await service.person('ada@example.com')
  const warn = vi.fn()
  const controlPlane = new DeviceProductControlPlane({
    deviceCatalogHead: '',
    fetchImpl: routeToCloud(fetch, () => service.port),
    cloudOrigin: `http://127.0.0.1:${service.port}`,
    logger: { warn },
  })
  const relay = createRelayConnection({ open: vi.fn(), setMembers() {} }, ANY_SERVICE, { info() {}, warn() {} })
  onTestFinished(relay.close)
  const resident = createResident({ ...openTestProjects(), relay })
  resident.begin(ada.id)
  const runtimeClient = inMemoryClient(resident.handlers)
  const configure = (expectedPreferenceRevision: string, enabled = true) =>
    controlPlane.configureHostedResident({
      deviceId: ada.deviceId,
      runtimeClient,
      enabled,
      expectedPreferenceRevision,
    })

  // Without a session this warns and doesn't throw. The count of one is checked again at the end,
  // so nothing later may warn.
  await controlPlane.configureHostedAccount(runtimeClient)
  expect(warn).toHaveBeenCalledOnce()
  controlPlane.configureSession(sessionOf(ada.token))
  await controlPlane.enrolDevice(ada.deviceId)
  expect(await runtimeClient.hostedStatus({})).toMatchObject({ enabled: false, state: HostedResidentState.STOPPED })

  const connected = { enabled: true, state: HostedResidentState.CONNECTED, preferenceRevision: 1n }
  expect(await configure('0')).toMatchObject(connected)
  // The first change moved the revision from 0 to 1, so a second one that still names 0 is out of
  // date and is turned down.
  await expect(configure('0')).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  // The setting belongs to the user: another one finds it off, and the first has it back at
  // revision 1 without configuring it again.
  resident.begin('somebody else')
  expect(await runtimeClient.hostedStatus({})).toMatchObject({ enabled: false, state: HostedResidentState.STOPPED })
  resident.begin(ada.id)
  await vi.waitFor(async () => expect(await runtimeClient.hostedStatus({})).toMatchObject(connected))
  expect(await configure('1', false)).toMatchObject({ enabled: false, state: HostedResidentState.STOPPED })
  expect(warn).toHaveBeenCalledOnce()
})
