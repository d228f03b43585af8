/*
 * Checks which requests presentationTemplateApi sends and which answers it refuses. A fake API
 * records each request and supplies the reply, so one test can change the answer between calls
 * while the other compares methods, paths and bodies.
 */
import { expect, test } from 'vitest'
import { API, installApi, reply } from '../../shell/http/http.fixture.ts'
import { presentationTemplateApi } from './presentation-template-api.ts'

const template = { template_id: 'AAAAAAAA-1111-4111-8111-111111111111', version: 3, sha256: 'a'.repeat(64) }
/**
 * The same reference with its id in lower case, which is how the client must send it and expect it
 * back.
 */
const stored = { ...template, template_id: template.template_id.toLowerCase() }

test('takes no answer that is about another template or version', async () => {
  let answer: object = { template_ref: stored }
  // Reads the variable at each request, so assigning a new answer changes the next reply.
  const seen = installApi(() => reply(answer))
  await expect(presentationTemplateApi.resolveDisplay(template)).resolves.toEqual(answer)
  const path = `/api/v1/presentation-templates/${stored.template_id}/versions/3/display?sha256=${template.sha256}`
  expect(seen[0]!.url).toBe(API + path)
  // Another hash, a version that is text instead of the number 3, and no reference at all must
  // each be refused.
  for (const other of [{ ...stored, sha256: 'b'.repeat(64) }, { ...stored, version: '3' }, undefined]) {
    answer = { template_ref: other }
    await expect(presentationTemplateApi.inspect(template)).rejects.toThrow('Presentation template version mismatch')
  }

  answer = { template_id: 'a', template_ref: null }
  await expect(presentationTemplateApi.preview('a')).resolves.toEqual(answer)
  // The loop assigns the shared variable itself. In the second answer the outer id fits, but the
  // reference inside names another template.
  for (answer of [{ template_id: 'b' }, { template_id: 'a', template_ref: { template_id: 'b' } }]) {
    await expect(presentationTemplateApi.preview('a')).rejects.toThrow('Presentation template preview mismatch')
  }
})

test('asks the family of templates and that of their imports', async () => {
  const seen = installApi(() => reply({}))
  const api = presentationTemplateApi
  // A list repeats its parameter, and an undefined one is left out of the address.
  await api.list({ tag: ['a', 'b'], page: undefined })
  await api.imports({})
  // The slash has to be encoded, or the id would become two parts of the path.
  await api.cancelImport('a/b')
  await api.upgrade(template)
  await api.retryCompilation(template, 2)
  await api.import(new Blob(['slides']), 'key')
  expect(seen.map(({ init, url }) => `${init.method} ${url.slice(`${API}/api/v1`.length)}`)).toEqual([
    'GET /presentation-templates?tag=a&tag=b',
    'GET /presentation-template-imports',
    'POST /presentation-template-imports/a%2Fb/cancel',
    'POST /presentation-templates/upgrades',
    'POST /presentation-templates/compilation/retry',
    'POST /presentation-templates/imports',
  ])
  expect(seen[2]!.init.body).toBeUndefined()
  // The upgrade carries the lower-case id too, though it was called with the upper-case one.
  expect(JSON.parse(seen[3]!.init.body as string)).toEqual(stored)
  expect([...(seen[5]!.init.body as FormData).keys()]).toEqual(['file', 'idempotency_key'])
})
