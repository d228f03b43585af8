import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { Type } from '@fastify/type-provider-typebox'
import type { CloudApp } from '../app.ts'
import { accepted, languageOf, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import type { Language } from '../texts.ts'

/**
 * Published examples of work with the agent: those that ship with the application, and whatever somebody has put into the
 * table, which comes first.
 */
export function serveCaseShowcases(app: CloudApp, store: Store, shippedRoot: string | undefined): void {
  /** Each language has its own ids, since pages keep what they have read. */
  async function readShipped(language: Language): Promise<Case[]> {
    if (!shippedRoot) return []
    const names = (await readdir(shippedRoot)).filter((name) => name.endsWith(`-${language}.json`))
    const cases = await Promise.all(names.map((name) => readCase(path.join(shippedRoot, name))))
    return cases.sort((one, other) => (String(one['updated_at']) < String(other['updated_at']) ? 1 : -1))
  }

  app.get('/api/v1/case-showcases', { schema: { querystring: Page } }, async (request) => {
    const { limit = DEFAULT_PAGE_SIZE } = request.query
    const rows = store.all<CaseRow>('SELECT id, document FROM cases ORDER BY published_at DESC, id LIMIT ?', limit)
    const cases = [...rows.map(caseIn), ...(await readShipped(languageOf(request)))]
    return accepted({ items: cases.slice(0, limit).map(summarize) })
  })

  app.get('/api/v1/case-showcases/:id', { schema: { params: Id } }, async ({ params }) => {
    const row = store.get<CaseRow>('SELECT id, document FROM cases WHERE id = ?', params.id)
    if (row) return accepted(caseIn(row))
    const shipped = [...(await readShipped('en')), ...(await readShipped('zh'))].find(({ id }) => id === params.id)
    if (!shipped) throw new Refusal('not_found')
    return accepted(shipped)
  })
}

type Case = Record<string, unknown>

interface CaseRow {
  id: string
  document: string
}

const DEFAULT_PAGE_SIZE = 20
const Id = Type.Object({ id: Type.String() })
const Page = Type.Object({ limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })) })

async function readCase(file: string): Promise<Case> {
  return JSON.parse(await readFile(file, 'utf8')) as Case
}

function caseIn({ id, document }: CaseRow): Case {
  return { ...(JSON.parse(document) as object), id }
}

/** As much as a card shows: the conversation itself may be long. */
function summarize({ id, title, tags, cover, created_at, updated_at }: Case) {
  return { id, title, tags, cover, created_at, updated_at }
}
