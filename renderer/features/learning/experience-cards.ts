/*
 * Brings proposals and learned graph nodes into one card shape, so that views needn't tell their
 * origins apart. Both builders take the wording and the sources from the claim through the same
 * two helpers. A pending card carries its proposal and can't be stopped; a mastered one carries
 * its memory or instinct, if there is one, and can't be adopted. Decisions later act on the
 * carried record.
 */
import { unavailableClaim } from './evolution-decoders.ts'
import type {
  AgentInstinct,
  AgentMemory,
  EvolutionProposal,
  ExperienceClaim,
  LearningGraphNode,
  Word,
} from './evolution-records.ts'
import { type ExperienceSource, experienceSources } from './experience-sources.ts'

/** An experience as the user gets to see it: one that waits for a decision, or one that is in use. */
export interface ExperienceCard {
  id: string
  status: 'pending' | 'mastered'
  kind: Word<'kind'>
  /** Empty unless the claim is ready, like the next two. */
  title: string
  description: string
  commonPattern: string
  detailState: ExperienceClaim['state']
  learnedAt: string
  lastUsedAt: string | null
  uses: number
  successes: number
  failures: number
  /**
   * Counts distinct runs, so it may differ from the length of the list below.
   */
  sourceCount: number
  sources: ExperienceSource[]
  canAdopt: boolean
  adoptionBlockReason: Exclude<Word<'readiness'>, 'eligible'> | null
  canStop: boolean
  proposal: EvolutionProposal | null
  memory: AgentMemory | null
  instinct: AgentInstinct | null
}

export function pendingCard(proposal: EvolutionProposal): ExperienceCard {
  const { proposalId: id, kind, claimDetail, proposedAt, sourceRunIds, publicationReadiness: readiness } = proposal
  return {
    id,
    status: 'pending',
    kind,
    ...wordsOf(claimDetail),
    learnedAt: proposedAt,
    lastUsedAt: null,
    uses: 0,
    successes: 0,
    failures: 0,
    ...sourcesOf(claimDetail, sourceRunIds),
    canAdopt: readiness === 'eligible',
    adoptionBlockReason: readiness === 'eligible' ? null : readiness,
    canStop: false,
    proposal,
    memory: null,
    instinct: null,
  }
}

export function learnedCard(
  node: LearningGraphNode,
  memory: AgentMemory | null,
  instinct: AgentInstinct | null,
): ExperienceCard {
  const claim = node.claimDetail ?? unavailableClaim('content-unavailable')
  // An empty list from the memory is kept; the instinct's runs are used only when there is no
  // memory.
  const runIds = memory?.sourceRunIds ?? instinct?.evidenceRunIds ?? []
  // A node of kind "experience" without a memory is shown as "semantic".
  return {
    id: node.nodeId,
    status: 'mastered',
    kind: memory?.kind ?? (node.kind === 'experience' ? 'semantic' : node.kind),
    ...wordsOf(claim),
    learnedAt: node.learnedAt,
    lastUsedAt: node.lastUsedAt,
    uses: Number(node.uses),
    successes: Number(node.successes),
    failures: Number(node.failures),
    ...sourcesOf(claim, runIds),
    canAdopt: false,
    adoptionBlockReason: null,
    canStop: memory !== null || instinct !== null,
    proposal: null,
    memory,
    instinct,
  }
}

function wordsOf({ state, claim, outcome, conditions }: ExperienceClaim) {
  return {
    title: claim,
    description: outcome,
    commonPattern: conditions.map(({ value }) => value).join(' · '),
    detailState: state,
  }
}

/** Several pieces of evidence may lie in one run. */
function sourcesOf(claim: ExperienceClaim, runIds: readonly string[]) {
  const sources = experienceSources(claim, runIds)
  // With evidence in runs a, a, a, b and run ids b, c there are four sources but three runs.
  return { sources, sourceCount: new Set([...sources.map(({ runId }) => runId), ...runIds]).size }
}
