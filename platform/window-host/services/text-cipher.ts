import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

export interface TextCipher {
  encrypt(text: string): Uint8Array
  /** Throws when the bytes were changed or written with another key. */
  decrypt(bytes: Uint8Array): string
}

export const KEY_BYTES = 32

const FORMAT = 1
const NONCE_BYTES = 12
const TAG_BYTES = 16
const HEADER_BYTES = 1 + NONCE_BYTES + TAG_BYTES

/** AES-256-GCM. Layout: format byte, nonce, tag, text. */
export function createTextCipher(key: Uint8Array): TextCipher {
  return {
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return new Uint8Array(Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), body]))
    },
    decrypt(bytes) {
      if (bytes.length < HEADER_BYTES || bytes[0] !== FORMAT) throw new Error('These bytes hold no encrypted text')
      const nonce = bytes.subarray(1, 1 + NONCE_BYTES)
      const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, HEADER_BYTES))
      return Buffer.concat([decipher.update(bytes.subarray(HEADER_BYTES)), decipher.final()]).toString('utf8')
    },
  }
}
