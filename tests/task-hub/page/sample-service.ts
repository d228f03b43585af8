import type {
  TaskHubAccessRecord,
  TaskHubDetail,
  TaskHubFacet,
  TaskHubFacets,
  TaskHubRelation,
  TaskHubUserTask,
} from '../../../renderer/features/task-hub/task-hub-records.ts'
import type { ToolCallView } from '../../../renderer/workbench-surfaces/tool-results/types/calls.ts'

const MARCH = (day: number) => new Date(new Date().getFullYear(), 2, day, 9).toISOString()

/** Id, source, title, publisher, summary, place, work mode, type, categories, days published and verified. */
const SAMPLES: [string, string, string, string, string, string, string, string, string, number, number][] = [
  [
    'tides',
    'Open Calls North',
    'Drawings for a book about the tides',
    'Sandpiper Books',
    '24 double pages in two colours, for readers from six. Sketches are paid, final drawings are due in September.',
    'Europe',
    'remote',
    'Contract',
    'Illustration,Children’s books',
    10,
    10,
  ],
  [
    'ferry',
    'Public Tenders',
    'Signs and maps for four ferry terminals',
    'Sillhamn Harbour Authority',
    'A set of pictograms and one large map for each terminal, in Swedish, English and German.',
    'Sillhamn',
    'hybrid',
    'Tender',
    'Illustration,Signage,Maps,Pictograms',
    9,
    10,
  ],
  [
    'tea',
    'Studio Board',
    'Packaging for six kinds of tea',
    'Larch & Leaf',
    'One plant on each box, drawn from nature. Printed in three colours on uncoated board.',
    'Anywhere',
    'remote',
    'Project',
    'Illustration,Packaging',
    9,
    10,
  ],
  [
    'posters',
    'Festival Net',
    'Posters for the chamber music week',
    'Chamber Music Week',
    'Five posters that work on a wall and on a phone, and the programme.',
    'Sillhamn',
    'hybrid',
    'Project',
    'Illustration,Posters',
    8,
    9,
  ],
  [
    'guide',
    'Open Calls North',
    'Maps for a walking guide',
    'Coast Path Association',
    'Eighteen hand-drawn maps with paths, huts and landing places. Tracks are supplied.',
    'Anywhere',
    'remote',
    'Project',
    'Illustration,Maps',
    6,
    6,
  ],
  [
    'weekly',
    'Studio Board',
    'A drawing a week for the Saturday paper',
    'Harbour Post',
    'A small scene from the harbour district, every week for a year, with one line of text.',
    'Sillhamn',
    'remote',
    'Retainer',
    'Editorial,Illustration',
    5,
    9,
  ],
  ['mural', 'Museum Calls', '', '', '', '', '', '', '', 5, 8],
  [
    'school',
    'Open Calls North',
    'Plants for a school book',
    'Northern School Press',
    'Sixty plants with roots, flowers and seeds. Botanists check every drawing.',
    'Europe',
    'onsite',
    'Contract',
    'Illustration',
    4,
    8,
  ],
]

const TASKS: TaskHubDetail[] = SAMPLES.map(
  ([id, name, title, publisher, summary, region, remote_mode, opportunity_type, categories, published, verified]) => ({
    id,
    source: { name },
    title,
    publisher,
    summary,
    region,
    remote_mode,
    opportunity_type,
    categories: categories ? categories.split(',') : [],
    content_state: id === 'guide' ? 'stale' : 'active',
    published_at: MARCH(published),
    last_verified_at: MARCH(verified),
  }),
)

const FERRY = {
  language: 'Swedish',
  last_verified_at: new Date(Date.now() - 5.4 * 3_600_000).toISOString(),
  budget: 28000,
  currency: 'EUR',
  source_agency: 'Sillhamn Harbour Authority',
  source_schedule: [{ name: 'Applications until 27 April' }, { name: 'Work from June to November' }],
  source_eligibility: { Name: 'Studios in the European Union' },
  attribution_text: 'From the register of public tenders, open licence.',
  description: `The harbour authority gives its four terminals one look. Wanted is a hand that draws people, ships and water so simply that a child finds the right pier.

Needed are 32 pictograms, from ticket to life jacket, and a map of the harbour in four versions, each about 2 × 1.4 metres. Proofs are made on the real material and looked at together on the pier.

To take part, send six works and one page about how you would begin. No finished drawings, please.`,
}

const REPORT = { catalog_item_id: 'guide', status: 'in_review', public_message: '' }

const facet = (counts: Record<string, number>): TaskHubFacet[] =>
  Object.entries(counts).map(([value, count]) => ({ value, label: value, count }))
const FACETS: TaskHubFacets = {
  sources: facet({ 'Open Calls North': 3, 'Public Tenders': 1, 'Studio Board': 2 }),
  categories: facet({ Illustration: 7, Maps: 2, Posters: 1 }),
  regions: facet({ Anywhere: 2, Europe: 2, Sillhamn: 3 }),
  languages: facet({ en: 6, sv: 2 }),
  opportunity_types: facet({ Contract: 2, Project: 3, Tender: 1 }),
  remote_modes: facet({ remote: 4, hybrid: 2, onsite: 1 }),
}

