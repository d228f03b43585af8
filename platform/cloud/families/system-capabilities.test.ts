/*
 * Checks the preference for browser automation over HTTP: its default, a change, a conflict and
 * its bounds. A change carries the revision its sender last saw, and the service accepts it only
 * if that is still the current one.
 */
import { expect, test } from 'vitest'
import { signInByCode, startTestService } from '../service.fixture.ts'

const preference = '/v1/product-system-capabilities/browser-automation/preference'

test('a preference lasts, for its account alone, and nobody undoes what they have not seen', async () => {
  const service = await startTestService()
  const token = await signInByCode(service)
  const read = async (by = token) => (await service.ask(`GET ${preference}?product=quillstead`, { token: by })).json
  const change = (enabled: boolean, expected_revision: number) =>
    service.ask(`PUT ${preference}`, { token, body: { product: 'quillstead', enabled, expected_revision } })

  // What an account gets before it has changed anything: enabled, at revision 1.
  const first = {
    product: 'quillstead',
    capability_id: 'browser-automation',
    enabled: true,
    revision: 1,
    disabled_operations: [],
  }
  expect(await read()).toMatchObject({ status: 200, data: first })
  const changed = { ...first, enabled: false, revision: 2 }
  expect(await change(false, 1)).toMatchObject({ status: 200, json: { status: 200, data: changed } })
  // Revision 1 is outdated since the change before raised it to 2. The refused change must leave
  // the stored value alone, which the next read confirms.
  expect(await change(true, 1)).toMatchObject({ status: 409, json: { code: 'preference_changed' } })
  expect(await read()).toMatchObject({ data: changed })
  // A second account still sees the default.
  expect(await read(await signInByCode(service, 'bea@example.com'))).toMatchObject({ data: first })
})

test('other products and abilities have no preferences here', async () => {
  const service = await startTestService()
  const token = await signInByCode(service)
  // One address has a foreign product, the other an unknown capability; both are bad requests, not
  // missing pages.
  for (const address of [`${preference}?product=another`, preference.replace('browser-automation', 'teleport')]) {
    expect(await service.ask(`GET ${address}`, { token })).toMatchObject({ status: 400 })
  }
})
