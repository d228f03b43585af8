/*
 * Checks, through a small subclass and a fake API that records its requests, how a service puts
 * together paths, queries and upload forms.
 */
import { expect, test } from 'vitest'
import { BaseApiService } from './api-service.ts'
import { API, installApi, reply } from './http.fixture.ts'

class NoteService extends BaseApiService {
  list(params: object) {
    return this.getPaginatedList(this.buildPath('/notes'), params)
  }

  attach(file: Blob) {
    return this.uploadFile(this.buildPath('/files'), file, { title: 'a' })
  }
}

test('a service asks below its endpoint', async () => {
  const seen = installApi(() => reply({ data: [] }))
  const notes = new NoteService('/v1/notebook')
  // A zero must not count as absent, unlike null and undefined.
  await notes.list({ a: [1, 2], b: null, c: 'x y', d: undefined, e: 0 })
  await notes.list({})
  await notes.attach(new Blob(['text']))
  expect(seen.map(({ url }) => url.slice(API.length))).toEqual([
    '/api/v1/notebook/notes?a=1&a=2&c=x+y&e=0',
    '/api/v1/notebook/notes',
    '/api/v1/notebook/files',
  ])
  const form = seen[2]?.init.body
  expect(form instanceof FormData && [...form.keys()]).toEqual(['file', 'title'])
  // The endpoint is refused on construction, before any request could go to a doubled "/api".
  expect(() => new NoteService('/api/v1/notebook')).toThrow('use /v1/... instead of /api/v1/notebook')
})
