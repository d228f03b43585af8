import { describe, expect, it, vi } from 'vitest'
import {
  dispatchTaskHubExternalLink,
  isPublicAddress,
  resolveTrustedTaskHubApiOrigin,
  validateResolvedExternalLink,
} from './task-hub-external-links.ts'

const ADDRESS = '93.184.216.34'
const payload = { decision_token: 'd'.repeat(80), access_token: 'token', api_origin: 'http://127.0.0.1:8011/' }

function decision(changes: object = {}) {
  return {
    url: 'https://jobs.example.com/42?lang=en',
    canonical_host: 'Jobs.Example.com.',
    action_id: '0B0C1D2E-1111-4222-8333-444455556666',
    expires_at: new Date(Date.now() + 60_000).toISOString(),
    resolved_ips: [ADDRESS, '2606:2800:220:1::1'],
    ...changes,
  }
}

function room({ answers = [{ status: 200, data: decision() }, { status: 200 }] as unknown[], now = [ADDRESS] } = {}) {
  const fetchImpl = vi.fn<typeof fetch>(async () => Response.json(answers.shift()))
  const openExternal = vi.fn(async (_url: string) => {})
  const warn = vi.fn()
  const open = (
    request: object = {},
    browserUse: Parameters<typeof dispatchTaskHubExternalLink>[1]['browserUse'] = null,
  ) =>
    dispatchTaskHubExternalLink(
      { ...payload, ...request },
      { browserUse, shell: { openExternal }, fetchImpl, dnsLookup: async () => now, logger: { warn } },
    )
  return { fetchImpl, openExternal, warn, open }
}

const refusal = (code: string) => expect.objectContaining({ name: 'TaskHubExternalLinkSecurityError', code })

describe('the source of a task', () => {
  it('opens in the system browser, and the service is told', async () => {
    const { fetchImpl, openExternal, open } = room()
    expect(await open({ browser_session_id: '  ', access_token: ' token ' })).toEqual({
      action_id: decision().action_id,
      status: 'open_dispatched',
      acknowledged: true,
    })
    expect(openExternal.mock.calls).toEqual([['https://jobs.example.com/42?lang=en']])
    expect(fetchImpl.mock.calls.map(([url]) => url)).toEqual([
      'http://127.0.0.1:8011/api/v1/task-hub/external-links:resolve',
      'http://127.0.0.1:8011/api/v1/task-hub/external-links:ack',
    ])
    expect(fetchImpl.mock.calls[0]![1]).toMatchObject({
      method: 'POST',
      headers: { Authorization: 'Bearer token' },
      body: JSON.stringify({ decision_token: payload.decision_token }),
      redirect: 'error',
    })
  })

  it('opens in the browser of the conversation that names one, and nowhere else', async () => {
    const navigate = vi.fn(async () => {})
    const { openExternal, open } = room()
    await open({ browser_session_id: 'browser:1' }, { navigate })
    expect(navigate).toHaveBeenCalledExactlyOnceWith({
      browserSessionId: 'browser:1',
      url: 'https://jobs.example.com/42?lang=en',
    })
    await expect(room().open({ browser_session_id: 'browser:1' }, {})).rejects.toEqual(
      refusal('TASK_HUB_EMBEDDED_BROWSER_UNAVAILABLE'),
    )
    expect(openExternal).not.toHaveBeenCalled()
  })

  it('is open even if the service does not hear of it', async () => {
    const { warn, open } = room({ answers: [{ status: 200, data: decision() }, { status: 500 }] })
    expect(await open()).toMatchObject({ status: 'open_dispatched', acknowledged: false })
    expect(warn).toHaveBeenCalledOnce()
  })

  it.each([
    [{ surprise: 1 }],
    [{ decision_token: ` ${'d'.repeat(79)} ` }],
    [{ decision_token: 'd'.repeat(2001) }],
    [{ access_token: ' ' }],
    [{ access_token: 't'.repeat(16_385) }],
  ])('asks nobody for %j', async (request) => {
    const { fetchImpl, open } = room()
    await expect(open(request)).rejects.toEqual(refusal('TASK_HUB_EXTERNAL_PAYLOAD_INVALID'))
    expect(fetchImpl).not.toHaveBeenCalled()
  })

  it.each([
    ['TASK_HUB_DECISION_REJECTED', { answers: [{ status: 201, data: decision() }] }],
    ['TASK_HUB_DNS_REBINDING_BLOCKED', { now: [] }],
    ['TASK_HUB_DNS_REBINDING_BLOCKED', { now: [ADDRESS, '93.184.216.35'] }],
    ['TASK_HUB_DNS_REBINDING_BLOCKED', { now: ['127.0.0.1'] }],
  ])('stays closed with %s', async (code, facts) => {
    const { openExternal, open } = room(facts)
    await expect(open()).rejects.toEqual(refusal(code))
    expect(openExternal).not.toHaveBeenCalled()
  })
})

