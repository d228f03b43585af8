/*
 * Finds the runs that keep a conversation from being shown, by trying to build the whole window
 * and its projection and watching for an exception. While that fails, a binary search over the
 * runs in order of their start picks one, its row is deleted, and the whole is tried again.
 * Deletions take effect in the store between the tries, since the next read has to go without the
 * deleted run. Texts that reading produces stay in memory.
 */
import { createHash, randomUUID } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import { type ContentRef, ContentRefSchema } from '@quillstead/agent-protocol/common'
import { GetConversationProjectionResponseSchema } from '@quillstead/agent-protocol/runtime'
import { productProjection } from '@quillstead/agent-runtime-product-client/projection'
import { createArtifactStore } from '../../artifacts/artifact-store.ts'
import type { ContentStore } from '../../content/content-store.ts'
import { cursorAt } from '../../projection/conversation-view.ts'
import { createWindowReader } from '../../projection/conversation-windows.ts'
import type { Store } from '../../storage/store.ts'
import { createLedger } from '../ledger.ts'
import { createOutputs, type TextPlace } from '../outputs.ts'
import { insertRow } from './insert-row.ts'
import { createRunReader } from '../run-reader.ts'
import type { RunRow } from '../tables/conversations.ts'

/** Pages refuse a whole conversation for a single contradiction. */
export interface WindowCheck {
  /** Runs that no page could show go, so that it shows all others. Answers whether there were any. */
  dropUnreadableRuns(conversationId: string): boolean
}

export function createWindowCheck(store: Store, contents: ContentStore): WindowCheck {
  const ledger = createLedger(store, Date.now)
  const outputs = createOutputs(ledger, contents)
  const artifacts = createArtifactStore(ledger)

  function isReadable(conversationId: string, before?: number): boolean {
    const conversation = ledger.conversation(conversationId)!
    // What it remembers of runs would outlast a change to their rows.
    const windows = createWindowReader({ ledger, contents, reader: createRunReader(ledger), outputs, artifacts })
    try {
      // An infinite message count takes in the conversation as far as the limit allows, so that
      // nothing is left to an unread page.
      const { snapshot } = windows.read(conversation, { messages: Infinity, before, place: passingPlace(contents) })
      const snapshotCursor = cursorAt(conversation, conversation.head)
      // The projection itself is dropped; what counts is whether building it throws.
      productProjection(create(GetConversationProjectionResponseSchema, { snapshot, snapshotCursor }))
      return true
    } catch {
      return false
    }
  }

  /** Reading only up to some run, it is the first one with which that fails. */
  function firstUnreadable(conversationId: string, runs: readonly RunRow[]): RunRow {
    // Reading up to the first index works and up to the second fails; -1 stands for no runs at
    // all. The caller has just seen the whole fail, which vouches for the last index. With five
    // runs of which the third is bad, the pair goes from -1 and 4 to 1 and 4, then to 1 and 2, and
    // index 2 is the answer.
    let [readable, unreadable] = [-1, runs.length - 1]
    while (unreadable - readable > 1) {
      const middle = Math.floor((readable + unreadable) / 2)
      // One past the run's first position, 41 for a run that starts at 40, so that the run itself
      // is within what is read.
      if (isReadable(conversationId, runs[middle]!.first_seq + 1)) readable = middle
      else unreadable = middle
    }
    return runs[unreadable]!
  }

  return {
    dropUnreadableRuns(conversationId) {
      const inOrder = 'SELECT * FROM run WHERE conversation = ? ORDER BY first_seq'
      const all = store.all<RunRow>(inOrder, conversationId)
      const runs = [...all]
      while (runs.length > 0 && !isReadable(conversationId)) {
        const run = firstUnreadable(conversationId, runs)
        store.run('DELETE FROM run WHERE id = ?', run.id)
        runs.splice(runs.indexOf(run), 1)
      }
      // It was none of them.
      if (runs.length === 0) for (const run of all) insertRow(store, 'run', run)
      return runs.length < all.length
    },
  }
}

/** For texts that are still growing: looking at them writes nothing. */
function passingPlace(contents: ContentStore): TextPlace {
  const texts = new Map<string, Uint8Array>()
  return {
    store(text, mediaType): ContentRef {
      // The length and hash below are taken from the encoded bytes, not from the characters: a
      // text of one "é" has length 2.
      const bytes = typeof text === 'string' ? Buffer.from(text) : text
      const id = randomUUID()
      texts.set(id, bytes)
      return create(ContentRefSchema, {
        contentId: { value: id },
        mediaType,
        byteLength: BigInt(bytes.length),
        sha256: { value: createHash('sha256').update(bytes).digest() },
      })
    },
    // References made by this place are known to its map alone, so it is asked first; older ones
    // come from the content store.
    load: (reference) => texts.get(reference.contentId!.value) ?? contents.load(reference),
  }
}
