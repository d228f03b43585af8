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
  /** Within a minute there is no second code: 'earlier' says that the first one still holds. */
  send(to: string, purpose: MailPurpose, language: Language): 'sent' | 'earlier'
  /** A right answer uses the code up. 'over': it is too old, was guessed at too often, or there is none. */
  check(email: string, purpose: MailPurpose, code: string): 'right' | 'wrong' | 'over'
}

export interface MailCodesDependencies {
  store: Store
  now(): number
  deliver(mail: Mail): void
  place: Text
  /** The code has been used. */
  withdraw?(to: string, purpose: MailPurpose): void
}

const MINUTE = 60_000
const CODE_LIFETIME = 10 * MINUTE
const TRIES = 5
/** To strangers, all together: nobody must bury the application in notices, nor keep those out who belong here. */
const STRANGERS_A_MINUTE = 5

export function createMailCodes({ store, now, deliver, place, withdraw }: MailCodesDependencies): MailCodes {
  function isYounger(sentAt: number, span: number): boolean {
    // A clock that was set back must not hold anybody up.
    return sentAt <= now() && now() < sentAt + span
  }

  function find(email: string, purpose: MailPurpose): CodeRow | undefined {
    return store.get<CodeRow>(
      'SELECT digest, tries_left AS triesLeft, sent_at AS sentAt FROM mail_codes WHERE email = ? AND purpose = ?',
      email,
      purpose,
    )
  }

  return {
    place,

    send(to, purpose, language) {
      const earlier = find(to, purpose)
      const isRecent = earlier !== undefined && isYounger(earlier.sentAt, MINUTE)
      if (isRecent && earlier.triesLeft > 0) return 'earlier'
      const { isKnown, strangers } = store.get<Turns>(TURNS, to, now() - MINUTE, now())!
      if (isRecent || (!isKnown && strangers >= STRANGERS_A_MINUTE)) throw new Refusal('code_too_soon')

      const code = String(randomInt(1_000_000)).padStart(6, '0')
      store.run('DELETE FROM mail_codes WHERE sent_at < ?', now() - CODE_LIFETIME)
      store.run('REPLACE INTO mail_codes VALUES (?, ?, ?, ?, ?)', to, purpose, digest(code), TRIES, now())
      const subject = SUBJECTS[purpose][language].replace('{to}', () => to)
      deliver({ to, purpose, code, subject, lifetimeMs: CODE_LIFETIME })
      return 'sent'
    },
    check(email, purpose, code) {
      const sent = find(email, purpose)
      if (!sent || sent.triesLeft === 0 || !isYounger(sent.sentAt, CODE_LIFETIME)) return 'over'
      if (timingSafeEqual(sent.digest, digest(code.trim()))) {
        store.run('DELETE FROM mail_codes WHERE email = ? AND purpose = ?', email, purpose)
        withdraw?.(email, purpose)
        return 'right'
      }
      store.run('UPDATE mail_codes SET tries_left = tries_left - 1 WHERE email = ? AND purpose = ?', email, purpose)
      return sent.triesLeft > 1 ? 'wrong' : 'over'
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
  digest: Uint8Array
  triesLeft: number
  sentAt: number
}
