/*
 * Checks that a runtime which refuses to start fails with stable codes, keeps a readable status
 * and can still be detached.
 */
import { expect, test } from 'vitest'
import { DeviceProductControlPlane } from '../control-plane/product-control-plane.ts'
import { BackgroundDeviceRuntime } from './background-device-runtime.ts'
import { loadPackagedOfficeRuntime } from './office-runtime.ts'

test('a device that cannot start says so, stays stopped and still lets the application quit', async () => {
  // Throws as soon as it is called, so a refused start that reached for a slot, the network, the
  // bridge or the bootstrap would show up as a different error.
  const unused = () => expect.unreachable()
  const folders = { binaryPath: '/device', runtimeRoot: '/state' }
  const runtime = new BackgroundDeviceRuntime({
    ...folders,
    deviceId: 'device',
    deviceSlots: { select: unused, adopted: unused, released: unused },
    officeRuntime: await loadPackagedOfficeRuntime({ ...folders, isDevelopment: true, resourcesRoot: '/resources' }),
    controlPlane: new DeviceProductControlPlane({ deviceCatalogHead: 'head', fetchImpl: unused }),
    desktopBridgeProvider: unused,
    processBootstrapProvider: unused,
  })
  // Pages take a failure that isn't retryable as final, so the flag matters as much as the code.
  const refusal = { code: 'CAPABILITY_UNAVAILABLE', retryable: false }
  await expect(runtime.startLocalCore()).rejects.toMatchObject(refusal)
  await expect(runtime.start()).rejects.toMatchObject(refusal)
  await expect(runtime.previewPresentation({ sourcePath: 'a', workspaceRoot: 'b' })).rejects.toMatchObject(refusal)
  // Comes after the refused starts, which put the code into `lastFailure`, and before `detach`,
  // which changes the phase.
  expect(runtime.status()).toMatchObject({
    phase: 'stopped',
    ready: false,
    process: { ready: false },
    lastFailure: { startupCause: { code: 'CAPABILITY_UNAVAILABLE' } },
  })
  // These two throw at once instead of returning a promise, hence the wrapping function in place
  // of `rejects`.
  expect(() => runtime.runtimeServiceClient()).toThrow(expect.objectContaining({ code: 'RUNTIME_NOT_READY' }))
  expect(() => runtime.productContext()).toThrow(expect.objectContaining({ code: 'PRODUCT_AUTHORITY_NOT_READY' }))
  expect(await runtime.detach()).toMatchObject({ phase: 'detached', ready: false })
})
