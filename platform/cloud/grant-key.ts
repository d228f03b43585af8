import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, sign, type KeyObject } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { type GrantedCommand, grantStatement } from '@quillstead/agent-device/wire/execution-grant'
import { replaceFileSync } from '@quillstead/desktop-host-storage/durable-files'

/** Signs what devices may do. */
export interface GrantKey {
  id: string
  /** In base64, as devices verify with it. */
  publicKey: string
  sign(command: GrantedCommand): Buffer
}

/** Made on the first use. With another key devices only have to enrol again. */
export function loadGrantKey(folder: string): GrantKey {
  const file = path.join(folder, 'grants.key')
  const privateKey = readKey(file) ?? createKey(file)
  const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'der' })
  const id = createHash('sha256').update(publicKey).digest('hex').slice(0, 32)
  return {
    id,
    publicKey: publicKey.toString('base64'),
    sign: (command) => Buffer.concat([sign(null, Buffer.from(grantStatement(command)), privateKey), Buffer.from(id)]),
  }
}

function readKey(file: string): KeyObject | null {
  try {
    return createPrivateKey(readFileSync(file))
  } catch {
    return null
  }
}

function createKey(file: string): KeyObject {
  const { privateKey } = generateKeyPairSync('ed25519')
  replaceFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }))
  return privateKey
}
