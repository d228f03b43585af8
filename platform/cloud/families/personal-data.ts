import { randomUUID } from 'node:crypto'
import { Type } from '@fastify/type-provider-typebox'
import type { Accounts } from '../accounts/accounts.ts'
import type { CloudApp } from '../app.ts'
import { loginOf } from '../guard.ts'
import { languageOf, notAvailableHere, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import { ERASURE_TIME } from '../texts.ts'
import { refuseHere } from './refused.ts'

/** What people may ask about the data that is kept of them. */
export function servePersonalData(app: CloudApp, store: Store, accounts: Accounts): void {
  // The receipt comes bare, as the application reads it.
  app.post('/api/v1/me/erasure', { schema: { body: Erasure } }, async (request) => {
    if (request.body.scope !== 'account_full') throw notAvailableHere()
    const account = accounts.find(loginOf(request).accountId)
    if (!account) throw new Refusal('signed_out')
    store.transaction(() => {
      for (const table of ['mail_codes', 'wrong_codes', 'flows']) {
        store.run(`DELETE FROM ${table} WHERE email = ?`, account.email)
      }
      // Everything else refers to the account and goes with it.
      store.run('DELETE FROM accounts WHERE id = ?', account.id)
    })
    return { request_id: randomUUID(), status: 'queued', eta: ERASURE_TIME[languageOf(request)] }
  })

  refuseHere(app, ['/api/v1/me/data-export', '/api/v1/me/access-history'])
}

const Erasure = Type.Object({ scope: Type.String(), scope_ref: Type.Optional(Type.Unknown()) })
