/*
 * Serves the catalog of tasks, the tasks that an account has kept, links to their sources, and
 * reports about them. The handlers validate, take the account from the login and pass the work to
 * three helpers made once per service: catalog, kept tasks and link decisions. Only reports are
 * written and read here with SQL of their own. A kept task is stored as a relation to a catalog
 * id, and its task and availability are looked up anew for each answer. Opening a source takes
 * three calls in order: create a decision, resolve it, acknowledge it.
 */
import { randomUUID } from 'node:crypto'
import { Type, type Static } from '@fastify/type-provider-typebox'
import type { CloudApp } from '../app.ts'
import { loginOf } from '../guard.ts'
import { accepted, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import { createTaskCatalog } from '../task-hub/catalog.ts'
import { createKeptTasks, type Relation, type RelationChange } from '../task-hub/kept-tasks.ts'
import { createLinkDecisions, type LookUp } from '../task-hub/link-decisions.ts'

/**
 * `now` gives milliseconds since 1970 and dates kept tasks, link decisions and reports alike, so a
 * test can move them all with one clock. `lookUp` is only handed on to the link decisions.
 */
export interface TaskHubDependencies {
  store: Store
  now(): number
  lookUp?: LookUp
}

/** Tasks that people may take on elsewhere. On a single computer there are none until somebody fills the table. */
export function serveTaskHub(app: CloudApp, { store, now, lookUp }: TaskHubDependencies): void {
  const catalog = createTaskCatalog(store)
  const kept = createKeptTasks(store, now)
  const links = createLinkDecisions(now, lookUp)

  function describe(relation: Relation) {
    // The state is asked for at each answer, so a task that was paused or deleted after it was
    // kept shows up as such. When the catalog finds no task, `task` is undefined and vanishes from
    // the JSON.
    const state = catalog.availabilityOf(relation.taskId)
    return {
      task: catalog.find(relation.taskId),
      relation: describeRelation(relation),
      availability: { state, reason_code: AVAILABILITY_REASONS[state] },
    }
  }
  // Turns a missing task into a refusal, so that callers can rely on having one. Keeping,
  // confirming and reporting go through here before they write anything.
  function requireTask(id: string) {
    const task = catalog.find(id)
    if (!task) throw new Refusal('not_found')
    return task
  }

  app.get(`${ROOT}/access`, async () => {
    // One check decides everything: the entry and all features are open as soon as the catalog
    // holds a task.
    const allowed = !catalog.isEmpty()
    return accepted({
      entry: { allowed, reason_code: allowed ? 'allowed' : 'no_source' },
      features: Object.fromEntries(FEATURES.map((id) => [id, { allowed }])),
    })
  })

  app.get(`${ROOT}/catalog/search`, { schema: { querystring: Search } }, async ({ query }) => {
    const { sort = 'newest', cursor, limit, ...filters } = query
    // The catalog returns all matches, sorted, and the page is cut from them here. Without a
    // `source_id` the list is empty, which means no filter by source.
    return accepted(pageOf(catalog.search({ ...filters, source_id: listOf(filters.source_id) }, sort), cursor, limit))
  })
  app.get(`${ROOT}/catalog/facets`, { schema: { querystring: Filters } }, async ({ query }) =>
    accepted(catalog.facets({ ...query, source_id: listOf(query.source_id) })),
  )
  app.get(`${ROOT}/catalog/items/:id`, { schema: { params: Id } }, async ({ params }) =>
    accepted(requireTask(params.id)),
  )

  app.post(`${ROOT}/catalog/items/:action`, { schema: { params: Opened, body: Opening } }, async (request) => {
    // The schema allows `open-source` as the only action, so just the id is needed. The address
    // itself isn't given out yet, only a token bound to this account.
    const url = catalog.sourceOf(actionIn(request.params).id)
    if (url === undefined) throw new Refusal('not_found')
    return accepted({ decision_token: links.create(loginOf(request).accountId, url) })
  })
  // In a Fastify route a double colon stands for a literal one, so the address ends in
  // `/external-links:resolve`. With a single colon, `resolve` would be a parameter.
  app.post(`${ROOT}/external-links::resolve`, { schema: { body: Decision } }, async (request) =>
    accepted(await links.resolve(loginOf(request).accountId, request.body.decision_token)),
  )
  app.post(`${ROOT}/external-links::ack`, { schema: { body: Decision } }, async (request) => {
    links.acknowledge(loginOf(request).accountId, request.body.decision_token)
    return accepted({})
  })

  app.get(`${ROOT}/user-tasks`, { schema: { querystring: KeptPage } }, async (request) => {
    const { status, cursor, limit } = request.query
    // Only the relations on the page are described, so the catalog isn't asked about the others.
    const { items, ...rest } = pageOf(kept.list(loginOf(request).accountId, status), cursor, limit)
    return accepted({ items: items.map(describe), ...rest })
  })
  app.get(`${ROOT}/user-tasks/relations`, { schema: { querystring: TaskIds } }, async (request) => {
    const relations = kept.of(loginOf(request).accountId, listOf(request.query.catalog_item_id))
    return accepted({ relations: relations.map(describeRelation) })
  })
  app.post(`${ROOT}/user-tasks`, { schema: { body: Keeping } }, async (request) =>
    accepted(describe(kept.keep(loginOf(request).accountId, requireTask(request.body.catalog_item_id).id))),
  )
  app.post(`${ROOT}/user-tasks/:action`, { schema: { params: Changed, body: Repeatable } }, async (request) => {
    const { id, name } = actionIn(request.params)
    // The cast holds because the pattern in `Changed` lets only archive, restore and remove
    // through. A new action has to be added in both places.
    const changed = kept.change(loginOf(request).accountId, id, name as RelationChange)
    // After a removal there is no relation left to describe, and the answer is empty.
    return accepted(changed ? describe(changed) : {})
  })
  app.post(
    `${ROOT}/assistant-proposals/:action`,
    { schema: { params: Confirmed, body: Confirmation } },
    async (request) => {
      const { accountId } = loginOf(request)
      // Every task is looked up before the first is kept, so one unknown id refuses the whole
      // proposal. The transaction then keeps all of them or none.
      const tasks = request.body.catalog_item_ids.map(requireTask)
      const relations = store.transaction(() => tasks.map(({ id }) => kept.keep(accountId, id)))
      return accepted({ items: relations.map(describe) })
    },
  )

  app.post(`${ROOT}/catalog/items/:id/reports`, { schema: { params: Id, body: Report } }, async (request) => {
    const { id } = requireTask(request.params.id)
    const { report_type: type, description } = request.body
    const { accountId } = loginOf(request)
    // The status isn't among the columns, so the table supplies it, while the answer below names
    // it as open.
    store.run(
      'INSERT INTO task_reports (id, account_id, task_id, type, description, created_at) VALUES (?, ?, ?, ?, ?, ?)',
      randomUUID(),
      accountId,
      id,
      type,
      description,
      now(),
    )
    return accepted({ catalog_item_id: id, status: 'open' })
  })
  app.get(`${ROOT}/reports`, { schema: { querystring: ReportPage } }, async (request) => {
    // Reports of the same millisecond are put in order by `rowid`, the later one first. The alias
    // gives the rows the names of the answer, so they go out unchanged.
    const reports = store.all(
      `SELECT task_id AS catalog_item_id, status, public_message FROM task_reports WHERE account_id = ?
        ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      loginOf(request).accountId,
      request.query.limit ?? MAX_PAGE_SIZE,
    )
    return accepted({ reports })
  })
}

const ROOT = '/api/v1/task-hub'
const DEFAULT_PAGE_SIZE = 24
const MAX_PAGE_SIZE = 100
const MAX_REPORT_LENGTH = 5000
const FEATURES = [
  'task_hub.catalog.search_full',
  'task_hub.detail.full',
  'task_hub.user_tasks.add',
  'task_hub.report.create',
]
/**
 * The keys are the states that `availabilityOf` can return. A new state needs a reason here.
 */
const AVAILABILITY_REASONS = { available: 'available', blocked: 'paused', unavailable: 'removed' }

const Text = Type.String()
const Texts = Type.Union([Type.Array(Text, { maxItems: 200 }), Text])
const Id = Type.Object({ id: Text })
const Opened = actions('open-source')
const Changed = actions('archive', 'restore', 'remove')
const Confirmed = actions('confirm')
const Repeatable = Type.Object({ idempotency_key: Type.String({ minLength: 1 }) })
const Limit = Type.Integer({ minimum: 1, maximum: MAX_PAGE_SIZE })
/**
 * Digits only, and nine at most, so the cursor always turns into an exact whole number that isn't
 * negative.
 */
const Page = { cursor: Type.Optional(Type.String({ pattern: '^\\d{1,9}$' })), limit: Type.Optional(Limit) }

const Filters = Type.Object({
  keyword: Type.Optional(Text),
  source_id: Type.Optional(Texts),
  category: Type.Optional(Text),
  remote_mode: Type.Optional(Text),
  region: Type.Optional(Text),
  language: Type.Optional(Text),
  opportunity_type: Type.Optional(Text),
  published_after: Type.Optional(Text),
})
const Search = Type.Object({
  ...Filters.properties,
  ...Page,
  sort: Type.Optional(Type.Union([Type.Literal('newest'), Type.Literal('relevance'), Type.Literal('last_verified')])),
})
const Opening = Type.Object({ ...Repeatable.properties, entry_point: Text })
const Decision = Type.Object({ decision_token: Text })
const KeptPage = Type.Object({ ...Page, status: Type.Union([Type.Literal('saved'), Type.Literal('archived')]) })
const TaskIds = Type.Object({ catalog_item_id: Texts })
const Keeping = Type.Object({ ...Repeatable.properties, catalog_item_id: Text, created_from: Text })
const Confirmation = Type.Object({
  ...Repeatable.properties,
  catalog_item_ids: Type.Array(Text, { minItems: 1, maxItems: MAX_PAGE_SIZE }),
})
const Report = Type.Object({ report_type: Text, description: Type.String({ maxLength: MAX_REPORT_LENGTH }) })
const ReportPage = Type.Object({ limit: Page.limit })

/** The last part of an address: an id, a colon and what is to be done. */
function actions(...names: string[]) {
  // Something must stand before the colon and one of the names after it. For `actions('archive',
  // 'restore')`, `7:archive` passes, while `:archive` and `7:delete` don't.
  return Type.Object({ action: Type.String({ pattern: `^.+:(${names.join('|')})$` }) })
}

function actionIn({ action }: { action: string }) {
  // The last colon counts, because an id may hold colons itself: `a:b:archive` gives the id `a:b`
  // and the name `archive`.
  const colon = action.lastIndexOf(':')
  return { id: action.slice(0, colon), name: action.slice(colon + 1) }
}

/** The cursor counts what came before. */
function pageOf<Item>(items: Item[], cursor = '0', limit = DEFAULT_PAGE_SIZE) {
  // With 50 items and a limit of 24, cursor 24 gives items 24 to 47 and the next cursor 48. That
  // one gives the last two and an empty cursor. A cursor beyond the end gives an empty page.
  const end = Number(cursor) + limit
  const hasMore = end < items.length
  return { items: items.slice(Number(cursor), end), has_more: hasMore, next_cursor: hasMore ? String(end) : '' }
}

function describeRelation({ id, taskId, status, savedAt }: Relation) {
  return { id, catalog_item_id: taskId, status, saved_at: new Date(savedAt).toISOString() }
}

/** A name that a query holds once comes alone. */
function listOf(value: Static<typeof Texts> = []): string[] {
  return typeof value === 'string' ? [value] : value
}
