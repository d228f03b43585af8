import type { LocationQuery } from 'vue-router'

/** The query by which a conversation's address names the panel beside it. */
export function surfaceRouteQuery(query: LocationQuery, surface: string, resourceId?: string): LocationQuery {
  const { surface_preview: _preview, surface_error: _error, resource_id: _resource, ...others } = query
  return { ...others, surface, ...(resourceId && { resource_id: resourceId }) }
}
