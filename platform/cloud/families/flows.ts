/*
 * Takes an e-mail address to a login by way of one stored row per flow. A flow goes from pending
 * through verified and ready to completed, or ends as failed, cancelled or expired. Steps read it
 * through flowOf, which checks the secret and works out expiry, and pass it on through move. An
 * account is created only at registration, after the code has been proved, and tokens are given
 * only while the flow is ready.
 */
import { timingSafeEqual } from 'node:crypto'
import { Type } from '@fastify/type-provider-typebox'
import { describeUser, type Accounts } from '../accounts/accounts.ts'
import { digest, type Logins } from '../accounts/logins.ts'
import type { MailCodes } from '../accounts/mail-codes.ts'
import { checkEmail } from '../accounts/rules.ts'
import { OPEN, type CloudApp } from '../app.ts'
import { accepted, languageOf, notAvailableHere, Refusal, type Asked } from '../reply.ts'
import type { Store } from '../store.ts'
import { EARLIER_CODE_HOLDS } from '../texts.ts'

export interface FlowsDependencies {
  store: Store
  accounts: Accounts
  logins: Logins
  mailCodes: MailCodes
  now(): number
}

/**
 * Signing in by an e-mail code, with or without an account: start, verify, registration, claim, ack. A page that was
 * reloaded repeats its last step, so every step can be repeated. Whoever knows a flow's secret owns it.
 */
