import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { createModelCredentialStore, type CredentialStoreOptions } from './model-credential-store.ts'

/** Changes nothing, but can't read what begins with "unreadable". */
export const PLAIN_CRYPTOGRAPHY = {
  encryptString: (text: string): Uint8Array => Buffer.from(text),
  decryptString(bytes: Uint8Array): string {
    const text = Buffer.from(bytes).toString()
    if (text.startsWith('unreadable')) throw new Error(`The key store refuses ${text}`)
    return text
  },
}

/** A folder for the length of the test, with the databases in it. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'model-connections-'))
  onTestFinished(async () => {
    await closeAllStateDbs()
    await rm(folder, { recursive: true })
  })
  return folder
}

/** The vault of earlier versions, in a database of its own. */
export async function openLegacyVault(options: Partial<CredentialStoreOptions> = {}) {
  const file = path.join(await temporaryFolder(), 'state.db')
  return createModelCredentialStore({ stateDbPath: () => file, ...PLAIN_CRYPTOGRAPHY, ...options })
}
