import { register, startTestService } from '@quillstead/cloud/service.fixture'
import { expect, test, vi } from 'vitest'
import { fetchFrom, sessionOf } from './cloud.fixture.ts'
import { createCloudClient } from './cloud-client.ts'

async function signedInClient() {
  const service = await startTestService()
  const { token, user } = await register(service)
  const fetchImpl = vi.fn(fetchFrom(service))
  const cloud = createCloudClient(fetchImpl)
  cloud.configure(sessionOf(token.access_token, token.refresh_token))
  const me = () => cloud.ask<{ user: { id: string } }>('GET', '/api/v1/auth/me')
  return { service, cloud, me, user, fetchImpl }
}

test('an expired access token is renewed once for all who ask', async () => {
  const { service, me, user, fetchImpl } = await signedInClient()
  service.clock.now += 2 * 60 * 60 * 1000
  const answers = await Promise.all([me(), me(), me()])
  expect(answers.map((answer) => answer.user.id)).toEqual([user.id, user.id, user.id])
  const renewals = fetchImpl.mock.calls.filter(([url]) => String(url).endsWith('/refresh'))
  expect(renewals).toHaveLength(1)
})

test('only a refused renewal ends the sign-in', async () => {
  const { service, cloud, me } = await signedInClient()
  service.clock.now += 2 * 60 * 60 * 1000
  service.fail('POST /api/v1/auth/refresh', 503)
  const unavailable = { code: 'DEVICE_CONTROL_PLANE_UNAVAILABLE', retryable: true }
  await expect(me()).rejects.toMatchObject(unavailable)
  service.clock.now += 365 * 24 * 60 * 60 * 1000
  await expect(me()).rejects.toMatchObject({ code: 'AUTH_SESSION_EXPIRED', retryable: false })

  cloud.clear()
  await expect(me()).rejects.toMatchObject({ code: 'AUTH_SESSION_MISSING' })
})

test('a service that is away, or that something else answers for, may be back later', async () => {
  const answer = vi.fn<typeof fetch>().mockRejectedValueOnce(new TypeError('refused'))
  answer.mockResolvedValueOnce(new Response('<html>', { status: 502 }))
  answer.mockResolvedValueOnce(new Response('<html>', { status: 200 }))
  answer.mockResolvedValueOnce(new Response('<html>', { status: 401 }))
  answer.mockResolvedValueOnce(new Response('<html>', { status: 403 }))
  const cloud = createCloudClient(answer)
  cloud.configure(sessionOf('token'))
  for (let round = 0; round < 4; round++) {
    await expect(cloud.ask('GET', '/')).rejects.toMatchObject({ code: 'DEVICE_CONTROL_PLANE_UNAVAILABLE' })
  }
})
