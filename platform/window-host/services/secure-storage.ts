import { randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceFileSync } from '@quillstead/desktop-host-storage/durable-files'
import type { SecureStorage } from '../../../shell/host/desktop-host.ts'
import { createSystemKeyring, type Keyring } from './keyring.ts'
import { createTextCipher, KEY_BYTES, type TextCipher } from './text-cipher.ts'

export interface SecureStorageDependencies {
  /** Holds the key itself, or where the keyring has it. Asked for at the first use. */
  keyFile(): string
  keyring?: Keyring
  log(message: string): void
}

/** The key is made or fetched at the first use; the start does without it. */
export function createSecureStorage(dependencies: SecureStorageDependencies): SecureStorage {
  const { keyFile, keyring = createSystemKeyring(process.platform), log } = dependencies
  let cipher: TextCipher | null = null
  let refusal: { error: unknown; until: number } | null = null

  function openCipher(): TextCipher {
    if (cipher) return cipher
    // A locked keyring blocks the shell while it asks the user, so it isn't asked again for every secret.
    if (refusal && performance.now() < refusal.until) throw refusal.error
    try {
      cipher = createTextCipher(loadKey(keyFile(), keyring, log))
      return cipher
    } catch (error) {
      refusal = { error, until: performance.now() + 30_000 }
      log(`The storage key cannot be read: ${String(error)}`)
      throw error
    }
  }

  return {
    isEncryptionAvailable() {
      try {
        return Boolean(openCipher())
      } catch {
        return false
      }
    },
    encryptString: (text) => openCipher().encrypt(text),
    decryptString: (bytes) => openCipher().decrypt(bytes),
  }
}

/** What the key file says: the key itself, or the keyring's reference to it. */
type KeptKey = { key: string } | { keyring: string }

function loadKey(file: string, keyring: Keyring, log: (message: string) => void): Buffer {
  const kept = readKeyFile(file) ?? createKey(file, keyring)
  const isInKeyring = 'keyring' in kept
  const key = Buffer.from(isInKeyring ? keyring.recall(kept.keyring) : kept.key, 'base64')
  if (key.length !== KEY_BYTES) throw new Error('The storage key is damaged')
  log(`Secrets are encrypted with a key from ${isInKeyring ? "the system's keyring" : `the file ${file}`}`)
  return key
}

function createKey(file: string, keyring: Keyring): KeptKey {
  const key = randomBytes(KEY_BYTES).toString('base64')
  const kept = keepInKeyring(key, keyring) ?? { key }
  mkdirSync(dirname(file), { recursive: true })
  replaceFileSync(file, JSON.stringify(kept))
  return kept
}

/** Only a keyring that also gives the key back is trusted with it. */
function keepInKeyring(key: string, keyring: Keyring): KeptKey | null {
  try {
    const reference = keyring.keep(key)
    return keyring.recall(reference) === key ? { keyring: reference } : null
  } catch {
    return null
  }
}

/** Null only when there is no file yet: a new key in place of an unreadable one would lose every stored secret. */
function readKeyFile(file: string): KeptKey | null {
  const mode = statSync(file, { throwIfNoEntry: false })?.mode
  if (mode === undefined) return null
  if (process.platform !== 'win32' && mode & 0o077) chmodSync(file, 0o600)
  const kept = JSON.parse(readFileSync(file, 'utf8')) as Partial<Record<'key' | 'keyring', unknown>>
  if (typeof kept.key === 'string') return { key: kept.key }
  if (typeof kept.keyring === 'string') return { keyring: kept.keyring }
  throw new Error('The storage key file is damaged')
}
