/*
 * Builds, on first demand, one model connection service bound to the device slot in use, and
 * answers lookups of stored connections through it. A build sets up cryptography and the stores,
 * asks for the slot and its binary, then joins them and starts recovery of pending operations in
 * the background. The service and the JSON document store are each shared through onceSuccessful,
 * so a failed build is tried again by the next caller. Forgetting drops the service alone; the
 * document store outlives a change of slot.
 */
import path from 'node:path'
import type { StoredConnection } from '@quillstead/native-device-host/control-plane/stored-connection'
import { deviceUnavailable } from '@quillstead/native-device-host/errors'
import type { DeviceSlot } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { compactError } from '../environment/shared-helpers.ts'
import {
  createDesktopModelConnectionService,
  createModelConnectionOperationStore,
  createModelConnectionStore,
  createModelCredentialStore,
  createNativeModelCredentialStore,
  type DesktopModelConnectionService,
  resolveSecureStorageCryptography,
  shouldEnableSystemSecureStorage,
} from './neighbours.ts'
import { onceSuccessful } from './once-successful.ts'
import type { ShellStart } from './shell-start.ts'

export interface ModelConnectionDependencies {
  probes: Parameters<typeof shouldEnableSystemSecureStorage>[0]
  currentDeviceSlot(): Promise<DeviceSlot>
  resolveDeviceBinaryForStartup(): Promise<string>
}

export interface ModelConnections {
  /** The service over the vault of the device slot in use. */
  ensureDesktopModelConnectionService(): Promise<DesktopModelConnectionService>
  /** Where the user lets messages and keys go. */
  storedConnection(connectionId: string): Promise<StoredConnection | null>
  /** Another slot has come into use. */
  forgetModelConnections(): void
}

export function createModelConnections(
  { host, logger, runtimeEnv, resourcePath }: ShellStart,
  { probes, currentDeviceSlot, resolveDeviceBinaryForStartup }: ModelConnectionDependencies,
): ModelConnections {
  const { userDataRoot } = runtimeEnv
  // Read at each call, unlike userDataRoot, so the stores are given a getter and not a path fixed
  // at this moment.
  const stateDbPath = () => runtimeEnv.stateDbPath

  /** One for all accounts: two would write the same file without knowing of each other. */
  const documents = onceSuccessful(async () => {
    const store = createModelConnectionStore({ storePath: path.join(userDataRoot, 'model-connections.json'), logger })
    await store.prepare()
    return store
  })

  // The warning is logged once per failed run, however many callers share it. The rethrow matters:
  // onceSuccessful forgets a run only when it rejects, so swallowing the error would keep an
  // undefined service for good.
  const service = onceSuccessful(async () => {
    try {
      return await createService()
    } catch (error) {
      logger.warn('[startup] model connection service is degraded', compactError(error))
      throw error
    }
  })

  async function createService(): Promise<DesktopModelConnectionService> {
    const cryptography = await resolveSecureStorageCryptography({
      systemStorageEnabled: shouldEnableSystemSecureStorage(probes),
      loadSecureStorage: () => host.secureStorage,
    })
    const legacyStore = createModelCredentialStore({ ...cryptography, stateDbPath })
    const operationStore = createModelConnectionOperationStore({ ...cryptography, stateDbPath, logger })
    await operationStore.prepare()
    const connectionStore = await documents.get()

    // Asked within the run, not when the module is set up, so the first build after
    // forgetModelConnections binds to the new slot. Callers already waiting still receive the
    // service of the earlier slot.
    const { deviceId, runtimeRoot } = await currentDeviceSlot()
    const binaryPath = await resolveDeviceBinaryForStartup()
    const credentialStore = createNativeModelCredentialStore({ binaryPath, runtimeRoot, deviceId, legacyStore })
    await credentialStore.prepare()

    const created = createDesktopModelConnectionService({
      credentialStore,
      keepConnections: credentialStore.keepConnections,
      operationStore,
      connectionStore,
      localOwnerService: { requireCurrentOwner: () => ({ localOwnerId: `device-${deviceId}` }) },
      presetCatalogPath: resourcePath('resources/model-preset-catalog.json'),
      fetchImpl: host.net.fetch,
      logger,
    })
    // Not awaited, so callers get the service while recovery is still going on. The device is told
    // whether recovery succeeds or fails, and the last catch takes a failure of either step, which
    // would otherwise be an unhandled rejection.
    created
      .recoverPendingOperations()
      .finally(created.tellDevice)
      .catch((error) => {
        logger.warn('[model-connections] pending operation recovery deferred', compactError(error))
      })
    return created
  }

  return {
    ensureDesktopModelConnectionService: service.get,
    forgetModelConnections: service.forget,

    async storedConnection(connectionId) {
      // Only a failure to build the service becomes deviceUnavailable; an error from the lookup
      // below reaches the caller unchanged.
      const connections = await service.get().catch((error: unknown) => {
        // The message may be sent again.
        throw deviceUnavailable('The model connections cannot be read at the moment', error)
      })
      return connections.storedConnection(connectionId)
    },
  }
}
