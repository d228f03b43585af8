/*
 * Decides whether the system's key store may be used, and provides the stores and the service for
 * model connections. The choice runs from the probe flags through shouldEnableSystemSecureStorage
 * to resolveSecureStorageCryptography, whose result the credential and operation stores accept as
 * options. Those stores hold nothing: preparing them just resolves.
 */
import type { SecureStorage } from '../../host/desktop-host.ts'
import type { CommandRegistration } from '../../registry/command-registry.ts'
import { registerUnavailableCommands } from './unavailable-commands.ts'

export interface SecureStorageCryptography {
  mode: 'system' | 'diagnostic-disabled'
  encryptionAvailable(): boolean
  encryptString(text: string): Uint8Array
  decryptString(bytes: Uint8Array): string
}

interface PreparedStore {
  prepare(): Promise<void>
}

/** Measuring runs leave the system's key store alone: it may ask the user for a password. */
export function shouldEnableSystemSecureStorage(probes: {
  conversationRendererProbeEnabled: boolean
  vnextBaselineProbeEnabled: boolean
}): boolean {
  // One enabled probe is enough to turn the key store off: true and false give false, and only two
  // false flags give true.
  return !probes.conversationRendererProbeEnabled && !probes.vnextBaselineProbeEnabled
}

export async function resolveSecureStorageCryptography({
  systemStorageEnabled,
  secureStorage,
}: {
  systemStorageEnabled: boolean
  secureStorage: SecureStorage
}): Promise<SecureStorageCryptography> {
  if (systemStorageEnabled) {
    // The methods are taken off their object and later called without it, so a SecureStorage must
    // not rely on this inside them.
    const { isEncryptionAvailable, encryptString, decryptString } = secureStorage
    return { mode: 'system', encryptionAvailable: isEncryptionAvailable, encryptString, decryptString }
  }
  // Serves for both directions, since a function that never returns fits either signature. It
  // throws in the call itself, and the code lets a caller recognise the case without reading the
  // message.
  const refuse = (): never => {
    throw Object.assign(new Error('System secure storage is disabled for isolated diagnostics'), {
      code: 'QUILLSTEAD_SECURE_STORAGE_DISABLED_IN_DIAGNOSTIC',
    })
  }
  // Agrees with the refusals below: whoever asks first is told no and need not run into the error.
  const encryptionAvailable = () => false
  return { mode: 'diagnostic-disabled', encryptionAvailable, encryptString: refuse, decryptString: refuse }
}

export function createModelCredentialStore(
  _options: SecureStorageCryptography & { stateDbPath: string },
): PreparedStore {
  return { prepare: async () => {} }
}

export function createModelConnectionOperationStore(
  _options: SecureStorageCryptography & { stateDbPath: string },
): PreparedStore {
  return { prepare: async () => {} }
}

export function createModelConnectionStore(_options: { storePath: string }): object {
  return {}
}

export function createNativeModelCredentialStore(_options: {
  binaryPath: string
  runtimeRoot: string
  deviceId: string
  legacyStore: PreparedStore
}): PreparedStore {
  return { prepare: async () => {} }
}

export interface ModelConnectionService {
  recoverPendingOperations(): Promise<{ recovered: readonly string[]; failed: readonly string[] }>
}

export function createDesktopModelConnectionService(_options: {
  credentialStore: PreparedStore
  operationStore: PreparedStore
  connectionStore: object
  localOwnerService: { requireCurrentOwner(): { localOwnerId: string } }
  presetCatalogPath: string
  fetchImpl: typeof fetch
  logger: Pick<Console, 'info' | 'warn'>
}): ModelConnectionService {
  // With no operation kept there is none to recover, so both lists are empty and recovery does not
  // hold up a start.
  return { recoverPendingOperations: async () => ({ recovered: [], failed: [] }) }
}

export function registerModelConnectionCommands(registry: CommandRegistration): void {
  registerUnavailableCommands(registry, 'model-connections', 'Connecting models', {
    // Answers are looked up by the names in the group, so a key that is not one of its commands
    // would be ignored without an error.
    model_connection_list: () => ({ schema_version: 2, providers: [] }),
  })
}
