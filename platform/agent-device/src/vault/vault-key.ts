import { createCipheriv, createDecipheriv, createHash, randomBytes, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { writeDamageReport } from '@quillstead/desktop-host-storage/damage-reports'
import { keptNameOf, setAside } from '@quillstead/desktop-host-storage/damaged-files'
import { replaceFileSync } from '@quillstead/desktop-host-storage/durable-files'

/** Seals what the vault keeps. Whatever it sealed opens only under the same name. */
export interface VaultKey {
  /** Says which key this is, without telling anything of it. */
  fingerprint: string
  seal(name: string, text: string): Uint8Array
  /** Fails when the key is another one, or when anything was changed. */
  open(name: string, sealed: Uint8Array): string
}

/**
 * The key of a vault, made on its first use. It lies in a file beside the vault, so it is protected by nothing but that
 * file's permissions: it keeps keys out of copies of the database, not from other programs of the same user.
 *
 * Only one process may call this at a time.
 */
export function loadVaultKey(file: string): VaultKey {
  const { id, key } = readKey(file) ?? createKey(file)
  const secret = Buffer.from(key, 'base64')

  return {
    fingerprint: createHash('sha256').update(id).digest('hex'),
    seal(name, text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', secret, nonce).setAAD(Buffer.from(name))
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed])
    },
    open(name, sealed) {
      const decipher = createDecipheriv('aes-256-gcm', secret, sealed.subarray(0, NONCE_BYTES))
        .setAAD(Buffer.from(name))
        .setAuthTag(sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
      return Buffer.concat([decipher.update(sealed.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString()
    },
  }
}

const NONCE_BYTES = 12
const TAG_BYTES = 16

interface StoredKey {
  id: string
  key: string
}

function readKey(file: string): StoredKey | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as StoredKey
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    if (!(error instanceof SyntaxError)) throw error
    // With a new key the user can enter everything again.
    const keptPath = keptNameOf(file)
    setAside(file, keptPath)
    writeDamageReport({ of: 'keys', extent: 'all', keptPath })
    return null
  }
}

/** On the disk before anything is sealed with it. */
function createKey(file: string): StoredKey {
  const stored = { id: randomUUID(), key: randomBytes(32).toString('base64') }
  replaceFileSync(file, JSON.stringify(stored))
  return stored
}
