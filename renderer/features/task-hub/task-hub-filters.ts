import type { LocationQuery } from 'vue-router'
import type { TaskHubSearchParams } from './task-hub-api.ts'

/** Which tasks are wanted. An empty member leaves nothing out. */
export interface TaskHubFilterState {
  readonly keyword: string
  readonly source_id: string
  readonly category: string
  readonly remote_mode: string
  readonly region: string
  readonly language: string
  readonly opportunity_type: string
  readonly posted: '' | '1d' | '7d' | '30d'
  readonly sort: 'newest' | 'relevance' | 'last_verified'
}

export const ALL_TASKS: TaskHubFilterState = {
  keyword: '',
  source_id: '',
  category: '',
  remote_mode: '',
  region: '',
  language: '',
  opportunity_type: '',
  posted: '',
  sort: 'newest',
}

const TASK_HUB_PAGE_SIZE = 24

const DAY_MS = 86_400_000
const POSTED_DAYS = { '': 0, '1d': 1, '7d': 7, '30d': 30 } as const
const SORTS: readonly string[] = ['newest', 'relevance', 'last_verified']

/** Takes the filters from the address of the page, and the defaults for what it doesn't know. */
export function readFilters(query: LocationQuery): TaskHubFilterState {
  const read = Object.keys(ALL_TASKS).map((name) => [name, [query[name]].flat()[0] ?? ''])
  const { posted, sort, ...rest } = Object.fromEntries(read) as Record<keyof TaskHubFilterState, string>
  return {
    ...rest,
    posted: Object.hasOwn(POSTED_DAYS, posted) ? (posted as TaskHubFilterState['posted']) : ALL_TASKS.posted,
    sort: SORTS.includes(sort) ? (sort as TaskHubFilterState['sort']) : ALL_TASKS.sort,
  }
}

/** For the address of the page. What leaves nothing out isn't written. */
export function filterQuery(filters: TaskHubFilterState): Record<string, string> {
  const entries = Object.entries(filters) as [keyof TaskHubFilterState, string][]
  return Object.fromEntries(entries.filter(([name, value]) => value !== ALL_TASKS[name]))
}

/** `now` decides what was published lately: all pages of a view take the time of the first. */
export function buildTaskHubSearchParams(
  { keyword, source_id, posted, sort, ...rest }: TaskHubFilterState,
  cursor = '',
  now = Date.now(),
): TaskHubSearchParams {
  const { category, remote_mode, region, language, opportunity_type } = rest
  return withoutEmpty({
    keyword,
    source_id: source_id && [source_id],
    category,
    remote_mode,
    region,
    language,
    opportunity_type,
    published_after: posted && new Date(now - POSTED_DAYS[posted] * DAY_MS).toISOString(),
    sort,
    cursor,
    limit: TASK_HUB_PAGE_SIZE,
  })
}

/** For the values that the filters offer, with the number of tasks that each leaves. */
export function facetParams(filters: TaskHubFilterState, now = Date.now()): TaskHubSearchParams {
  const { sort: _sort, limit: _limit, ...params } = buildTaskHubSearchParams(filters, '', now)
  return params
}

/** Of those that lie behind the button for filters. */
export function countPanelFilters(filters: TaskHubFilterState): number {
  const { source_id, category, remote_mode, language, posted } = filters
  return [source_id, category, remote_mode, language, posted].filter(Boolean).length
}

export function hasFilters(filters: TaskHubFilterState): boolean {
  return Object.keys(filterQuery(filters)).length > 0
}

function withoutEmpty(params: TaskHubSearchParams): TaskHubSearchParams {
  return Object.fromEntries(Object.entries(params).filter(([, value]) => value !== ''))
}
