import { Type } from '@fastify/type-provider-typebox'
import type { CloudApp } from '../app.ts'
import { accepted, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'

/** Published examples of work with the agent. On a single computer there are none until somebody fills the table. */
export function serveCaseShowcases(app: CloudApp, store: Store): void {
  app.get('/api/v1/case-showcases', { schema: { querystring: Page } }, async ({ query }) => {
    const rows = store.all<CaseRow>(
      'SELECT id, document FROM cases ORDER BY published_at DESC, id LIMIT ?',
      query.limit ?? DEFAULT_PAGE_SIZE,
    )
    return accepted({ items: rows.map((row) => summarize(caseIn(row))) })
  })

  app.get('/api/v1/case-showcases/:id', { schema: { params: Id } }, async ({ params }) => {
    const row = store.get<CaseRow>('SELECT id, document FROM cases WHERE id = ?', params.id)
    if (!row) throw new Refusal('not_found')
    return accepted(caseIn(row))
  })
}

interface CaseRow {
  id: string
  document: string
}

const DEFAULT_PAGE_SIZE = 20
const Id = Type.Object({ id: Type.String() })
const Page = Type.Object({ limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })) })

function caseIn({ id, document }: CaseRow): Record<string, unknown> {
  return { ...(JSON.parse(document) as object), id }
}

/** As much as a card shows: the conversation itself may be long. */
function summarize({ id, title, tags, cover, created_at, updated_at }: Record<string, unknown>) {
  return { id, title, tags, cover, created_at, updated_at }
}
