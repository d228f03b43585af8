import { createHash, createPublicKey, type KeyObject, sign } from 'node:crypto'
import { type GrantedCommand, grantStatement } from './execution-grant.ts'

/** Vouches for what a device may do. */
export interface GrantKey {
  /** Follows from the key. */
  id: string
  /** In base64, as devices verify with it. */
  publicKey: string
  grant(command: GrantedCommand): Buffer
  /** The bare signature of a text. */
  sign(text: string): Buffer
}

export function grantKeyOf(privateKey: KeyObject): GrantKey {
  const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'der' })
  const id = grantKeyId(publicKey)
  const signText = (text: string) => sign(null, Buffer.from(text), privateKey)
  return {
    id,
    publicKey: publicKey.toString('base64'),
    sign: signText,
    grant: (command) => Buffer.concat([signText(grantStatement(command)), Buffer.from(id)]),
  }
}

/** Of a public key in the form in which it travels. */
export function grantKeyId(publicKey: Uint8Array): string {
  return createHash('sha256').update(publicKey).digest('hex').slice(0, 32)
}
