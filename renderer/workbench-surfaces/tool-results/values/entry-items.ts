import { listOrEmpty } from '@quillstead/types/untested-values'
import type { ToolResultEntryItem } from '../types/blocks.ts'

type ItemParts = { [Part in keyof ToolResultEntryItem]: ToolResultEntryItem[Part] | '' }

/** An item with all of its parts that say something. */
export function entryItem({ key, title, subtitle, body, url, meta, fileTarget }: ItemParts): ToolResultEntryItem {
  const notes = (meta || []).filter(Boolean)
  return {
    key,
    title,
    ...(subtitle && { subtitle }),
    ...(body && { body }),
    ...(url && { url }),
    ...(notes.length > 0 && { meta: notes }),
    ...(fileTarget && { fileTarget }),
  }
}

/** What the members of a list become; those that say nothing are left out. */
export function itemsOf<Item>(list: unknown, toItem: (member: unknown, index: number) => Item | undefined): Item[] {
  return listOrEmpty(list)
    .map((member, index) => toItem(member, index))
    .filter((item) => item !== undefined)
}
