import type { Store } from '../store.ts'

/** An opportunity to work, as pages get it. Whoever runs the service fills the table; further members pass through. */
export interface Task {
  id: string
  title: string
  source: { id: string; name: string }
  publisher?: string
  summary?: string
  description?: string
  categories?: string[]
  opportunity_type?: string
  remote_mode?: string
  region?: string
  city?: string
  language?: string
  content_state: string
  published_at?: string
  last_verified_at?: string
}

/** Every member leaves out the tasks that differ. */
export interface TaskFilters {
  keyword?: string
  source_id?: string[]
  category?: string
  remote_mode?: string
  region?: string
  language?: string
  opportunity_type?: string
  published_after?: string
}

export type TaskOrder = 'newest' | 'relevance' | 'last_verified'

/** A paused one has been found, but its source or this service doesn't let it be seen. */
export type Availability = 'available' | 'blocked' | 'unavailable'

export interface TaskCatalog {
  isEmpty(): boolean
  search(filters: TaskFilters, order: TaskOrder): Task[]
  facets(filters: TaskFilters): Record<string, Facet[]>
  /** Without those that can't be seen. */
  find(id: string): Task | undefined
  /** The page that the task comes from. Only the shell gets to know it, so it is no member of the task. */
  sourceOf(id: string): string | undefined
  availabilityOf(id: string): Availability
}

export interface Facet {
  value: string
  label: string
  count: number
}

export function createTaskCatalog(store: Store): TaskCatalog {
  const all = () => store.all<TaskRow>(`SELECT id, document FROM tasks WHERE ${IS_SHOWN}`).map(taskIn)

  return {
    isEmpty: () => store.get(`SELECT 1 FROM tasks WHERE ${IS_SHOWN} LIMIT 1`) === undefined,
    search(filters, order) {
      const found = all().filter((task) => FILTER_NAMES.every((name) => passes(task, name, filters)))
      return inOrder(found, order, wordsOf(filters.keyword))
    },
    facets(filters) {
      const tasks = all()
      const entries = Object.entries(FACETS).map(([facet, { filter, read }]) => {
        // What a filter chooses among must not shrink to what it has chosen.
        const others = FILTER_NAMES.filter((name) => name !== filter)
        const found = tasks.filter((task) => others.every((name) => passes(task, name, filters)))
        return [facet, countValues(found.flatMap(read))]
      })
      return Object.fromEntries(entries) as Record<string, Facet[]>
    },
    find(id) {
      const row = store.get<TaskRow>(`SELECT id, document FROM tasks WHERE id = ? AND ${IS_SHOWN}`, id)
      return row && taskIn(row)
    },
    sourceOf: (id) =>
      store.get<{ source_url: string }>(`SELECT source_url FROM tasks WHERE id = ? AND ${IS_SHOWN}`, id)?.source_url,
    availabilityOf(id) {
      const row = store.get<{ is_paused: number }>('SELECT is_paused FROM tasks WHERE id = ?', id)
      if (!row) return 'unavailable'
      return row.is_paused ? 'blocked' : 'available'
    },
  }
}

interface TaskRow {
  id: string
  document: string
}

const IS_SHOWN = 'is_paused = 0'

const PREDICATES: {
  [Name in keyof Required<TaskFilters>]: (task: Task, wanted: Required<TaskFilters>[Name]) => boolean
} = {
  keyword: (task, wanted) => {
    const text = [...headline(task), task.summary, task.description].join(' ').toLowerCase()
    return wordsOf(wanted).every((word) => text.includes(word))
  },
  source_id: (task, wanted) => wanted.length === 0 || wanted.includes(task.source.id),
  category: (task, wanted) => task.categories?.includes(wanted) ?? false,
  remote_mode: (task, wanted) => task.remote_mode === wanted,
  region: (task, wanted) => task.region === wanted,
  language: (task, wanted) => task.language === wanted,
  opportunity_type: (task, wanted) => task.opportunity_type === wanted,
  published_after: (task, wanted) => timeOf(task.published_at) >= timeOf(wanted),
}
const FILTER_NAMES = Object.keys(PREDICATES) as (keyof TaskFilters)[]

const FACETS: Record<string, { filter: keyof TaskFilters; read(task: Task): Omit<Facet, 'count'>[] }> = {
  sources: { filter: 'source_id', read: ({ source }) => [{ value: source.id, label: source.name }] },
  categories: { filter: 'category', read: ({ categories = [] }) => categories.map(asItIs) },
  regions: { filter: 'region', read: ({ region }) => present(region) },
  languages: { filter: 'language', read: ({ language }) => present(language) },
  opportunity_types: { filter: 'opportunity_type', read: ({ opportunity_type: type }) => present(type) },
  remote_modes: { filter: 'remote_mode', read: ({ remote_mode: mode }) => present(mode) },
}

function passes<Name extends keyof TaskFilters>(task: Task, name: Name, filters: TaskFilters): boolean {
  const wanted = filters[name]
  return !wanted || PREDICATES[name](task, wanted as Required<TaskFilters>[Name])
}

function inOrder(tasks: Task[], order: TaskOrder, words: string[]): Task[] {
  const date = (task: Task) => timeOf(order === 'last_verified' ? task.last_verified_at : task.published_at)
  const matches = (task: Task) => {
    if (order !== 'relevance') return 0
    const text = headline(task).join(' ').toLowerCase()
    return words.filter((word) => text.includes(word)).length
  }
  return tasks
    .map((task) => ({ task, matches: matches(task), date: date(task) }))
    .toSorted((a, b) => b.matches - a.matches || b.date - a.date || (a.task.id < b.task.id ? -1 : 1))
    .map(({ task }) => task)
}

function countValues(values: Omit<Facet, 'count'>[]): Facet[] {
  const facets = new Map<string, Facet>()
  for (const { value, label } of values) {
    const facet = facets.get(value) ?? { value, label, count: 0 }
    facet.count++
    facets.set(value, facet)
  }
  return [...facets.values()].toSorted((a, b) => b.count - a.count || a.label.localeCompare(b.label))
}

function headline({ title, publisher, categories = [] }: Task): (string | undefined)[] {
  return [title, publisher, ...categories]
}

function wordsOf(keyword = ''): string[] {
  return keyword.toLowerCase().split(/\s+/).filter(Boolean)
}

/** What has no date is the oldest. */
function timeOf(date = ''): number {
  return Date.parse(date) || 0
}

function present(value: string | undefined): Omit<Facet, 'count'>[] {
  return value ? [asItIs(value)] : []
}

function asItIs(value: string): Omit<Facet, 'count'> {
  return { value, label: value }
}

function taskIn({ id, document }: TaskRow): Task {
  return { ...(JSON.parse(document) as Task), id }
}
