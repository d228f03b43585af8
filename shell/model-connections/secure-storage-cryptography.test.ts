import { expect, test, vi } from 'vitest'
import type { SecureStorage } from '../host/desktop-host.ts'
import { resolveSecureStorageCryptography } from './secure-storage-cryptography.ts'
import { decryptFromStorage, encryptForStorage } from './stored-ciphertext.ts'

/**
 * Reversing the bytes undoes itself, and for 'clé' it gives bytes that are not valid UTF-8, so the
 * round trip works only if they are kept as bytes.
 */
const storage: SecureStorage = {
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from(text).reverse(),
  decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
}

test('secrets go through the system, which is asked each time whether it can', async () => {
  // True for the first encryption only. An answer remembered from that call would let the second
  // one through.
  const isEncryptionAvailable = vi.fn().mockReturnValueOnce(true).mockReturnValue(false)
  const loadSecureStorage = () => ({ ...storage, isEncryptionAvailable })
  const cryptography = await resolveSecureStorageCryptography({ loadSecureStorage })
  const stored = encryptForStorage('clé', cryptography)
  expect(stored).toBe(Buffer.from('clé').reverse().toString('base64'))
  expect(decryptFromStorage(stored, cryptography)).toBe('clé')
  expect(() => encryptForStorage('clé', cryptography)).toThrow('系统安全存储不可用')
})

test('an incomplete system is refused by what it lacks', async () => {
  const { encryptString: _none, ...incomplete } = storage
  const loadSecureStorage = () => incomplete as SecureStorage
  await expect(resolveSecureStorageCryptography({ loadSecureStorage })).rejects.toThrow(/lacks encryptString$/)
})
