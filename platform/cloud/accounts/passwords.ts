import { randomBytes, scrypt, timingSafeEqual, type ScryptOptions } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'

export interface Passwords {
  /** What is stored of a password. */
  seal(password: string): Promise<string>
  /**
   * Takes the same time for an account without a password, or none at all. After some failures in a row further tries
   * for this address wait; nobody is locked out, since a stranger could bring that about.
   */
  isRight(email: string, password: string, sealed: string | null): Promise<boolean>
}

const FREE_FAILURES = 5
const PENALTY_MS = 5000
/** Strangers may try any number of addresses. */
const REMEMBERED_ADDRESSES = 10_000

export function createPasswords(wait: (ms: number) => Promise<unknown> = delay, cost = COST): Passwords {
  const failures = new Map<string, number>()
  const derive = createDerivation(cost)

  return {
    async seal(password) {
      const salt = randomBytes(16)
      return [salt, await derive(password, salt)].map((bytes) => bytes.toString('base64')).join('$')
    },
    async isRight(email, password, sealed) {
      if ((failures.get(email) ?? 0) >= FREE_FAILURES) await wait(PENALTY_MS)
      const [salt, key] = (sealed ?? NOBODY).split('$').map((text) => Buffer.from(text, 'base64'))
      const isRight = timingSafeEqual(await derive(password, salt!), key!) && sealed !== null
      const count = isRight ? 0 : (failures.get(email) ?? 0) + 1
      failures.delete(email)
      if (count > 0) failures.set(email, count)
      if (failures.size > REMEMBERED_ADDRESSES) failures.delete(failures.keys().next().value!)
      return isRight
    },
  }
}

/** Every stored password depends on these. */
const KEY_BYTES = 32
const COST: ScryptOptions = { N: 2 ** 15, r: 8, p: 3, maxmem: 64 * 1024 * 1024 }
const NOBODY = [Buffer.alloc(16), Buffer.alloc(KEY_BYTES)].map((bytes) => bytes.toString('base64')).join('$')

const scryptAsync = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

/** One at a time: this keeps a processor busy, and the rest of the process needs the same few threads for its files. */
function createDerivation(cost: ScryptOptions): (password: string, salt: Buffer) => Promise<Buffer> {
  let last: Promise<unknown> = Promise.resolve()
  return (password, salt) => {
    const key = last.then(() => scryptAsync(password.normalize('NFKC'), salt, KEY_BYTES, cost))
    last = key.catch(() => {})
    return key
  }
}
