import { messageOf, statusOf } from '../diagnostics/thrown-values.ts'
import type { AuthFlowApi, AuthFlowMethod, AuthFlowReply, AuthFlowRequest } from './auth-flow-api.ts'
import { createFlowRecord, storedFlowRecord, type AuthFlowRecord, type AuthFlowStorage } from './auth-flow-record.ts'

/** Shows the page on which Google asks the user. */
export interface AuthorizationWindow {
  navigate(url: string): unknown
  close(): void
}

/** From a mail of the service. */
export interface MagicLink {
  flowId: string
  token: string
}

export type AuthFlowText = 'retryError' | 'resumeFirst'

export interface AuthFlowOptions {
  api: Pick<AuthFlowApi, 'start' | 'read' | 'action' | 'claim'>
  applicationId?: string
  clientApp: string
  storage: AuthFlowStorage
  message(key: AuthFlowText): string
  sanitizeMessage?(text: string, fallback: string): string
  onError?(text: string): void
  openAuthorization(): AuthorizationWindow
  redirectUri: string
  /** Takes the new sign-in over. */
  authenticated(reply: AuthFlowReply): Promise<void>
}

export interface Cell<Value> {
  value: Value
}

/** Makes the cells of a controller observable. */
export type CreateCell = <Value>(value: Value) => Cell<Value>

export interface AuthFlowController {
  /** How the flow stood when the service was last asked. */
  readonly flow: Cell<AuthFlowReply | null>
  readonly method: Cell<AuthFlowMethod | null>
  /** To which the code goes; empty when another client has started the flow. */
  readonly email: Cell<string>
  readonly busy: Cell<boolean>
  /** Of the last step; empty when it went well. */
  readonly error: Cell<string>
  /** A link from a mail waits for the user's word. */
  readonly linkPending: Cell<boolean>
  start(method: AuthFlowMethod, email?: string, consent?: boolean): Promise<void>
  /** Asks how the flow stands; after a reload it is taken up again. */
  refresh(): Promise<void>
  /** Proves the address by the code, or by the link that waits. */
  verify(code?: string): Promise<void>
  cancel(): Promise<void>
  /** Takes up what an earlier page has left, and the link that led to this one. */
  resume(link?: MagicLink | null): Promise<void>
  reopenGoogle(): Promise<void>
  /** Replaces a flow that waits for its code by a new one to the same address. */
  resendEmail(): Promise<void>
  /** Begins a flow that has ended once more, to the same address. */
  startAgain(): Promise<void>
  dispose(): void
}

const POLL_MS = 1500
const MAX_REGISTRATIONS = 3

