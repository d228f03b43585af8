import path from 'node:path'
import { DEVICE_PROGRAM } from '../../platform/agent-device/src/device-program.fixture.ts'
import { createDesktopModelConnectionService } from './desktop-model-connections.ts'
import { createModelConnectionOperationStore } from './model-connection-operation-store.ts'
import { createModelConnectionStore } from './model-connection-store.ts'
import { createNativeModelCredentialStore } from './native-model-credential-store.ts'

/** The connections of a folder as the application has them, with the keys in the vault of a real device. */
export async function openApplicationStores(folder: string) {
  const owner = { localOwnerId: 'device-one' }
  const operationStore = createModelConnectionOperationStore({
    stateDbPath: () => path.join(folder, 'state.db'),
    encryptString: (text) => Buffer.from(text),
    decryptString: (bytes) => Buffer.from(bytes).toString(),
  })
  await operationStore.prepare()
  const connectionStore = createModelConnectionStore({ storePath: path.join(folder, 'connections.json') })
  const credentialStore = createNativeModelCredentialStore({
    binaryPath: DEVICE_PROGRAM,
    runtimeRoot: path.join(folder, 'device'),
    deviceId: 'one',
  })
  const localOwnerService = { requireCurrentOwner: () => owner }
  const stores = { operationStore, connectionStore, credentialStore }
  const logger = { warn() {} }
  return { ...stores, owner, service: createDesktopModelConnectionService({ ...stores, localOwnerService, logger }) }
}
