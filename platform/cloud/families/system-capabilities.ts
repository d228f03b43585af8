/*
 * Keeps, for each account, whether it wants each of a fixed list of capabilities. Both routes take
 * the account from the login and answer in one shape through `describe`. A change names the
 * revision it was based on, which is compared with the stored one: on a mismatch it is refused,
 * otherwise it is saved under the next number.
 */
import { Type } from '@fastify/type-provider-typebox'
import type { CloudApp } from '../app.ts'
import { loginOf } from '../guard.ts'
import { accepted, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'

/** Which of the abilities that the product brings along an account wants to have. */
export function serveSystemCapabilities(app: CloudApp, store: Store): void {
  function preferenceOf(accountId: string, capabilityId: string): Preference {
    const row = store.get<{ is_enabled: number; revision: number }>(
      'SELECT is_enabled, revision FROM capability_preferences WHERE account_id = ? AND capability_id = ?',
      accountId,
      capabilityId,
    )
    // An account that has never chosen has no row and counts as enabled at revision 1. Its first
    // change must therefore send `expected_revision` 1, and is stored as revision 2.
    return row ? { enabled: row.is_enabled === 1, revision: row.revision } : { enabled: true, revision: 1 }
  }

  app.get(ROUTE, { schema: { params: Capability, querystring: Product } }, async (request) => {
    const { id } = request.params
    return describe(id, preferenceOf(loginOf(request).accountId, id))
  })

  app.put(ROUTE, { schema: { params: Capability, body: Change } }, async (request) => {
    const { accountId } = loginOf(request)
    const { id } = request.params
    const { enabled, expected_revision: expected } = request.body
    // Whoever has seen an older state didn't know what this would undo.
    if (preferenceOf(accountId, id).revision !== expected) throw new Refusal('preference_changed')
    const preference = { enabled, revision: expected + 1 }
    // Nothing is awaited between the check above and this write, so no other request of this
    // process can come in between. The values go in by position and must keep the order of the
    // table's columns.
    store.run(
      'INSERT OR REPLACE INTO capability_preferences VALUES (?, ?, ?, ?)',
      accountId,
      id,
      Number(enabled),
      preference.revision,
    )
    return describe(id, preference)
  })
}

interface Preference {
  enabled: boolean
  revision: number
}

const ROUTE = '/api/v1/product-system-capabilities/:id/preference'
const CAPABILITIES = [
  'personal-agenda',
  'platform-time',
  'platform-memory',
  'web-applications',
  'task-hub',
  'personal-sources',
  'skill-creation',
  'computer-use',
  'browser-automation',
]

/**
 * An id outside the list fails validation, so no handler stores a preference for it.
 */
const Capability = Type.Object({ id: Type.Union(CAPABILITIES.map((id) => Type.Literal(id))) })
const Product = Type.Object({ product: Type.Literal('quillstead') })
const Change = Type.Object({
  ...Product.properties,
  enabled: Type.Boolean(),
  expected_revision: Type.Integer({ minimum: 1 }),
})

function describe(capability_id: string, preference: Preference) {
  return accepted({ product: 'quillstead', capability_id, ...preference, disabled_operations: [] })
}
