import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AuthFlowReply, AuthFlowRequest, AuthFlowStatus } from './auth-flow-api.ts'
import { createAuthFlowController } from './auth-flow-controller.ts'

const KEY = 'quillstead.auth.flow.v2.desktop'
const TOKENS = { token: { access_token: 'access' }, user: { id: 'ann' } }

type Answer = Partial<AuthFlowReply> | Error

/** A page with a service that gives these answers in turn, and stays with the last one. */
function openPage(answers: Record<string, Answer[]> = {}) {
  const calls: unknown[][] = []
  const answer = async (name: string, ...details: unknown[]): Promise<AuthFlowReply> => {
    calls.push([name, ...details])
    const queue = answers[name] ?? [{ status: 'pending' }]
    const next = queue.length > 1 ? queue.shift()! : queue[0]!
    if (next instanceof Error) throw next
    return next
  }
  const window = { navigate: vi.fn(), close: vi.fn() }
  const authenticated = vi.fn(async () => {})
  const controller = createAuthFlowController({
    api: {
      start: (request, secret) => answer('start', request, secret),
      read: (id, secret) => answer('read', id, secret),
      action: (id, secret, name, body) => answer(name, body, id, secret),
      claim: (id, secret, key) => answer('claim', key, id, secret),
    },
    clientApp: 'desktop',
    storage: localStorage,
    message: (key) => key,
    openAuthorization: () => window,
    redirectUri: 'https://page.test/auth',
    authenticated,
  })
  const named = (name: string) => calls.filter(([called]) => called === name)
  return { ...controller, calls, named, names: () => calls.map(([name]) => name), window, authenticated }
}

const stored = () => JSON.parse(localStorage.getItem(KEY) ?? 'null') as Record<string, unknown> | null
const refused = (status: number) => Object.assign(new Error('refused'), { status })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  localStorage.clear()
})

test('a code signs the user in, once', async () => {
  const page = openPage({
    verify: [refused(400), { status: 'verified' }],
    registration: [{ status: 'ready' }],
    claim: [TOKENS],
    ack: [refused(500)],
  })
  await page.start('email', 'ann@mail.test', true)
  const request = page.calls[0]![1] as AuthFlowRequest
  expect(request).toMatchObject({
    method: 'email',
    email: 'ann@mail.test',
    client_type: 'desktop',
    client_app: 'desktop',
    redirect_uri: 'https://page.test/auth',
    marketing_email_consent: true,
  })
  expect(stored()).toMatchObject({ id: request.flow_id, method: 'email', request })

  await page.verify('111111')
  expect([page.error.value, page.busy.value]).toEqual(['refused', false])
  await page.verify('123456')
  const [[, registration]] = page.named('registration') as [[string, { idempotency_key: string }]]
  expect(page.named('claim')).toEqual([['claim', registration.idempotency_key, request.flow_id, expect.any(String)]])
  expect(page.authenticated).toHaveBeenCalledExactlyOnceWith(TOKENS)
  expect([stored(), page.error.value]).toEqual([null, ''])
})

test('a reload takes a Google flow up again, and asks until Google has answered', async () => {
  const before = openPage({ start: [{ status: 'pending', auth_url: 'https://google.test' }] })
  await before.start('google')
  expect(before.window.navigate).toHaveBeenCalledWith('https://google.test')
  before.dispose()

  const page = openPage({ read: [{ status: 'pending' }, new Error('')] })
  await page.resume()
  expect(page.calls).toEqual([before.calls[0]])
  await vi.advanceTimersByTimeAsync(1499)
  expect(page.names()).toEqual(['start'])
  await vi.advanceTimersByTimeAsync(1501)
  expect(page.names()).toEqual(['start', 'read', 'read'])
  expect(page.error.value).toBe('retryError')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(page.names()).toHaveLength(3)
})

test('a failed start can be repeated or given up', async () => {
  const page = openPage({ start: [new Error('unreachable'), { status: 'pending' }] })
  await page.start('email', 'ann@mail.test')
  await page.start('email', 'bob@mail.test')
  expect([page.names(), page.error.value]).toEqual([['start'], 'resumeFirst'])
  await page.refresh()
  expect(page.calls[1]).toEqual(page.calls[0])

  const other = openPage({ start: [new Error('unreachable')] })
  localStorage.clear()
  await other.start('email', 'ann@mail.test')
  await other.cancel()
  expect([other.names(), other.method.value, stored()]).toEqual([['start'], null, null])
})

