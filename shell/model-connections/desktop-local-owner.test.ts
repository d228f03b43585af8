import { expect, test, vi } from 'vitest'
import { createDesktopLocalOwnerService, type DesktopLocalOwnerOptions } from './desktop-local-owner.ts'
import { PLAIN_CRYPTOGRAPHY } from './legacy-vault.fixture.ts'

const apiOrigin = 'https://api.test//'

/** The cloud service takes the token for the user's name. */
const fetchFn = vi.fn(async (_url: string | URL | Request, init?: RequestInit) => {
  const user = new Headers(init?.headers).get('authorization')?.slice('Bearer '.length)
  return Response.json({
    authenticated: user !== 'nobody',
    user: user === 'blank' ? ' ' : user,
    principal_type: 'user',
  })
})

function openService(stored = new Map<string, unknown>(), options: Partial<DesktopLocalOwnerOptions> = {}) {
  return createDesktopLocalOwnerService({
    readAppLocalKv: async (key) => stored.get(key) ?? null,
    writeAppLocalKv: async (key, value) => stored.set(key, value),
    fetchFn,
    ...PLAIN_CRYPTOGRAPHY,
    ...options,
  })
}

test('a user is always the same owner here, and another one elsewhere', async () => {
  const stored = new Map<string, unknown>()
  const service = openService(stored)
  const request = { runtimeToken: ' ada ', apiOrigin }
  const [ada, again] = await Promise.all([service.establish(request), service.establish(request)])
  expect(ada).toEqual({
    localOwnerId: expect.stringMatching(/^owner_[\w-]{32}$/),
    principalType: 'user',
    runtimeTokenExpiresAt: null,
    establishedAt: expect.any(String),
  })
  expect(again.localOwnerId).toBe(ada.localOwnerId)
  expect(fetchFn).toHaveBeenCalledWith(
    'https://api.test/api/v1/llm-proxy/v1/auth-check',
    expect.objectContaining({ cache: 'no-store' }),
  )
  expect((await openService(stored).establish(request)).localOwnerId).toBe(ada.localOwnerId)
  expect((await openService().establish(request)).localOwnerId).not.toBe(ada.localOwnerId)

  const bob = await service.establish({ ...request, runtimeToken: 'bob' })
  expect(bob.localOwnerId).not.toBe(ada.localOwnerId)
  service.requireCurrentOwner().localOwnerId = 'changed'
  expect(service.requireCurrentOwner()).toEqual(bob)
})

test('without a validated user there is no owner, and a failure changes nothing', async () => {
  const service = openService()
  const none = expect.objectContaining({ code: 'QUILLSTEAD_LOCAL_OWNER_REQUIRED' })
  expect(() => service.requireCurrentOwner()).toThrow(none)
  const ada = await service.establish({ runtimeToken: 'ada', apiOrigin })
  fetchFn.mockClear()
  await expect(service.establish({ runtimeToken: ' ', apiOrigin })).rejects.toThrow('runtime token is required')
  await expect(service.establish({ runtimeToken: 'bob', apiOrigin: '/' })).rejects.toThrow('origin is required')
  await expect(service.establish({ runtimeToken: 'bob', apiOrigin: 'ftp://api.test' })).rejects.toThrow('HTTP(S)')
  expect(fetchFn).not.toHaveBeenCalled()
  for (const runtimeToken of ['nobody', 'blank']) {
    await expect(service.establish({ runtimeToken, apiOrigin })).rejects.toThrow('returned no user')
  }
  fetchFn.mockResolvedValueOnce(new Response(null, { status: 503 }))
  await expect(service.establish({ runtimeToken: 'bob', apiOrigin })).rejects.toThrow('HTTP 503')
  expect(service.requireCurrentOwner()).toEqual(ada)
  service.clear()
  expect(() => service.requireCurrentOwner()).toThrow(none)
})

test('without secure storage no key is made', async () => {
  const stored = new Map<string, unknown>()
  const service = openService(stored, { encryptionAvailable: () => false })
  for (let attempt = 0; attempt < 2; attempt += 1) {
    await expect(service.establish({ runtimeToken: 'ada', apiOrigin })).rejects.toThrow('系统安全存储不可用')
  }
  expect(stored.size).toBe(0)
})
