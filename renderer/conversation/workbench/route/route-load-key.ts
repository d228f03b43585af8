import type { LocationQuery, LocationQueryValue } from 'vue-router'

/** What a new conversation can be asked to begin with. */
const NEW_CONVERSATION_QUERY_KEYS = ['restore_recent', 'workspace_id', 'draft', 'prompt'] as const

export interface LoadedAddress {
  /** Empty for a new conversation. */
  readonly conversationId: string
  readonly isPreview: boolean
  readonly query: LocationQuery
}

/** Changes when the screen has to load something else. Panels come and go without it. */
export function routeLoadKeyOf({ conversationId, isPreview, query }: LoadedAddress): string {
  const keys = conversationId || isPreview ? [] : NEW_CONVERSATION_QUERY_KEYS
  return JSON.stringify([isPreview, conversationId, ...keys.map((key) => query[key])])
}

/** The first value under any of the keys that says something. */
export function queryText(query: LocationQuery, ...keys: string[]): string {
  const values: (LocationQueryValue | undefined)[] = keys.flatMap((key) => [query[key]].flat()[0])
  return values.map((value) => value?.trim()).find(Boolean) ?? ''
}