test.each([
  [404, null],
  [503, 'email'],
])('a cancellation that is answered with %i leaves the method %j', async (status, method) => {
  const page = openPage({ cancel: [refused(status)] })
  await page.start('email', 'ann@mail.test')
  await page.cancel()
  expect(page.method.value).toBe(method)
})

test.each<AuthFlowStatus>(['expired', 'failed'])('a flow that is %s needs no cancellation', async (status) => {
  const page = openPage({ start: [{ status }] })
  await page.start('email', 'ann@mail.test')
  expect(stored()).toBeNull()
  await page.cancel()
  expect([page.names(), page.flow.value]).toEqual([['start'], null])
})

test('a link from a mail waits for the user, and belongs to the flow that it names', async () => {
  const first = openPage()
  await first.start('email', 'ann@mail.test')
  const known = stored()!

  const page = openPage({ verify: [{ status: 'verified', continuation: 'originating_client' }] })
  await page.resume({ flowId: String(known['id']), token: 'once' })
  expect([page.names(), page.linkPending.value, stored()]).toEqual([[], true, known])
  await page.verify('123456')
  expect(page.calls).toEqual([['verify', { token: 'once' }, known['id'], known['secret']]])
  expect([page.linkPending.value, stored()]).toEqual([false, null])

  const other = openPage()
  await other.resume({ flowId: 'elsewhere', token: 'once' })
  expect(stored()).toMatchObject({ id: 'elsewhere', method: 'email' })
  expect(stored()).not.toHaveProperty('request')
  await other.refresh()
  expect(other.names()).toEqual(['read'])
})

test('a service that verifies without end is left alone', async () => {
  const page = openPage({ verify: [{ status: 'verified' }], registration: [{ status: 'verified' }] })
  await page.start('email', 'ann@mail.test')
  await page.verify('123456')
  expect(page.named('registration')).toHaveLength(3)
  expect(page.error.value).toBe('retryError')
})

test('a claim without a user signs nobody in', async () => {
  const page = openPage({ start: [{ status: 'ready' }], claim: [{ ...TOKENS, user: {} }] })
  await page.start('email', 'ann@mail.test')
  expect([page.error.value, page.authenticated.mock.calls]).toEqual(['retryError', []])
  expect(stored()).not.toBeNull()
})

test('another mail begins a new flow to the same address', async () => {
  const page = openPage()
  await page.resendEmail()
  expect(page.calls).toEqual([])
  await page.start('email', 'ann@mail.test', true)
  await page.resendEmail()
  expect(page.names()).toEqual(['start', 'cancel', 'start'])
  const [first, second] = page.named('start').map(([, request]) => request as AuthFlowRequest)
  expect(second).toEqual({ ...first, flow_id: expect.any(String) as string })
  expect(second!.flow_id).not.toBe(first!.flow_id)
})

test('a code that no longer holds is replaced by a new one for the same address', async () => {
  const page = openPage({ start: [{ status: 'pending' }], verify: [{ status: 'failed' }] })
  await page.start('email', 'ann@mail.test', true)
  await page.startAgain()
  await page.verify('111111')
  await page.startAgain()
  expect(page.names()).toEqual(['start', 'verify', 'start'])
  const [first, second] = page.named('start').map(([, request]) => request as AuthFlowRequest)
  expect(second).toEqual({ ...first, flow_id: expect.any(String) as string })
  expect([second!.flow_id !== first!.flow_id, page.flow.value?.status]).toEqual([true, 'pending'])
})

test('what comes after the page has gone changes nothing', async () => {
  const page = openPage({ start: [{ status: 'ready' }], claim: [TOKENS] })
  const starting = page.start('email', 'ann@mail.test')
  page.dispose()
  await starting
  expect([page.names(), page.flow.value]).toEqual([['start'], null])
  expect(stored()).not.toBeNull()
})