/** The client's side of a sign-in in steps: starts a flow, proves who the user is, and claims the tokens. */
export function createAuthFlowController(
  options: AuthFlowOptions,
  createCell: CreateCell = (value) => ({ value }),
): AuthFlowController {
  const { api, applicationId, clientApp, message } = options
  const stored = storedFlowRecord(options.storage, `${applicationId ?? 'quillstead'}.auth.flow.v2.${clientApp}`)
  const flow = createCell<AuthFlowReply | null>(null)
  const method = createCell<AuthFlowMethod | null>(null)
  const email = createCell('')
  const busy = createCell(false)
  const error = createCell('')
  const linkPending = createCell(false)

  let record: AuthFlowRecord | null = null
  let lastRequest: AuthFlowRequest | undefined
  let magicToken = ''
  let isClaimed = false
  let isDisposed = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let authorization: AuthorizationWindow | undefined

  /** One step at a time. A failure leaves the record, so that the user can try again or give up. */
  async function step(work: () => Promise<void>): Promise<void> {
    if (busy.value || isDisposed) return
    busy.value = true
    error.value = ''
    try {
      await work()
    } catch (failure) {
      report(failure)
    } finally {
      busy.value = false
    }
  }

  function report(failure: unknown) {
    if (isDisposed) return
    const fallback = message('retryError')
    const text = messageOf(failure)
    error.value = options.sanitizeMessage?.(text, fallback) ?? (text || fallback)
    options.onError?.(error.value)
  }

  function keep(newRecord: AuthFlowRecord | null) {
    record = newRecord
    stored.write(record)
  }

  function show(shown: AuthFlowRecord | null) {
    lastRequest = shown?.request
    method.value = shown?.method ?? null
    email.value = shown?.request?.email ?? ''
  }

  function closeAuthorization() {
    authorization?.close()
    authorization = undefined
  }

  /** Only Google answers by itself; for a mail the user comes back with the code. */
  function schedulePoll() {
    clearTimeout(timer)
    if (isDisposed || flow.value?.status !== 'pending' || method.value !== 'google') return
    timer = setTimeout(() => (busy.value ? schedulePoll() : void refresh()), POLL_MS)
  }

  /** Goes on as long as the service can without the user. */
  async function apply(reply: AuthFlowReply): Promise<void> {
    for (let registrations = 0; !isDisposed; registrations++) {
      const { status, continuation } = reply
      if (!status) throw new Error(message('retryError'))
      flow.value = reply
      if (status !== 'pending') {
        clearTimeout(timer)
        closeAuthorization()
      }
      if (ENDED.includes(status) || (status === 'verified' && continuation === 'originating_client')) keep(null)
      if (status === 'ready') return claim()
      if (status !== 'verified' || !record) return schedulePoll()
      if (registrations === MAX_REGISTRATIONS) throw new Error(message('retryError'))
      reply = await api.action(record.id, record.secret, 'registration', { idempotency_key: record.claimKey })
    }
  }

  async function claim() {
    if (!record || isClaimed) return
    const { id, secret, claimKey } = record
    const reply = await api.claim(id, secret, claimKey)
    if (isDisposed) return
    if (!reply.token?.access_token || !reply.user?.id) throw new Error(message('retryError'))
    await options.authenticated(reply)
    isClaimed = true
    keep(null)
    // The user is signed in, whatever becomes of it.
    await api.action(id, secret, 'ack').catch(() => {})
  }

  async function start(startMethod: AuthFlowMethod, address?: string, consent = false) {
    if (busy.value || isDisposed) return
    if (startMethod === 'google' && !openAuthorization()) return
    await step(async () => {
      if (record) throw new Error(message('resumeFirst'))
      const request: AuthFlowRequest = {
        flow_id: crypto.randomUUID(),
        method: startMethod,
        ...(applicationId && { application_id: applicationId }),
        ...(clientApp === 'desktop'
          ? { client_type: 'desktop', client_app: 'desktop' }
          : { client_type: 'web', client_app: clientApp }),
        ...(startMethod === 'email' && { email: address }),
        redirect_uri: options.redirectUri,
        marketing_email_consent: consent,
      }
      const newRecord = createFlowRecord(request.flow_id, startMethod, request)
      isClaimed = false
      keep(newRecord)
      show(newRecord)
      const reply = await api.start(request, newRecord.secret)
      if (reply.auth_url) await authorization?.navigate(reply.auth_url)
      await apply(reply)
    })
    if (error.value) closeAuthorization()
  }

  /** In the user's own click, since browsers refuse windows that come later. */
  function openAuthorization(): boolean {
    try {
      authorization = options.openAuthorization()
      return true
    } catch (failure) {
      report(failure)
      return false
    }
  }

  function refresh() {
    return step(async () => {
      if (!record) return
      const { id, secret, request } = record
      const isKnown = flow.value !== null || !request
      await apply(await (isKnown ? api.read(id, secret) : api.start(request, secret)))
    })
  }

  function cancel() {
    return step(async () => {
      const status = flow.value?.status
      if (record && status && !ENDED.includes(status)) await abandon(record)
      clearTimeout(timer)
      closeAuthorization()
      keep(null)
      show(null)
      flow.value = null
      forgetLink()
    })
  }

  /** A flow that the service won't cancel, such as one that it no longer knows, must not hold the user. */
  async function abandon({ id, secret }: AuthFlowRecord) {
    try {
      await api.action(id, secret, 'cancel')
    } catch (failure) {
      const status = statusOf(failure) ?? 0
      if (status < 400 || status >= 500) throw failure
    }
  }

  function forgetLink() {
    linkPending.value = false
    magicToken = ''
  }

  return {
    flow,
    method,
    email,
    busy,
    error,
    linkPending,
    start,
    refresh,
    cancel,

    verify: (code) =>
      step(async () => {
        if (!record) return
        const proof = linkPending.value ? { token: magicToken } : { code }
        const reply = await api.action(record.id, record.secret, 'verify', proof)
        forgetLink()
        await apply(reply)
      }),

    async resume(link) {
      try {
        record = stored.read()
        if (link) {
          const isKnown = record?.id === link.flowId
          magicToken = link.token
          linkPending.value = true
          keep(isKnown ? record : createFlowRecord(link.flowId, 'email'))
        }
        show(record)
      } catch (failure) {
        return report(failure)
      }
      if (record && !linkPending.value) await refresh()
    },

    async startAgain() {
      const request = lastRequest
      if (busy.value || record || !request) return
      await cancel()
      await start(request.method, request.email, request.marketing_email_consent)
    },

    async reopenGoogle() {
      const url = flow.value?.auth_url
      if (!url || !openAuthorization()) return
      try {
        await authorization?.navigate(url)
      } catch (failure) {
        report(failure)
      }
    },

    async resendEmail() {
      const request = record?.request
      if (busy.value || request?.method !== 'email' || flow.value?.status !== 'pending') return
      await cancel()
      if (!record && !isClaimed) await start('email', request.email, request.marketing_email_consent)
    },

    dispose() {
      isDisposed = true
      clearTimeout(timer)
      closeAuthorization()
    },
  }
}

const ENDED: readonly unknown[] = ['completed', 'failed', 'cancelled', 'expired']
