/** The form in which every store keeps what the system's secure storage has encrypted: base64. */
import type { SecureStorageCryptography } from './secure-storage-cryptography.ts'

/** What a store of secrets takes. Without `encryptionAvailable`, encryption always is. */
export interface StoreCryptography extends Pick<SecureStorageCryptography, 'encryptString' | 'decryptString'> {
  encryptionAvailable?(): boolean
}

export function encryptForStorage(text: string, { encryptionAvailable, encryptString }: StoreCryptography): string {
  if (encryptionAvailable && !encryptionAvailable()) throw new Error('系统安全存储不可用')
  return Buffer.from(encryptString(text)).toString('base64')
}

export function decryptFromStorage(stored: string, { decryptString }: StoreCryptography): string {
  return decryptString(Buffer.from(stored, 'base64'))
}
