import { createPublicKey, verify } from 'node:crypto'
import { grantKeyId } from './grant-key.ts'

export interface ServiceStatement {
  /** As the service knows whoever asks: no service can have another one's answer in its own name. */
  accountId: string
  deviceId: string
  /** Drawn by the device for this one time. */
  challenge: string
}

/** What a service signs at each enrolment, to prove that it still is the one of its key. */
export function serviceStatement({ accountId, deviceId, challenge }: ServiceStatement): string {
  return ['quillstead.service-proof.v1', accountId, deviceId, challenge].join('\n')
}

/** The id of the key that has signed, or null. */
export function provenService(publicKey: string, proof: string, statement: ServiceStatement): string | null {
  const key = Buffer.from(publicKey, 'base64')
  try {
    const signer = createPublicKey({ key, format: 'der', type: 'spki' })
    const isProven = verify(null, Buffer.from(serviceStatement(statement)), signer, Buffer.from(proof, 'base64'))
    return isProven ? grantKeyId(key) : null
  } catch {
    return null
  }
}
