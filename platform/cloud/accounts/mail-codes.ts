import { randomInt, timingSafeEqual } from 'node:crypto'
import { Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import type { Language, Text } from '../texts.ts'
import { digest } from './logins.ts'

/** A mail that nobody sends: whoever runs the service shows it to the person at this computer, and to nobody else. */
export interface Mail {
  to: string
  purpose: MailPurpose
  code: string
  subject: string
  /** How long the code holds. */
  lifetimeMs: number
}

export type MailPurpose = 'sign_in' | 'register' | 'reset_password'

export interface MailCodes {
  /** Tells whoever signs in where the code appears. */
  readonly place: Text
  /** Within a minute there is no second code: the earlier one still holds. */
  send(to: string, purpose: MailPurpose, language: Language): SentCode
  /**
   * Compares with the code of this id, else with the latest. A right answer uses the code up. 'over': it is too old, or
   * there is none.
   */
  check(email: string, purpose: MailPurpose, code: string, id?: number): 'right' | 'wrong' | 'over'
}

export interface SentCode {
  id: number
  isEarlier: boolean
}

export interface MailCodesDependencies {
  store: Store
  now(): number
  deliver(mail: Mail): void
  place: Text
  /** The code has been used. */
  withdraw?(to: string, purpose: MailPurpose): void
  /** Somebody guesses at codes: until then none is taken for this address. */
  paused?(email: string, until: Date): void
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const CODE_LIFETIME = 10 * MINUTE
/** For an address, whoever enters them. Few enough to guess nothing, too many to keep somebody out by the way. */
const WRONG_ONES_AN_HOUR = 100
/** To strangers, all together: nobody must bury the application in notices, nor keep those out who belong here. */
const STRANGERS_A_MINUTE = 5

export function createMailCodes(dependencies: MailCodesDependencies): MailCodes {
  const { store, now, deliver, place, withdraw, paused } = dependencies

  function isYounger(at: number, span: number): boolean {
    // A clock that was set back must not hold anybody up.
    return at <= now() && now() < at + span
  }

  function findLatest(email: string, purpose: MailPurpose): CodeRow | undefined {
    const latest = 'SELECT * FROM mail_codes WHERE email = ? AND purpose = ? ORDER BY id DESC LIMIT 1'
    return store.get<CodeRow>(latest, email, purpose)
  }

  function wrongOnes(email: string): WrongCodes {
    const counted = store.get<WrongCodes>('SELECT count, since FROM wrong_codes WHERE email = ?', email)
    return counted && isYounger(counted.since, HOUR) ? counted : { count: 0, since: now() }
  }

  function refuseGuesses(email: string): void {
    if (wrongOnes(email).count >= WRONG_ONES_AN_HOUR) throw new Refusal('code_paused')
  }

  function countWrongOne(email: string): void {
    const { count, since } = wrongOnes(email)
    store.run('DELETE FROM wrong_codes WHERE since <= ?', now() - HOUR)
    store.run('REPLACE INTO wrong_codes VALUES (?, ?, ?)', email, count + 1, since)
    if (count + 1 === WRONG_ONES_AN_HOUR) paused?.(email, new Date(since + HOUR))
  }

  return {
    place,

    send(to, purpose, language) {
      refuseGuesses(to)
      const earlier = findLatest(to, purpose)
      if (earlier && isYounger(earlier.sent_at, MINUTE)) return { id: earlier.id, isEarlier: true }
      const { isKnown, strangers } = store.get<Turns>(TURNS, to, now() - MINUTE, now())!
      if (!isKnown && strangers >= STRANGERS_A_MINUTE) throw new Refusal('code_too_soon')

      const code = String(randomInt(1_000_000)).padStart(6, '0')
      store.run('DELETE FROM mail_codes WHERE sent_at < ?', now() - CODE_LIFETIME)
      const { id } = store.get<Pick<CodeRow, 'id'>>(
        'INSERT INTO mail_codes (email, purpose, digest, sent_at) VALUES (?, ?, ?, ?) RETURNING id',
        to,
        purpose,
        digest(code),
        now(),
      )!
      const subject = SUBJECTS[purpose][language].replace('{to}', () => to)
      deliver({ to, purpose, code, subject, lifetimeMs: CODE_LIFETIME })
      return { id, isEarlier: false }
    },

    check(email, purpose, code, id) {
      refuseGuesses(email)
      const latest = findLatest(email, purpose)
      const sent = id === undefined ? latest : store.get<CodeRow>('SELECT * FROM mail_codes WHERE id = ?', id)
      if (!sent || !isYounger(sent.sent_at, CODE_LIFETIME)) return 'over'
      if (!timingSafeEqual(sent.digest, digest(code.trim()))) {
        countWrongOne(email)
        return 'wrong'
      }
      store.run('DELETE FROM mail_codes WHERE id = ?', sent.id)
      // Whoever waits for a later one still has to see it.
      if (sent.id === latest?.id) withdraw?.(email, purpose)
      return 'right'
    },
  }
}

const SUBJECTS: Record<MailPurpose, Text> = {
  sign_in: { en: 'Sign-in code for {to}', zh: '{to} 的登录验证码' },
  register: { en: 'Registration code for {to}', zh: '{to} 的注册验证码' },
  reset_password: { en: 'Code for a new password of {to}', zh: '{to} 的密码重置验证码' },
}

/** Whether this address has an account or an invitation that holds, and how many others without have just had a code. */
const TURNS = `WITH known AS (
    SELECT email FROM accounts UNION ALL SELECT email FROM invitations
      WHERE email IS NOT NULL AND revoked_at IS NULL AND expires_at > ?3 AND redemptions < max_redemptions
  )
  SELECT ?1 IN known AS isKnown,
    (SELECT count(*) FROM mail_codes WHERE sent_at > ?2 AND sent_at <= ?3 AND email NOT IN known) AS strangers`

interface Turns {
  isKnown: 0 | 1
  strangers: number
}

interface CodeRow {
  id: number
  digest: Uint8Array
  sent_at: number
}

interface WrongCodes {
  count: number
  since: number
}
