/*
 * Plays the port of the growth page from fixed data, so the page looks the same at each opening.
 * The constants and small builders make the records; sampleGrowth picks from them by state and
 * keeps what changes in its own variables. A decision replaces those, and the page sees the result
 * when it inspects the agent again.
 */
import type { GrowthProfile, GrowthSettings } from '@quillstead/growth/growth-profile'
import {
  type AgentEvolutionInspection,
  type AgentMemory,
  DEFAULT_AGENT_ID,
  type DreamRecord,
  type EvolutionContentRef,
  type EvolutionProposal,
  type ExperienceClaim,
  type LearningGraphNode,
} from '../../../renderer/features/learning/evolution-records.ts'
import type { GrowthPort } from '../../../renderer/features/learning/growth-port.ts'

/**
 * Months count from zero, so 2 is March. The time is local to the machine that runs the page.
 */
const NOW = new Date(2026, 2, 10, 14, 26).getTime()
/**
 * Takes fractions and negative numbers: 0.02 is 72 seconds ago, and -24 is a day after NOW.
 */
const hoursAgo = (hours: number): string => new Date(NOW - hours * 3_600_000).toISOString()
const CONTENT: EvolutionContentRef = {
  contentId: 'content',
  mediaType: 'application/json',
  byteLength: 1n,
  sha256: new Uint8Array(32),
}

/** Title of the conversation, id of the run, records, hours since then. */
const CONVERSATIONS: [string, string, number, number][] = [
  ['Portfolio captions in English', '019cd3a1-77e0-7f3a', 14, 20],
  ['Text for the Art Walk map', '019cc8e0-4c1d-21bc', 22, 70],
  ['Seed packets for Almgren', '019cbe47-0b52-a90d', 31, 118],
  ['Price list for the prints', '019cb3f2', 9, 166],
]

/**
 * The number of sources takes that many conversations from the top of the list: 3 gives the ids 0,
 * 1 and 2. The id is the index as text, and getConversation turns it back into an index, so the
 * order of CONVERSATIONS matters. An empty condition gives an empty list, not a condition without
 * a value.
 */
function claimOf(claim: string, outcome: string, condition: string, sources: number): ExperienceClaim {
  return {
    state: 'ready',
    origin: 'dream-evidence',
    claim,
    outcome,
    conditions: condition ? [{ key: 'when', value: condition }] : [],
    evidence: CONVERSATIONS.slice(0, sources).map(([, runId, recordCount], index) => ({
      conversationId: String(index),
      runId,
      branchId: null,
      branchState: 'active',
      cursorFrom: 1n,
      cursorTo: BigInt(recordCount),
      recordCount,
      terminal: 'completed',
      outcome: 'success',
    })),
  }
}

/**
 * The run ids come from the claim's evidence, so the two can't drift apart.
 */
function proposal(proposalId: string, part: Pick<EvolutionProposal, 'kind' | 'claimDetail'>): EvolutionProposal {
  return {
    proposalId,
    status: 'verified',
    evaluation: { evaluationId: proposalId, passed: true },
    approvalInteractionId: null,
    proposedAt: hoursAgo(16),
    sourceRunIds: part.claimDetail.evidence.map(({ runId }) => runId),
    publicationReadiness: 'eligible',
    ...part,
  }
}

/**
 * One proposal has a condition and all four conversations behind it, the other no condition and
 * three, so both looks appear on the page.
 */
const PROPOSALS = [
  proposal('languages', {
    kind: 'procedure',
    claimDetail: claimOf(
      'Check dates and addresses in both languages',
      'When a text exists in Swedish and English, compare days, times and addresses in both before anything is ' +
        'printed or put online.',
      'The same text in two languages, with a day, a time or an address',
      4,
    ),
  }),
  proposal('letters', {
    kind: 'preference',
    claimDetail: claimOf(
      'The answer first in letters to offices',
      'You shortened three letters to one page and moved the answer to the question to the top.',
      '',
      3,
    ),
  }),
]

/**
 * The number is how often the experience was used; 0 shows one that has never been of use yet.
 */
const LEARNED: [string, string, number][] = [
  ['Prices include VAT', 'Price lists for private customers show the price with VAT, and say so once below.', 12],
  ['Captions in the present tense', 'Captions say what is to be seen, in one sentence.', 0],
]

