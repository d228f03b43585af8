import path from 'node:path'
import type { DeviceSlot } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { compactError } from '../environment/shared-helpers.ts'
import {
  createDesktopModelConnectionService,
  createModelConnectionOperationStore,
  createModelConnectionStore,
  createModelCredentialStore,
  createNativeModelCredentialStore,
  type ModelConnectionService,
  resolveSecureStorageCryptography,
  shouldEnableSystemSecureStorage,
} from './neighbours.ts'
import { onceSuccessful } from './once-successful.ts'
import type { ShellStart } from './start-shell.ts'

export interface ModelConnectionDependencies {
  probes: Parameters<typeof shouldEnableSystemSecureStorage>[0]
  currentDeviceSlot(): Promise<DeviceSlot>
  resolveDeviceBinaryForStartup(): Promise<string>
}

export interface ModelConnections {
  /** The service over the vault of the device slot in use. */
  ensureDesktopModelConnectionService(): Promise<ModelConnectionService>
  /** Another slot has come into use. */
  forgetModelConnections(): void
}

export function createModelConnections(
  { host, logger, runtimeEnv, resourcePath }: ShellStart,
  { probes, currentDeviceSlot, resolveDeviceBinaryForStartup }: ModelConnectionDependencies,
): ModelConnections {
  const service = onceSuccessful(async () => {
    try {
      return await createService()
    } catch (error) {
      logger.warn('[startup] model connection service is degraded', compactError(error))
      throw error
    }
  })

  async function createService(): Promise<ModelConnectionService> {
    const cryptography = await resolveSecureStorageCryptography({
      systemStorageEnabled: shouldEnableSystemSecureStorage(probes),
      secureStorage: host.secureStorage,
    })
    const { stateDbPath, userDataRoot } = runtimeEnv
    const legacyStore = createModelCredentialStore({ ...cryptography, stateDbPath })
    const operationStore = createModelConnectionOperationStore({ ...cryptography, stateDbPath })
    await operationStore.prepare()
    const connectionStore = createModelConnectionStore({
      storePath: path.join(userDataRoot, 'model-connections.json'),
    })

    const { deviceId, runtimeRoot } = await currentDeviceSlot()
    const binaryPath = await resolveDeviceBinaryForStartup()
    const credentialStore = createNativeModelCredentialStore({ binaryPath, runtimeRoot, deviceId, legacyStore })
    await credentialStore.prepare()

    const created = createDesktopModelConnectionService({
      credentialStore,
      operationStore,
      connectionStore,
      localOwnerService: { requireCurrentOwner: () => ({ localOwnerId: `device-${deviceId}` }) },
      presetCatalogPath: resourcePath('resources/model-preset-catalog.json'),
      fetchImpl: host.net.fetch,
      logger,
    })
    created.recoverPendingOperations().catch((error) => {
      logger.warn('[model-connections] pending operation recovery deferred', compactError(error))
    })
    return created
  }

  return { ensureDesktopModelConnectionService: service.get, forgetModelConnections: service.forget }
}