const relation = (catalog_item_id: string, status: TaskHubRelation['status']): TaskHubRelation => ({
  id: `relation-${catalog_item_id}`,
  catalog_item_id,
  status,
  saved_at: MARCH(10),
})

/** A call of the agent that has found tasks: a "search", a "proposal" to keep some, or one that has "failed". */
export function foundTasks(kind: string): ToolCallView {
  const items = TASKS.slice(0, 3).map((task) => ({ ...task, access: { outcome: 'full' } }))
  const data = { items, ...(kind === 'proposal' && { proposal_id: 'proposal', requires_confirmation: true }) }
  return {
    id: 'call',
    kind: 'tool',
    occurredAt: 0,
    name: kind === 'proposal' ? 'task_hub_prepare_changes' : 'task_hub_search',
    phase: 'complete',
    executionStatus: 'complete',
    error: false,
    result: kind === 'failed' ? { error: { code: 'SERVICE_UNAVAILABLE' } } : { data },
  }
}

/** Answers for the cloud service on the page of samples, and remembers what is kept. */
export function playService(state: string): void {
  const tasks = state === 'many' ? Array.from({ length: 1200 }, (_, index) => copyOf(index)) : TASKS
  const kept = new Map<string, TaskHubRelation>(
    state === 'empty' ? [] : [relation('tides', 'saved'), relation('tea', 'archived')].map((each) => [each.id, each]),
  )
  const gone = { ...relation('gone', 'saved'), id: 'relation-gone' }
  if (state !== 'empty') kept.set(gone.id, gone)

  const userTask = (each: TaskHubRelation): TaskHubUserTask => {
    const task = tasks.find(({ id }) => id === each.catalog_item_id)
    const availability = task
      ? { state: 'available' as const, reason_code: '' }
      : { state: 'blocked' as const, reason_code: 'source_paused' }
    return { task: task ?? null, relation: each, availability }
  }

  function answer(
    method: string,
    path: string,
    query: URLSearchParams,
    body: { catalog_item_id?: string; catalog_item_ids?: string[] },
  ): unknown {
    const [, name = '', id = '', action = ''] = /^\/([\w/-]*?)(?:\/([\w-]+))?(?::([\w-]+))?$/.exec(path) ?? []
    if (path === '/access') return accessIn(state)
    if (path === '/catalog/facets') return FACETS
    if (path === '/catalog/search') {
      const start = Number(query.get('cursor') ?? 0)
      const items = state === 'empty' ? [] : tasks.slice(start, start + 24)
      return { items, has_more: start + 24 < tasks.length, next_cursor: String(start + 24) }
    }
    if (path === '/reports') return { reports: [REPORT] }
    if (path.endsWith('/reports')) return { ...REPORT, catalog_item_id: path.split('/').at(-2), status: 'open' }
    if (path === '/user-tasks/relations') {
      return {
        relations: [...kept.values()].filter((each) => query.getAll('catalog_item_id').includes(each.catalog_item_id)),
      }
    }
    if (path === '/user-tasks' && method === 'GET') {
      const items = [...kept.values()].filter(({ status }) => status === query.get('status')).map(userTask)
      return { items, has_more: state === 'many', next_cursor: 'next' }
    }
    if (action === 'confirm') {
      for (const itemId of body.catalog_item_ids ?? []) kept.set(`relation-${itemId}`, relation(itemId, 'saved'))
      return {}
    }
    if (path === '/user-tasks') {
      const added = relation(body.catalog_item_id!, 'saved')
      kept.set(added.id, added)
      return userTask(added)
    }
    if (name === 'user-tasks') {
      const changed = { ...kept.get(id)!, status: action === 'archive' ? ('archived' as const) : ('saved' as const) }
      if (action === 'remove') return { removed: kept.delete(id) }
      kept.set(id, changed)
      return userTask(changed)
    }
    const task = tasks.find((each) => each.id === id)
    return task && { ...task, ...(id === 'ferry' && FERRY) }
  }

  window.fetch = async (input, init) => {
    const { pathname, searchParams } = new URL(input instanceof Request ? input.url : input)
    const path = pathname.split('/task-hub')[1]
    if (path === undefined || state === 'failing') return Response.json({ message: 'Not now' }, { status: 500 })
    const data = answer(init?.method ?? 'GET', path, searchParams, JSON.parse(String(init?.body ?? '{}')))
    return Response.json({ status: data ? 200 : 404, data }, { status: data ? 200 : 404 })
  }
}

function accessIn(state: string): TaskHubAccessRecord {
  const features = ['catalog.search_full', 'detail.full', 'user_tasks.add', 'report.create']
  const isOpen = state !== 'closed'
  return {
    entry: { allowed: isOpen, reason_code: isOpen ? '' : 'no_source' },
    features: Object.fromEntries(features.map((feature) => [`task_hub.${feature}`, { allowed: isOpen }])),
  }
}

function copyOf(index: number): TaskHubDetail {
  return { ...TASKS[index % TASKS.length]!, id: `task-${index}` }
}