/**
 * Each use counts as a success. With 12 uses the last was five hours ago; with 0 there is no last
 * use. The memory ids are built from the index just as in memory, which ties a node to its memory.
 */
function node([claim, outcome, uses]: (typeof LEARNED)[number], index: number): LearningGraphNode {
  return {
    nodeId: `node-${index}`,
    kind: 'experience',
    state: 'active',
    payloadRef: CONTENT,
    proposalId: null,
    memoryId: `memory-${index}`,
    memoryVersionId: `version-${index}`,
    skillId: null,
    instinctId: null,
    studioRevisionDraftId: null,
    uses: BigInt(uses),
    successes: BigInt(uses),
    failures: 0n,
    lastUsedAt: uses ? hoursAgo(5) : null,
    learnedAt: hoursAgo(100),
    claimDetail: claimOf(claim, outcome, '', 2),
  }
}

function memory(_: unknown, index: number): AgentMemory {
  return {
    memoryId: `memory-${index}`,
    memoryKey: `memory-${index}`,
    kind: 'semantic',
    memoryVersionId: `version-${index}`,
    version: 1n,
    source: 'dream-evidence',
    contentRef: CONTENT,
    confidenceBps: 9000,
    dataClassification: 'personal',
    sourceRunIds: [],
    evidenceRecordIds: [],
    createdAt: hoursAgo(100),
    updatedAt: hoursAgo(100),
    validUntil: null,
  }
}

/**
 * The part comes last and overrides the defaults. Without one, the dream is completed in the same
 * moment it was created.
 */
function dream(dreamJobId: string, hours: number, part: Partial<DreamRecord>): DreamRecord {
  return {
    dreamJobId,
    state: 'completed',
    health: 'healthy',
    retryCount: 0,
    sourceRunIds: ['1', '2', '3', '4', '5'],
    proposalIds: [],
    createdAt: hoursAgo(hours),
    completedAt: hoursAgo(hours),
    nextActionAt: null,
    manualRequestGeneration: 0,
    ...part,
  }
}

/**
 * Newest first. The last one, 90 hours old, is also where the cursor for further records points,
 * so the two must change together.
 */
const DREAMS = [
  dream('found', 15.8, { proposalIds: ['1', '2', '3', '4'] }),
  dream('nothing', 40, {}),
  dream('failed', 66, { state: 'failed', health: 'needs-attention', retryCount: 3 }),
  dream('paused', 90, { state: 'cancelled' }),
]
/**
 * Kept apart from the others because only the dreaming state shows it. It has to stay a single
 * object: the schedule finds the active dream by identity.
 */
const RUNNING = dream('running', 0.1, { state: 'running', completedAt: null })

/**
 * The quiet period is 45 minutes and the longest wait a day. No model entry is named, which
 * profileOf turns into the recommended model.
 */
export const SETTINGS: GrowthSettings = {
  automatic_dream_enabled: true,
  schedule_mode: 'adaptive',
  timezone: 'Europe/Stockholm',
  preferred_local_minute: 150,
  preferred_weekday: 1,
  min_source_runs: 3,
  quiet_period_seconds: 2700,
  max_wait_seconds: 86_400,
  max_jobs_per_day: 4,
  reasoning_effort: 'medium',
  model_selection_mode: 'recommended',
  model_entry_id: null,
  fallback_policy: 'fallback_to_recommended',
}
const MODELS = [
  { id: 'halden-large', display_name: 'Halden Large', provider_name: 'api.halden.example' },
  { id: 'halden-small', display_name: 'Halden Small', provider_name: 'api.halden.example' },
]

function profileOf(settings: GrowthSettings, revision: number): GrowthProfile {
  const times = { created_at: hoursAgo(500), updated_at: hoursAgo(1) }
  // With halden-small in the settings, that model is selected and the resolution is explicit. With
  // null, or an id that isn't in the list, nothing is selected and the first model is resolved as
  // recommended.
  const model = MODELS.find(({ id }) => id === settings.model_entry_id) ?? null
  return {
    profile_id: 'profile',
    target_agent_id: DEFAULT_AGENT_ID,
    revision,
    source: 'user',
    settings,
    manual_request_generation: 0,
    manual_requested_at: null,
    selected_model: model,
    effective_policy: {
      state: 'resolved',
      reason_code: null,
      policy_ref: 'device',
      policy_valid_until: null,
      model_resolution: model ? 'explicit' : 'recommended',
      resolved_model: model ?? MODELS[0]!,
    },
    ...times,
  }
}

