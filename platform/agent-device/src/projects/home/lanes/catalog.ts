/*
 * Answers a member's requests about a project as a whole: its binding, pages of its conversations,
 * its activity and that of neighbouring projects, and what the member has seen. Each answer checks
 * the visit again, since a lane can outlive the state in which it was opened. Seen marks are kept
 * as conversation revisions while pages report record numbers, so an acknowledgement is translated
 * before it is compared and stored. Listeners hear of a moved mark only after its transaction.
 */
import { createHash } from 'node:crypto'
import type { MessageInitShape } from '@bufbuild/protobuf'
import type { LedgerCursor } from '@quillstead/agent-protocol/common'
import type {
  HostedConversationSchema,
  HostedProjectActivitySchema,
} from '@quillstead/agent-protocol/hosted_product_read'
import { HOME_EPOCH } from '../../../ledger/ledger.ts'
import type { ConversationRow } from '../../../ledger/tables/conversations.ts'
import { cursorAt } from '../../../projection/conversation-view.ts'
import { projectActivity } from '../../../projection/workspace-activity.ts'
import { HomeRefusal, REFUSAL } from '../../contract.ts'
import type { ProductAnswers } from './product-answers.ts'
import { createVisit, sameScope, type Visit } from './visit.ts'

/** What a member sees of a project before opening a conversation. */
export function catalogAnswers(visit: Visit, onSeen: (conversationId: string) => void): ProductAnswers {
  const { home, principalId, binding } = visit
  const { store: project, ledger: conversations } = home
  const { ledger, rows, store } = conversations
  const { contextRevision } = binding

  function describe(id: string): MessageInitShape<typeof HostedConversationSchema> {
    const conversation = ledger.conversation(id)!
    // Used twice below: the row is worked out from the ledger as it is now, so it covers
    // everything up to the head.
    const head = cursorAt(conversation, conversation.head)
    const { execution, actionRequired, unread, latestOutcome } = rows.row(conversation, principalId)
    return {
      conversationId: { value: id },
      title: conversation.title,
      archived: conversation.archived_at !== null,
      head,
      activity: { contextRevision, projectedThrough: head, execution, actionRequired, unread, latestOutcome },
    }
  }

  /** Pages name the last record that they have shown. Catalogs count by revisions of their own. */
  function revisionAt({ id, revision }: ConversationRow, seq: number): number {
    // Finds the earliest revision the reader can't have seen: a request made after `seq`, or the
    // end of a run whose last record, frames aside, comes after it. Say the conversation is at
    // revision 9 and a request has record 40 and revision 7. A reader at 35 gets 7 - 1 = 6; a
    // reader at 40 has seen it and gets 9.
    const later = `SELECT min(revision) AS revision FROM (
      SELECT requested_revision AS revision FROM interaction JOIN run ON run.id = interaction.run
        WHERE run.conversation = ?1 AND requested_seq > ?2
      UNION ALL SELECT ended_revision FROM run WHERE conversation = ?1 AND ended_revision IS NOT NULL
        AND (SELECT max(seq) FROM record WHERE record.run = run.id AND conversation = ?1 AND is_frame = 0) > ?2)`
    // The minimum of no rows is still one row, holding null. That means nothing is left to see,
    // and the conversation's own revision counts.
    const next = store.first<{ revision: number | null }>(later, id, seq)?.revision
    return next ? next - 1 : revision
  }

  function markSeen(cursor: LedgerCursor): { seenThrough: number; changed: boolean } {
    const id = visit.requireConversation(cursor.conversationId)
    const conversation = ledger.conversation(id)!
    const seq = Number(cursor.afterConversationSeq)
    // The head itself is fine, but a mark beyond it would cover records that don't exist yet.
    if (cursor.homeEpoch !== HOME_EPOCH || seq > conversation.head) throw new HomeRefusal(REFUSAL.invalid)
    return store.transaction(() => {
      const mark = 'SELECT revision FROM seen WHERE principal = ? AND conversation = ?'
      // Without a mark, everything counts as new.
      const known = store.first<{ revision: number }>(mark, principalId, id)?.revision ?? 0
      const seen = revisionAt(conversation, seq)
      // Whoever has nothing new there moves nothing, or their page would go on and on telling what it has shown.
      const changed = seen > known && rows.row(conversation, principalId).unread!.count! > 0
      // A mark never moves back: with 6 known, an older page that comes to 4 changes nothing, and
      // the receipt says 6.
      if (changed) {
        store.run('INSERT OR REPLACE INTO seen VALUES (?, ?, ?)', principalId, id, seen)
        if (visit.isOwner) ledger.refreshInCatalog(id)
        // Told after the commit, so whoever reads the store on hearing it finds the new mark, and
        // a failed transaction tells nobody.
        store.afterCommit(() => onSeen(id))
      }
      return { seenThrough: changed ? seen : known, changed }
    })
  }

  return {
    project() {
      visit.require()
      return { case: 'project', value: { canonicalHomeBinding: home.project.binding! } }
    },

    catalog({ limit, afterConversationId }) {
      visit.require()
      // One more than asked for shows whether another page follows. For a limit of 20, 21 ids mean
      // yes; the last is dropped, and the next page continues after the 20th.
      const ids = project.conversations(afterConversationId?.value ?? '', limit + 1)
      const page = ids.slice(0, limit)
      const hasMore = ids.length > limit
      return {
        case: 'catalog',
        value: {
          conversations: page.map(describe),
          projectActivity: activityFor(visit),
          hasMore,
          nextAfterConversationId: hasMore ? { value: page.at(-1)! } : undefined,
        },
      }
    },

    acknowledgeSeen({ contextRevision: seenContext, renderedThrough }) {
      visit.require()
      visit.requireContext(seenContext)
      // A message field may be absent in Protobuf, and without a cursor there is nothing to mark.
      if (!renderedThrough) throw new HomeRefusal(REFUSAL.invalid)
      const { seenThrough, changed } = markSeen(renderedThrough)
      return {
        case: 'seen',
        value: {
          contextRevision,
          receipt: {
            principalId: { value: principalId },
            conversationId: renderedThrough.conversationId,
            seenThrough: BigInt(seenThrough),
            changed,
          },
        },
      }
    },

    // One refused project fails the whole request, as the throw leaves the loop.
    homeActivity({ projects }) {
      visit.require()
      return {
        case: 'homeActivity',
        value: {
          projects: projects.map(({ scope, accessProof }) => {
            const projectId = scope!.projectId!.value
            // A home without neighbours gives undefined here, which is refused below like a wrong
            // proof, so the answer doesn't tell the two apart.
            const other = projectId === visit.projectId ? home : home.neighbour?.(projectId)
            const isKnown =
              other?.project.binding && Buffer.compare(accessProofOf(other.project.binding), accessProof) === 0
            if (!isKnown) throw new HomeRefusal(REFUSAL.notAllowed)
            // The same principal visits the other project, so their standing there decides, not
            // the one here. The ledger is added because a neighbour comes without one.
            const there = createVisit({ ...other, ledger: conversations }, principalId)
            there.require()
            // The scope is sent back as it was received, so it must first match the one in the
            // other project's binding.
            if (!sameScope(there.scope, scope!)) throw new HomeRefusal(REFUSAL.notAllowed)
            return { scope, activity: activityFor(there) }
          }),
        },
      }
    },
  }
}

/** Whoever has it has seen the project's binding. Its home knows the members anyway. */
export function accessProofOf(binding: Uint8Array): Uint8Array {
  // Hashes the exact bytes: the same binding encoded differently would give another proof.
  return createHash('sha256').update(binding).digest()
}

/**
 * Everything comes from the visit passed in, so for a neighbour the numbers, workspace and context
 * revision are those of that project.
 */
function activityFor({ home, principalId, projectId, binding, scope }: Visit) {
  const summary = { ...projectActivity(home.ledger.store, principalId, projectId), workspaceId: scope.workspaceId }
  return { summary, contextRevision: binding.contextRevision } satisfies MessageInitShape<
    typeof HostedProjectActivitySchema
  >
}
