import { createHash } from 'node:crypto'
import { isUuidText } from '@quillstead/types/uuid'
import type { DeviceAccount } from '../runtime/background-device-runtime.ts'

/**
 * Whose the sign-ins are that the service has confirmed on this computer, so that people work on while it is away. Kept
 * are digests of their refresh tokens.
 */
export interface KnownSignIns {
  find(refreshToken: string): Promise<DeviceAccount | null>
  keep(refreshToken: string, account: DeviceAccount): Promise<void>
  /** For good, unless the same user of this very start stays after all. */
  forget(refreshToken: string): Promise<void>
}

/** Where they outlive the application. */
export interface SignInStorage {
  read(): Promise<unknown>
  write(value: unknown): Promise<unknown>
}

export function createKnownSignIns(storage: SignInStorage): KnownSignIns {
  const ofThisStart = new Map<string, DeviceAccount>()

  async function stored(): Promise<Map<string, DeviceAccount>> {
    const value = await storage.read()
    const entries = Object.entries(typeof value === 'object' && value !== null ? value : {})
    return new Map(entries.filter((entry): entry is [string, DeviceAccount] => isAccount(entry[1])))
  }

  return {
    async find(refreshToken) {
      const digest = digestOf(refreshToken)
      return ofThisStart.get(digest) ?? (await stored()).get(digest) ?? null
    },
    async keep(refreshToken, { apiOrigin, accountId }) {
      if (refreshToken === '') return
      const digest = digestOf(refreshToken)
      ofThisStart.set(digest, { apiOrigin, accountId })
      const all = await stored()
      if (all.has(digest)) return
      all.set(digest, { apiOrigin, accountId })
      await storage.write(Object.fromEntries([...all].slice(-MAX_SIGN_INS)))
    },
    async forget(refreshToken) {
      const all = await stored()
      if (all.delete(digestOf(refreshToken))) await storage.write(Object.fromEntries(all))
    },
  }
}

/** Some end without a word, on another computer or with their service. */
const MAX_SIGN_INS = 20

function digestOf(refreshToken: string): string {
  return createHash('sha256').update(refreshToken).digest('hex')
}

function isAccount(value: unknown): value is DeviceAccount {
  const { apiOrigin, accountId } = (value ?? {}) as Partial<Record<keyof DeviceAccount, unknown>>
  return typeof apiOrigin === 'string' && typeof accountId === 'string' && isUuidText(accountId)
}
