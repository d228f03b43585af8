/*
 * Turns a task from a tool result into the catalog item that the task hub works with. The id and
 * the source are taken over as they are, and the other members go through readers for untested
 * values. Categories are read one by one, and those without any text are dropped.
 */
import { listOrEmpty } from '@quillstead/types/untested-values'
import type { TaskHubResultItem } from '../../workbench-surfaces/tool-results/types/results.ts'
import { scalarText } from '../../workbench-surfaces/tool-results/values/readers.ts'
import type { TaskHubCatalogItem } from './task-hub-records.ts'

/** A task as the agent's tools tell of it, of which any member may be missing. */
export function catalogItemOf(item: TaskHubResultItem): TaskHubCatalogItem {
  return {
    id: item.id,
    source: item.source,
    title: scalarText(item['title']),
    publisher: scalarText(item['publisher']),
    summary: scalarText(item['summary']),
    city: scalarText(item['city']),
    region: scalarText(item['region']),
    categories: listOrEmpty(item['categories']).map(scalarText).filter(Boolean),
    opportunity_type: scalarText(item['opportunity_type']),
    remote_mode: scalarText(item['remote_mode']),
    content_state: scalarText(item['content_state']),
    published_at: scalarText(item['published_at']),
    last_verified_at: scalarText(item['last_verified_at']),
  }
}
