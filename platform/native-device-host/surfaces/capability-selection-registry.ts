/*
 * Holds in memory what each page has chosen for each conversation, at most one entry for a page
 * and conversation together. A payload is checked in full before the list is touched, so a refused
 * one changes nothing and tells no listener. Reads go by conversation and let the latest entry
 * win, while a release goes by page, so another page's earlier choice can come back into force.
 */
import {
  PRODUCT_CAPABILITY_SELECTION_VERSION,
  type ProductCapabilitySelection,
} from '@quillstead/types/device-surfaces'
import { DeviceHostError } from '../errors.ts'

/** The capabilities that pages have chosen for their conversations, kept as long as the page lives. */
export class ProductCapabilitySelectionRegistry {
  /** In the order of choosing, the latest last. */
  #selections: { pageId: number; selection: ProductCapabilitySelection }[] = []
  readonly #listeners = new Set<() => void>()

  set(payload: unknown, pageId: number): ProductCapabilitySelection {
    const selection = parseSelection(payload)
    // The older entry is removed rather than replaced in place, since reads go by position:
    // choices of pages 1, 2 and 1 again must leave the order 2, 1.
    this.#selections = this.#selections.filter(
      (held) => held.pageId !== pageId || held.selection.conversationId !== selection.conversationId,
    )
    this.#selections.push({ pageId, selection })
    this.#tell()
    return selection
  }

  /** The conversation's latest selection, whichever page made it; an empty one when there is none. */
  get(payload: unknown): ProductCapabilitySelection {
    const conversationId = conversationIdOf(payload)
    const held = this.#selections.findLast(({ selection }) => selection.conversationId === conversationId)
    return held?.selection ?? { schemaVersion: PRODUCT_CAPABILITY_SELECTION_VERSION, conversationId, capabilities: [] }
  }

  /** The latest selection of each conversation that has one. */
  chosen(): Record<string, readonly string[]> {
    // A later entry overwrites an earlier one of the same conversation. Empty lists are filtered
    // out only afterwards, so an empty latest choice hides an older one instead of uncovering it.
    const latest = new Map(this.#selections.map(({ selection }) => [selection.conversationId, selection.capabilities]))
    return Object.fromEntries([...latest].filter(([, capabilities]) => capabilities.length > 0))
  }

  /** Answers how to stop listening. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  releaseSender(pageId: number): void {
    // Listeners are told even if the page held nothing, so a call to them doesn't prove a change.
    this.#selections = this.#selections.filter((held) => held.pageId !== pageId)
    this.#tell()
  }

  #tell(): void {
    for (const listener of this.#listeners) listener()
  }
}

function parseSelection(payload: unknown): ProductCapabilitySelection {
  // This goes first because it refuses null and undefined, on which the destructuring below would
  // throw a TypeError.
  const conversationId = conversationIdOf(payload)
  const { schemaVersion, capabilities } = payload as { schemaVersion?: unknown; capabilities?: unknown }
  if (schemaVersion !== PRODUCT_CAPABILITY_SELECTION_VERSION || !isListOfNames(capabilities)) throw invalidSelection()
  // Duplicates go and the order is fixed: terminal, browser, terminal becomes browser, terminal.
  // The limit of 64 names counts the list before that.
  return { schemaVersion, conversationId, capabilities: [...new Set(capabilities)].sort() }
}

function conversationIdOf(payload: unknown): string {
  const conversationId = (payload as { conversationId?: unknown } | null | undefined)?.conversationId
  if (typeof conversationId !== 'string' || !conversationId.trim()) throw invalidSelection()
  return conversationId.trim()
}

function isListOfNames(value: unknown): value is string[] {
  const isName = (name: unknown) => typeof name === 'string' && /^[\w.:-]{1,128}$/.test(name)
  return Array.isArray(value) && value.length <= 64 && value.every(isName)
}

function invalidSelection(): DeviceHostError {
  return new DeviceHostError('INVALID_PRODUCT_CAPABILITY_SELECTION', 'This is no selection of product capabilities')
}
