// What the service answers about tasks, under its own names. A task is an opportunity to work for somebody.

export interface TaskHubCatalogItem {
  readonly id: string
  /** May be empty. */
  readonly title: string
  readonly publisher?: string
  readonly summary?: string
  readonly source: { readonly name: string }
  readonly city?: string
  /** By which tasks are filtered. */
  readonly region?: string
  readonly categories?: readonly string[]
  readonly opportunity_type?: string
  /** "remote", "hybrid", "onsite" or "unknown", or in words of the source. */
  readonly remote_mode?: string
  /** "stale" while the service hasn't found it at its source lately. */
  readonly content_state: string
  readonly published_at?: string
  readonly last_verified_at?: string
}

export interface TaskHubDetail extends TaskHubCatalogItem {
  readonly description?: string
  readonly language?: string
  readonly budget?: string | number
  readonly currency?: string
  readonly source_agency?: string
  /** In the form of the source, as is the next. */
  readonly source_schedule?: unknown
  readonly source_eligibility?: unknown
  readonly attribution_text?: string
}

/** More come after `next_cursor`, while `has_more` holds and there is one. */
export interface TaskHubPage<Item> {
  readonly items: readonly Item[]
  readonly has_more: boolean
  readonly next_cursor?: string | null
}

export interface TaskHubFacet {
  readonly value: string
  readonly label: string
  readonly count: number
}

export type TaskHubFacets = Readonly<
  Record<
    'sources' | 'categories' | 'regions' | 'languages' | 'opportunity_types' | 'remote_modes',
    readonly TaskHubFacet[]
  >
>

export type TaskHubRelationStatus = 'saved' | 'archived'

/** That a user has kept a task. */
export interface TaskHubRelation {
  readonly id: string
  readonly catalog_item_id: string
  readonly status: TaskHubRelationStatus
  readonly saved_at: string
}

export interface TaskHubUserTask {
  /** Absent when the user may no longer see it. */
  readonly task?: TaskHubCatalogItem | null
  readonly relation: TaskHubRelation
  readonly availability: {
    readonly state: 'available' | 'blocked' | 'unavailable'
    readonly reason_code: string
  }
}

export type TaskHubUserTaskAction = 'archive' | 'restore' | 'remove'

export const TASK_HUB_REPORT_TYPES = [
  'invalid',
  'duplicate',
  'wrong_link',
  'fraud',
  'infringement',
  'inappropriate',
  'field_error',
  'other',
] as const
export type TaskHubReportType = (typeof TASK_HUB_REPORT_TYPES)[number]

export interface TaskHubReport {
  readonly catalog_item_id: string
  readonly status: 'open' | 'in_review' | 'actioned' | 'dismissed'
  readonly public_message?: string
}

/** The screen from which a task was saved or its source opened. */
export type TaskHubEntryPoint = 'catalog' | 'detail' | 'my_tasks'

export interface TaskHubAccessRecord {
  readonly entry: { readonly allowed: boolean; readonly reason_code: string }
  /** What is missing here isn't allowed. */
  readonly features: Readonly<Partial<Record<string, { readonly allowed: boolean }>>>
}

export interface TaskHubExternalLinkDecision {
  readonly decision_token: string
}
