/*
 * Asks for the catalog as somebody signed in and expects an empty list within the usual envelope
 * of status and data.
 */
import { expect, it } from 'vitest'
import { signInByCode, startTestService } from '../service.fixture.ts'

it('has no models, and says so in the form that the catalog reads', async () => {
  const service = await startTestService()
  const token = await signInByCode(service)
  const { status, json } = await service.ask('GET /v1/chat/models?enabled_only=true', { token })
  expect([status, json]).toMatchObject([200, { status: 200, data: { models: [] } }])
})
