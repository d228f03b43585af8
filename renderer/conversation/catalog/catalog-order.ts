import type { ConversationCatalogPosition, ConversationCatalogRow } from './catalog-records.ts'

/** Less than, equal to or greater than 0, as `one` lies before, at or after `other`. */
export function catalogPositionOrder(one: ConversationCatalogPosition, other: ConversationCatalogPosition): number {
  // Neither has leading zeros, so the longer one is the greater one.
  return one.length - other.length || textOrder(one, other)
}

/** The order of the device's pages, so that later ones extend the list at its end. */
export function catalogRowOrder(one: ConversationCatalogRow, other: ConversationCatalogRow): number {
  return (
    textOrder(other.last_user_visible_activity_at, one.last_user_visible_activity_at) ||
    textOrder(one.conversation_id, other.conversation_id)
  )
}

function textOrder(one: string, other: string): number {
  return one === other ? 0 : one < other ? -1 : 1
}
