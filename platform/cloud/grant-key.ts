import { createPrivateKey, generateKeyPairSync, type KeyObject } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { type GrantKey, grantKeyOf } from '@quillstead/agent-device/wire/grant-key'
import { replaceFileSync } from '@quillstead/desktop-host-storage/durable-files'

/**
 * By this key devices know the service again, wherever it runs. Made on the first use: with another one, shared projects
 * wait for the service on which they began.
 */
export function loadGrantKey(folder: string): GrantKey {
  const file = path.join(folder, 'grants.key')
  return grantKeyOf(readKey(file) ?? createKey(file))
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