export function serveFlows(app: CloudApp, dependencies: FlowsDependencies): void {
  const { store, accounts, logins, mailCodes, now } = dependencies

  /** Who waits for a mail is told where its code appears instead. */
  function describe(status: FlowStatus, request: Asked, notice = mailCodes.place) {
    return accepted(status === 'pending' ? { status, notice: notice[languageOf(request)] } : { status })
  }

  // An unknown id gives null, so that a start can create the flow; a known id with a wrong secret
  // throws instead, which keeps anyone from taking over a flow by its id.
  function find(id: string, secret: string): Flow | null {
    const flow = store.get<FlowRow>(
      `SELECT id, secret, email, status, code_id AS codeId, tries_left AS triesLeft, login_id AS loginId,
        expires_at AS expiresAt FROM flows WHERE id = ?`,
      id,
    )
    if (!flow) return null
    // Both sides are digests and so equally long; timingSafeEqual throws on different lengths.
    if (!timingSafeEqual(flow.secret, digest(secret))) throw new Refusal('flow_unknown')
    // Expiry is worked out on reading and not stored. After eleven quiet minutes a pending flow
    // reads as expired, but a failed one still as failed.
    return flow.expiresAt > now() || OVER.includes(flow.status) ? flow : { ...flow, status: 'expired' }
  }

  function flowOf({ params, headers }: FlowRequest): Flow {
    const flow = find(params.id, headers['x-auth-flow-secret'])
    if (!flow) throw new Refusal('flow_unknown')
    return flow
  }

  // Each move grants ten more minutes: a flow verified in its ninth minute has until the
  // nineteenth to register.
  function move({ id }: Flow, status: FlowStatus): FlowStatus {
    store.run('UPDATE flows SET status = ?, expires_at = ? WHERE id = ?', status, now() + STEP_LIFETIME, id)
    return status
  }

  app.post(
    '/api/v1/auth/flows',
    {
      ...OPEN,
      schema: {
        headers: FlowHeaders,
        body: Type.Object({
          flow_id: Type.String({ minLength: 16, maxLength: 100 }),
          method: Type.Union([Type.Literal('email'), Type.Literal('google')]),
          email: Type.Optional(Type.String()),
        }),
      },
    },
    async (request) => {
      const { flow_id: id, method, email = '' } = request.body
      const secret = request.headers['x-auth-flow-secret']
      if (method === 'google') throw notAvailableHere()
      // A repeated start sends no mail and leaves the tries as they are. The address it names this
      // time is not looked at.
      const known = find(id, secret)
      if (known) return describe(known.status, request)

      const to = checkEmail(email)
      // Comes before the row is written, so an address that has to wait leaves no flow behind.
      const code = mailCodes.send(to, 'sign_in', languageOf(request))
      // Ended flows are kept for ten more minutes, so that a page can still read how they ended.
      // They are cleared away only when another flow starts.
      store.run('DELETE FROM flows WHERE expires_at < ?', now() - STEP_LIFETIME)
      store.run(
        `INSERT INTO flows (id, secret, email, status, expires_at, code_id, tries_left)
          VALUES (?, ?, ?, 'pending', ?, ?, ?)`,
        id,
        digest(secret),
        to,
        now() + STEP_LIFETIME,
        code.id,
        TRIES,
      )
      return describe('pending', request, code.isEarlier ? EARLIER_CODE_HOLDS : mailCodes.place)
    },
  )

  app.get('/api/v1/auth/flows/:id', { ...OPEN, schema: ONE_FLOW }, async (request) => {
    return describe(flowOf(request).status, request)
  })

  // No mail is sent, so there are no links whose tokens could be right.
  const Proof = Type.Object({ code: Type.Optional(Type.String()), token: Type.Optional(Type.String()) })
  app.post('/api/v1/auth/flows/:id/verify', { ...OPEN, schema: { ...ONE_FLOW, body: Proof } }, async (request) => {
    const flow = flowOf(request)
    // A repeated verify gets the status that was reached, without checking a code or spending a
    // try.
    if (flow.status !== 'pending') return describe(flow.status, request)
    // The code id ties the check to the code this flow began with, even if a newer one has since
    // been sent to the address.
    const outcome = mailCodes.check(flow.email, 'sign_in', request.body.code ?? '', flow.codeId)
    if (outcome === 'wrong') {
      store.run('UPDATE flows SET tries_left = tries_left - 1 WHERE id = ?', flow.id)
      // This count was read before the subtraction: at 5, 4, 3 and 2 the code may be tried again,
      // and at 1 the flow goes on to fail.
      if (flow.triesLeft > 1) throw new Refusal('code_wrong')
    }
    return describe(move(flow, outcome === 'right' ? 'verified' : 'failed'), request)
  })

  app.post('/api/v1/auth/flows/:id/registration', { ...OPEN, schema: ONE_FLOW }, async (request) => {
    const flow = flowOf(request)
    if (flow.status === 'pending') throw new Refusal('flow_not_verified')
    if (flow.status !== 'verified') return describe(flow.status, request)
    // Account and status change together; the lookup lets an existing account be used instead of a
    // second one being made.
    return store.transaction(() => {
      if (!accounts.findByEmail(flow.email)) accounts.create(flow.email)
      return describe(move(flow, 'ready'), request)
    })
  })

  app.post('/api/v1/auth/flows/:id/claim', { ...OPEN, schema: ONE_FLOW }, async (request) => {
    const flow = flowOf(request)
    const account = accounts.findByEmail(flow.email)
    if (flow.status !== 'ready' || !account) throw new Refusal('flow_unknown')
    return store.transaction(() => {
      // The login id is kept in the flow, so a repeated claim renews that login instead of
      // beginning another. The status stays ready and its end is not put off.
      const token = flow.loginId ? logins.renew(flow.loginId) : logins.begin(account.id)
      store.run('UPDATE flows SET login_id = ? WHERE id = ?', token.login_session_id, flow.id)
      return accepted({ status: flow.status, token, user: describeUser(account) })
    })
  })

  for (const [step, status] of [
    ['ack', 'completed'],
    ['cancel', 'cancelled'],
  ] as const) {
    app.post(`/api/v1/auth/flows/:id/${step}`, { ...OPEN, schema: ONE_FLOW }, async (request) => {
      return describe(move(flowOf(request), status), request)
    })
  }
}

type FlowStatus = 'pending' | 'verified' | 'ready' | 'completed' | 'failed' | 'cancelled' | 'expired'

interface Flow {
  id: string
  email: string
  status: FlowStatus
  /** The code that held when it began: others who ask for this address don't change it. */
  codeId: number
  triesLeft: number
  /** Once it has been claimed. */
  loginId: string | null
}

interface FlowRow extends Flow {
  secret: Uint8Array
  expiresAt: number
}

interface FlowRequest {
  params: { id: string }
  headers: { 'x-auth-flow-secret': string }
}

/**
 * In milliseconds. It is both the life of a flow after each move and the time that an ended row is
 * kept.
 */
const STEP_LIFETIME = 10 * 60_000
const TRIES = 5
/**
 * Statuses that time doesn't change. Verified and ready are missing on purpose of the check in
 * find: they expire like pending.
 */
const OVER: readonly FlowStatus[] = ['completed', 'failed', 'cancelled']

/**
 * A secret of fewer than 16 characters is refused by the schema, before any flow is looked up.
 */
const FlowHeaders = Type.Object({ 'x-auth-flow-secret': Type.String({ minLength: 16, maxLength: 1000 }) })
const ONE_FLOW = { headers: FlowHeaders, params: Type.Object({ id: Type.String() }) }
