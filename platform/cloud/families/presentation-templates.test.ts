import { expect, test } from 'vitest'
import { signInByCode, startTestService } from '../service.fixture.ts'

test('has no templates, and says so before a file is taken in', async () => {
  const service = await startTestService()
  const token = await signInByCode(service)
  const lists = ['presentation-templates?scope=all&q=', 'presentation-template-imports?current_only=true']
  for (const list of lists) {
    const { status, json } = await service.ask(`GET /v1/${list}`, { token })
    expect([status, json]).toEqual([200, { items: [], next_cursor: null }])
  }
  for (const one of ['presentation-templates/a/preview', 'presentation-template-imports/a']) {
    expect(await service.ask(`GET /v1/${one}`, { token })).toMatchObject({ status: 404 })
  }
  const headers = { 'content-type': 'multipart/form-data; boundary=part' }
  const body = Buffer.alloc(3 * 1024 * 1024)
  const answer = await service.ask('POST /v1/presentation-templates/imports', { token, headers, body })
  expect(answer).toMatchObject({ status: 422, json: { code: 'not_available_here' } })
})
