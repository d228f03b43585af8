import type { SecureStorage } from '../host/desktop-host.ts'

/** The system's secure storage, as the stores of secrets use it. */
export interface SecureStorageCryptography {
  readonly mode: 'system' | 'diagnostic-disabled'
  /** Asks the system each time, which may ask the user. */
  encryptionAvailable(): boolean
  encryptString(text: string): Uint8Array
  decryptString(bytes: Uint8Array): string
}

export const SECURE_STORAGE_DIAGNOSTIC_DISABLED_CODE = 'QUILLSTEAD_SECURE_STORAGE_DISABLED_IN_DIAGNOSTIC'

/** Measuring runs leave the system's key store alone: they neither read nor change what the user protects. */
export function shouldEnableSystemSecureStorage({
  conversationRendererProbeEnabled = false,
  vnextBaselineProbeEnabled = false,
}: {
  conversationRendererProbeEnabled?: boolean
  vnextBaselineProbeEnabled?: boolean
}): boolean {
  return !conversationRendererProbeEnabled && !vnextBaselineProbeEnabled
}

export async function resolveSecureStorageCryptography({
  systemStorageEnabled = true,
  loadSecureStorage,
}: {
  systemStorageEnabled?: boolean
  /** Called only when the system's storage is to be used. */
  loadSecureStorage(): SecureStorage | Promise<SecureStorage>
}): Promise<SecureStorageCryptography> {
  if (!systemStorageEnabled) return DIAGNOSTIC_CRYPTOGRAPHY
  const storage = await loadSecureStorage()
  const missing = OPERATIONS.filter((name) => typeof storage[name] !== 'function')
  if (missing.length > 0) throw new Error(`The system's secure storage lacks ${missing.join(', ')}`)
  return Object.freeze({
    mode: 'system',
    encryptionAvailable: () => storage.isEncryptionAvailable(),
    encryptString: (text: string) => storage.encryptString(text),
    decryptString: (bytes: Uint8Array) => storage.decryptString(bytes),
  })
}

const OPERATIONS = ['decryptString', 'encryptString', 'isEncryptionAvailable'] as const

const DIAGNOSTIC_CRYPTOGRAPHY: SecureStorageCryptography = Object.freeze({
  mode: 'diagnostic-disabled',
  encryptionAvailable: () => false,
  encryptString: refuse,
  decryptString: refuse,
})

function refuse(): never {
  throw Object.assign(new Error('System secure storage is disabled for isolated diagnostics'), {
    code: SECURE_STORAGE_DIAGNOSTIC_DISABLED_CODE,
  })
}