it.each([
  ['https://api.quillstead.test/', 'https://api.quillstead.test'],
  ['http://LOCALHOST:80', 'http://localhost'],
  ['http://[::1]:9000', 'http://[::1]:9000'],
  ['http://api.quillstead.test', 'must use HTTPS'],
  ['file:///etc/passwd', 'must use HTTPS'],
  ['https://api.quillstead.test/api', 'must not contain credentials or a path'],
  ['https://me@api.quillstead.test', 'must not contain credentials or a path'],
  ['https://api.quillstead.test.evil.example', 'not trusted by the desktop shell'],
  ['api', 'is unavailable'],
])('gives the access token to %s: %s', (origin, expected) => {
  const resolve = () => resolveTrustedTaskHubApiOrigin(origin, ['api.quillstead.test'])
  if (expected.startsWith('http')) expect(resolve()).toBe(expected)
  else expect(resolve).toThrow(expected)
})

describe('a decision of the service', () => {
  const site = 'https://jobs.example.com'

  it.each([
    ['TASK_HUB_EXTERNAL_URL_INVALID', { url: 'jobs' }],
    ['TASK_HUB_EXTERNAL_URL_BLOCKED', { url: 'http://jobs.example.com/' }],
    ['TASK_HUB_EXTERNAL_URL_BLOCKED', { url: 'javascript:alert(1)' }],
    ['TASK_HUB_EXTERNAL_URL_BLOCKED', { url: `${site}:8443/` }],
    ['TASK_HUB_EXTERNAL_URL_BLOCKED', { url: `${site}/#part` }],
    ['TASK_HUB_EXTERNAL_URL_BLOCKED', { url: 'https://me:secret@jobs.example.com/' }],
    ['TASK_HUB_EXTERNAL_HOST_MISMATCH', { url: 'https://jobs.example.com.evil.example/' }],
    ['TASK_HUB_EXTERNAL_HOST_MISMATCH', { url: 'https://2130706433/', canonical_host: '127.0.0.1' }],
    ['TASK_HUB_EXTERNAL_HOST_MISMATCH', { url: 'https://[::1]/', canonical_host: '[::1]' }],
    ['TASK_HUB_EXTERNAL_QUERY_BLOCKED', { url: `${site}/?Access_Token=1` }],
    ['TASK_HUB_EXTERNAL_QUERY_BLOCKED', { url: `${site}/?%61pi-key=1` }],
    ['TASK_HUB_EXTERNAL_REDIRECT_BLOCKED', { url: `${site}/?Return-To=home` }],
    ['TASK_HUB_EXTERNAL_REDIRECT_BLOCKED', { url: `${site}/?q=%2F%2Fevil.example` }],
    ['TASK_HUB_EXTERNAL_REDIRECT_BLOCKED', { url: `${site}/?q=see+HTTPS%3A%2F%2Fevil.example` }],
    ['TASK_HUB_DECISION_RESPONSE_INVALID', { action_id: '0b0c1d2e-1111-4222-c333-444455556666' }],
    ['TASK_HUB_DECISION_EXPIRED', { expires_at: new Date(Date.now() - 1000).toISOString() }],
    ['TASK_HUB_DECISION_EXPIRED', { expires_at: undefined }],
    ['TASK_HUB_EXTERNAL_DNS_DECISION_INVALID', { resolved_ips: [] }],
    ['TASK_HUB_EXTERNAL_DNS_DECISION_INVALID', { resolved_ips: [ADDRESS, '10.1.2.3'] }],
  ])('is refused with %s: %j', (code, changes) => {
    expect(() => validateResolvedExternalLink(decision(changes))).toThrow(refusal(code))
  })

  it('may name the usual port', () => {
    expect(validateResolvedExternalLink(decision({ url: `${site}:443/` })).url).toBe(`${site}/`)
  })
})

it('tells public addresses from all others, in every notation', () => {
  const own = ['100.64.0.1', '192.168.1.1', '::ffff:127.0.0.1', '::ffff:7f00:1', '0:0:0:0:0:0:0:1', '::', 'FD00::1']
  const others = ['fe80::1%en0', 'febf::1', 'ff02::1', '2001:db8::1', '2001:0db8::1', 'example.com', '[::1]', '']
  expect([...own, ...others].filter(isPublicAddress)).toEqual([])
  const shown = [ADDRESS, ' 172.32.0.1 ', '::ffff:8.8.8.8', '2606:2800:220:1::1', 'fec0::1']
  expect(shown.filter(isPublicAddress)).toEqual(shown)
})