/** The growth of Mara's agent. Decisions take effect at once. */
export function sampleGrowth(state = ''): GrowthPort {
  // A state other than fresh, dreaming or failing, the empty one included, gives the full sample.
  const isFresh = state === 'fresh'
  // Decisions put a filtered copy into this variable and leave the constants alone, so another
  // port starts with everything again.
  let proposals = isFresh ? [] : PROPOSALS
  let learned = isFresh ? [] : LEARNED.map(node)
  const dreams = isFresh ? [] : state === 'dreaming' ? [RUNNING, ...DREAMS] : DREAMS
  let profile = profileOf(SETTINGS, 3)
  // Approving and rejecting do the same here: the proposal leaves the list, and an approved one
  // isn't added to what is learned. The answer is an empty object, so a caller can't read a
  // receipt from it.
  const decide = (proposalId: string) => {
    proposals = proposals.filter((other) => other.proposalId !== proposalId)
    return {} as never
  }

  return {
    async inspectAgentEvolution(agentId = ''): Promise<AgentEvolutionInspection> {
      // Only the inspection fails in this state; the other methods still answer.
      if (state === 'failing') throw new Error('The agent isn’t there.')
      return {
        agentId,
        observedAt: new Date(NOW).toISOString(),
        proposals,
        learningGraph: learned,
        activeMemories: LEARNED.map(memory),
        dreamRecords: dreams,
        dreamRecordsNextCursor: isFresh ? null : { createdAt: hoursAgo(90), dreamJobId: 'paused' },
        dreamSchedule: {
          automaticQuotaConsumedAt: isFresh ? [] : [hoursAgo(15.8)],
          pendingSignalCount: isFresh ? 0n : 7n,
          pendingSourceRunCount: isFresh ? 0n : 5n,
          activeOrdinaryRun: false,
          activeDreamJob: dreams.includes(RUNNING) ? RUNNING.dreamJobId : null,
          oldestPendingSignalAt: isFresh ? null : hoursAgo(6),
          newestPendingSignalAt: isFresh ? null : hoursAgo(0.02),
          lastDreamJobCreatedAt: isFresh ? null : hoursAgo(15.8),
        },
        growthSummary: { published: isFresh ? 0n : 3n, successes: isFresh ? 0n : 23n },
        metrics: { verified: BigInt(proposals.length) },
        growthActivity: [],
      }
    },
    listAgentInstincts: async () => [],
    getConversation: async (id) => {
      // The id 1 gives the Art Walk map, 70 hours ago. An id outside the list makes the promise
      // reject.
      const [title, , , hours] = CONVERSATIONS[Number(id)]!
      return { title, lifecycle: 'active', updated_at: hoursAgo(hours) }
    },
    approveEvolutionProposal: async ({ proposalId }) => decide(proposalId),
    rejectEvolutionProposal: async ({ proposalId }) => decide(proposalId),
    async revokeAgentMemory({ memoryId }) {
      learned = learned.filter((other) => other.memoryId !== memoryId)
      return {} as never
    },
    setAgentInstinctLifecycle: async () => ({}) as never,
    loadGrowthProfile: async () => profile,
    // Builds on the revision that the caller passes, not on the stored one: 3 becomes 4. The
    // assignment is also the answer, so the next load returns the same profile.
    saveGrowthProfile: async (_, revision, settings) => (profile = profileOf(settings, revision + 1)),
    async requestDreamNow() {
      // The request expires 24 hours after NOW.
      const times = { requestedAt: new Date(NOW).toISOString(), expiresAt: hoursAgo(-24) }
      return { profile, request: { requestId: 'asked', generation: 1, profileRevision: profile.revision, ...times } }
    },
    listManualDreamRequests: async () => [],
    loadGrowthModels: async () => MODELS,
  }
}
