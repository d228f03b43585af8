import type { ConversationLifecycle } from '@quillstead/types/conversations'
import type { ExperienceClaim, ExperienceEvidence } from './evolution-records.ts'
import type { GrowthPort } from './growth-port.ts'

/** A piece of evidence behind an experience, with the conversation that it lies in. */
export interface ExperienceSource {
  key: string
  conversationId: string | null
  runId: string
  sourceState: ConversationLifecycle | 'unavailable'
  title: string
  occurredAt: string | null
  branchId: string | null
  cursorFrom: bigint | null
  cursorTo: bigint | null
  recordCount: number | null
  terminal: ExperienceEvidence['terminal'] | null
  outcome: ExperienceEvidence['outcome'] | null
}

/** What is known of conversations, by their id. */
export type ConversationLookup = ReadonlyMap<string, Pick<ExperienceSource, 'sourceState' | 'title' | 'occurredAt'>>

const MAX_AT_ONCE = 8

/** Asks for each conversation once. One that can't be had is missing from the answer. */
export async function lookUpConversations(
  port: Pick<GrowthPort, 'getConversation'>,
  sources: readonly ExperienceSource[],
): Promise<ConversationLookup> {
  const ids = new Set(sources.flatMap(({ conversationId }) => conversationId ?? []))
  const found = new Map<string, Pick<ExperienceSource, 'sourceState' | 'title' | 'occurredAt'>>()
  const waiting = ids.values()
  async function lookUpOneByOne(): Promise<void> {
    // All of them take from the same ids.
    for (const id of waiting) {
      const conversation = await port.getConversation(id).catch(() => null)
      if (!conversation) continue
      const { lifecycle: sourceState, title, updated_at: occurredAt } = conversation
      found.set(id, { sourceState, title, occurredAt })
    }
  }
  await Promise.all(Array.from({ length: MAX_AT_ONCE }, lookUpOneByOne))
  return found
}

/** Of their conversations only the ids are known yet. */
export function experienceSources(claim: ExperienceClaim, runIds: readonly string[]): ExperienceSource[] {
  if (claim.state !== 'ready') return [...new Set(runIds)].map((runId) => ({ ...UNKNOWN, key: `run:${runId}`, runId }))
  return claim.evidence.map((evidence, index) => {
    const { conversationId, runId, branchId, cursorFrom, cursorTo, recordCount, terminal, outcome } = evidence
    return {
      ...UNKNOWN,
      key: `${runId}:${cursorFrom}:${index}`,
      conversationId,
      runId,
      branchId,
      cursorFrom,
      cursorTo,
      recordCount,
      terminal,
      outcome,
    }
  })
}

const UNKNOWN = {
  conversationId: null,
  sourceState: 'unavailable',
  title: '',
  occurredAt: null,
  branchId: null,
  cursorFrom: null,
  cursorTo: null,
  recordCount: null,
  terminal: null,
  outcome: null,
} as const
