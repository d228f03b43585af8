import { isJsonObject } from '@quillstead/types/json-object'

const KEY = 'conversation.recent-surfaces.v2'

/**
 * The websites that earlier releases kept among the recent surfaces of all conversations, for the list that has them
 * now. They are answered once. What can't be read isn't there.
 */
export function takeFormerWebsites(storage: Pick<Storage, 'getItem' | 'removeItem'> = localStorage): unknown[] {
  const text = storage.getItem(KEY)
  if (text === null) return []
  storage.removeItem(KEY)
  try {
    const surfaces: unknown = JSON.parse(text)
    return Array.isArray(surfaces) ? surfaces.filter((each) => isJsonObject(each) && each.kind === 'website') : []
  } catch {
    return []
  }
}
