/*
 * Answers the pages' requests about what the agent learns: an overview of its state, decisions
 * about single experiences, and dream settings that travel as JSON text. Each handler first
 * refuses agents other than the device's default one. Decisions run through one path that stores a
 * receipt under the caller's key, so a repeated request gets the first receipt back and changes
 * nothing. The settings handlers share a wrapper that parses the document and leaves the checks of
 * its content to the growth profiles, and those that change something report it afterwards.
 */
import {
  type DescMessage,
  fromBinary,
  type MessageInitShape,
  type MessageShape,
  toBinary,
  create,
} from '@bufbuild/protobuf'
import {
  EvolutionDisposition,
  EvolutionPublicationReceiptSchema,
  EvolutionRejectionReceiptSchema,
  ExperienceKind,
  InstinctLifecycle,
  InstinctLifecycleReceiptSchema,
  LearningGraphNodeState as State,
  MemoryRevocationReceiptSchema,
} from '@quillstead/agent-protocol/evolution_services'
import { type Timestamp, timestampFromMs, timestampMs } from '@quillstead/agent-protocol/timestamp'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentStore } from '../content/content-store.ts'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { DreamRequestRow, ExperienceRow } from '../ledger/tables/learning.ts'
import type { DreamStore } from './dream-store.ts'
import { type Actor, createEvolutionMessages, scheduleMessage } from './evolution-messages.ts'
import { type GrowthProfiles, timeText } from './growth-profile.ts'
import { DAY_MS, helpedRuns } from './growth-activity.ts'
import { type LearningStore, memoryIdOf, relatedId } from './learning-store.ts'

/**
 * Everything here has to work on the same ledger: decide() wraps changes made through learning in
 * a transaction of the ledger's store.
 */
export interface LearningHandlerDependencies {
  deviceId: string
  ledger: Ledger
  contents: ContentStore
  learning: LearningStore
  dreams: DreamStore
  growth: GrowthProfiles
  /** Whom the device works for. */
  actor(): Actor
  /** The user may have asked for a dream. */
  onGrowthChanged(): void
}

/** How pages see what the agent learns, and how the user decides about it. */
export function learningHandlers(dependencies: LearningHandlerDependencies): DeviceHandlers {
  const { deviceId, ledger, contents, learning, dreams, growth, actor, onGrowthChanged } = dependencies
  const { store, now } = ledger
  const messages = createEvolutionMessages(ledger, contents, learning)

  /** Carries out a decision and keeps its receipt, or answers that of the first time. */
  function decide<Receipt extends DescMessage>(
    schema: Receipt,
    key: string,
    subject: string,
    action: () => MessageInitShape<Receipt>,
  ): { disposition: EvolutionDisposition; receipt: MessageShape<Receipt> } {
    // An empty key would make unrelated decisions look like repeats of each other.
    if (key === '') throw new DeviceFailure('INVALID_REQUEST', 'The decision has no key')
    // The change and its receipt belong in one transaction. A change without a receipt would be
    // refused on a retry, since the experience has then left the state that the action requires.
    return store.transaction(() => {
      const known = store.first<{ subject: string; receipt: Uint8Array }>(
        'SELECT subject, receipt FROM learning_decision WHERE key = ?',
        key,
      )
      // Looked up before the action runs, because the action would fail on a repeat: a proposal
      // approved the first time is no longer a CANDIDATE.
      if (known) {
        // The subject joins the verb and the id. A key first used for "approve 7" is refused for
        // "reject 7". This also ensures that the stored bytes are decoded with the schema they
        // were written with.
        if (known.subject !== subject) throw new DeviceFailure('IDEMPOTENCY_CONFLICT', 'This was another decision')
        return { disposition: EvolutionDisposition.DUPLICATE, receipt: fromBinary(schema, known.receipt) }
      }
      // If the action throws, no receipt is stored, so the same key can be used again later.
      const receipt = create(schema, action())
      const row = 'INSERT INTO learning_decision (key, subject, receipt) VALUES (?, ?, ?)'
      store.run(row, key, subject, toBinary(schema, receipt))
      return { disposition: EvolutionDisposition.COMMITTED, receipt }
    })
  }

  // Returns the experience only if it is in one of the given states and still has evidence. An
  // unknown id is RUNTIME_NOT_FOUND; a wrong state or lost evidence is a RUNTIME_CONFLICT, which
  // tells the page that it shows something outdated.
  function requireIn(id: string | undefined, ...states: State[]): ExperienceRow {
    const experience = learning.find(id ?? '')
    if (!experience) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'The agent knows nothing of this kind')
    // What it came from has been taken back, so there is nothing left to agree to.
    const isGone = learning.evidence(experience).length === 0
    if (!isGone && states.includes(experience.state)) return experience
    throw new DeviceFailure('RUNTIME_CONFLICT', 'This has changed in the meantime', { details: { reason: 'changed' } })
  }

  // Times go out as ISO text because the result becomes part of a JSON document, unlike the
  // protobuf timestamps of the other handlers.
  const requestDocument = (request: DreamRequestRow): object => ({
    request_id: request.id,
    generation: request.generation,
    profile_revision: request.profile_revision,
    requested_at: timeText(request.requested_at),
    expires_at: timeText(request.expires_at),
    execution_home_kind: 'device',
    device_id: deviceId,
  })

  /** The settings are tested where they are stored. */
  function answerWith(answer: (document: JsonObject) => unknown) {
    // The agent is checked before the document is parsed, so a wrong agent is reported even when
    // the document is malformed too.
    return ({ agentId, document }: { agentId?: { value: string }; document: string }): { document: string } => {
      requireAgent(agentId)
      return { document: JSON.stringify(answer(parse(document))) }
    }
  }

  return {
    evolutionInspectAgent({ agentId, growthSince, dreamSince, dreamCursor, dreamLimit, ...limits }) {
      requireAgent(agentId)
      const observedAt = now()
      // Read once with the larger limit and cut twice below. With a graph limit of 50 and a memory
      // limit of 20, 50 are read; the graph gets them all and the memories are the first 20 that
      // are no instincts.
      const known = learning.known(Math.max(limits.graphLimit, limits.memoryLimit))
      // Seven days back unless the page names a time. It bounds the totals of the growth summary,
      // but not the daily activity, which has its own fixed span up to observedAt.
      const since = msOf(growthSince) ?? observedAt - 7 * DAY_MS
      const { waiting, published } = learning.figures(since)
      const { days, successes } = helpedRuns(store, observedAt, since)
      // Both parts of the cursor are needed to continue after a certain dream, as the creation
      // time alone may be shared by several. A cursor without one of them is not expected here.
      const after = dreamCursor && { createdAt: msOf(dreamCursor.createdAt)!, id: dreamCursor.dreamJobId!.value }
      // Asks for one dream more than the page holds, just to learn whether another page follows.
      const found = dreams.list(dreamLimit + 1, msOf(dreamSince) ?? 0, after)
      const page = found.slice(0, dreamLimit)
      // With a limit of 20 and 21 found, the cursor names the 20th, the last one shown, and the
      // next page starts after it. With 20 or fewer found there is no cursor. A limit of 0 gives
      // none either, as the page is empty.
      const last = found.length > page.length ? page.at(-1) : undefined
      return {
        inspection: {
          agentId,
          observedAt: timestampFromMs(observedAt),
          proposals: learning.waiting(limits.proposalLimit).map(messages.proposal),
          learningGraph: known.slice(0, limits.graphLimit).map(messages.node),
          activeMemories: known
            .filter(({ kind }) => kind !== ExperienceKind.INSTINCT)
            .slice(0, limits.memoryLimit)
            .map(messages.memory),
          dreamRecords: page.map(messages.dream),
          dreamRecordsNextCursor: last && {
            createdAt: timestampFromMs(last.created_at),
            dreamJobId: { value: last.id },
          },
          dreamSchedule: scheduleMessage(dreams.schedule()),
          growthSummary: { published: BigInt(published), successes: BigInt(successes) },
          metrics: { verified: BigInt(waiting) },
          growthActivity: days.map((day) => ({
            windowStartedAt: timestampFromMs(day.start),
            windowEndedAt: timestampFromMs(day.end),
            successfulUses: BigInt(day.successes),
          })),
        },
      }
    },

    evolutionListAgentInstincts({ agentId, includeDisabled, limit }) {
      requireAgent(agentId)
      // The actor is asked for at the time of the request, not when the handlers are created, so a
      // change of user shows at once.
      return { instincts: learning.instincts(includeDisabled, limit).map((one) => messages.instinct(one, actor())) }
    },

    evolutionApproveEvolutionProposal({ agentId, proposalId, idempotencyKey }) {
      requireAgent(agentId)
      const id = proposalId?.value ?? ''
      // The action below runs only for a new key. For a repeated one the stored receipt is
      // returned, with its original time and approver.
      return decide(EvolutionPublicationReceiptSchema, idempotencyKey, `approve ${id}`, () => {
        // The state is checked and changed within the transaction of decide(). The experience that
        // comes back settles whether the receipt names an instinct or a memory.
        const experience = learning.decide(requireIn(id, State.CANDIDATE).id, State.ACTIVE)
        // The ids of the promotion, evaluation and approval are all derived from the proposal's
        // id; nothing is looked up for them here.
        const promotionId = { value: relatedId(id, 'promotion') }
        return {
          tenantId: { value: actor().tenantId },
          approvedBy: { value: actor().principalId },
          agentId,
          proposalId,
          evaluationId: { value: relatedId(id, 'evaluation') },
          approvalInteractionId: { value: relatedId(id, 'approval') },
          idempotencyKey,
          approvedAt: timestampFromMs(now()),
          target:
            experience.kind === ExperienceKind.INSTINCT
              ? { case: 'instinct' as const, value: { instinctId: { value: id }, promotionId } }
              : {
                  case: 'memory' as const,
                  value: {
                    memoryId: { value: memoryIdOf(experience) },
                    memoryVersionId: { value: id },
                    promotionId,
                  },
                },
        }
      })
    },

    evolutionRejectEvolutionProposal({ agentId, proposalId, idempotencyKey }) {
      requireAgent(agentId)
      const id = proposalId?.value ?? ''
      return decide(EvolutionRejectionReceiptSchema, idempotencyKey, `reject ${id}`, () => {
        // Only a CANDIDATE can be rejected. One that was already approved has to be revoked or
        // disabled instead.
        learning.decide(requireIn(id, State.CANDIDATE).id, State.REJECTED)
        return {
          tenantId: { value: actor().tenantId },
          rejectedBy: { value: actor().principalId },
          agentId,
          proposalId,
          evaluationId: { value: relatedId(id, 'evaluation') },
          reasonCode: 'user.not_adopted',
          idempotencyKey,
          rejectedAt: timestampFromMs(now()),
        }
      })
    },

    evolutionRevokeAgentMemory({ agentId, memoryId, expectedMemoryVersionId, idempotencyKey }) {
      requireAgent(agentId)
      // The version is what gets revoked, so its id finds the experience and forms the subject of
      // the decision. The memory id only serves as a cross-check.
      const id = expectedMemoryVersionId?.value ?? ''
      return decide(MemoryRevocationReceiptSchema, idempotencyKey, `revoke ${id}`, () => {
        const experience = requireIn(id, State.ACTIVE)
        // An instinct is never accepted here, even with a matching id; it is switched off through
        // its lifecycle.
        const isMemory = experience.kind !== ExperienceKind.INSTINCT && memoryIdOf(experience) === memoryId?.value
        if (!isMemory) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This is a version of another memory')
        learning.decide(id, State.DISABLED)
        return {
          tenantId: { value: actor().tenantId },
          revokedBy: { value: actor().principalId },
          agentId,
          memoryId,
          memoryVersionId: expectedMemoryVersionId,
          reasonCode: 'user.revoked',
          idempotencyKey,
          revokedAt: timestampFromMs(now()),
        }
      })
    },

    evolutionSetAgentInstinctLifecycle({ agentId, instinctId, expectedRevision, lifecycle, idempotencyKey }) {
      requireAgent(agentId)
      const id = instinctId?.value ?? ''
      // Worked out before decide(), so an unsupported lifecycle is refused without looking at the
      // key.
      const state = LIFECYCLES[lifecycle]
      if (state === undefined) throw new DeviceFailure('INVALID_REQUEST', 'An instinct can’t be put into this state')
      // State[state] is the name of the enum member, so enabling and disabling the same instinct
      // are different subjects and need different keys.
      return decide(InstinctLifecycleReceiptSchema, idempotencyKey, `${State[state]} ${id}`, () => {
        // Both states are allowed, whichever one is wanted. Whether the page is up to date is
        // decided by the revision below.
        const { version, kind } = requireIn(id, State.ACTIVE, State.DISABLED)
        // The version is a number and the expected revision a bigint. Without the conversion the
        // strict comparison would find them unequal each time.
        if (kind !== ExperienceKind.INSTINCT || BigInt(version) !== expectedRevision) {
          const details = { reason: 'changed' }
          throw new DeviceFailure('RUNTIME_CONFLICT', 'This instinct has changed in the meantime', { details })
        }
        // The change itself happens while the receipt is being built: learning.decide() supplies
        // the new revision. It must stay behind the checks above.
        return {
          tenantId: { value: actor().tenantId },
          targetAgentId: agentId,
          instinctId,
          previousRevision: expectedRevision,
          revision: BigInt(learning.decide(id, state).version),
          lifecycle,
          actorPrincipalId: { value: actor().principalId },
          reasonCode: state === State.ACTIVE ? 'user.enabled' : 'user.disabled',
          idempotencyKey,
          changedAt: timestampFromMs(now()),
        }
      })
    },

    evolutionGetGrowthProfile: answerWith(() => growth.profile()),
    evolutionSaveGrowthProfile: answerWith(({ expected_revision, settings }) => {
      // A missing expected_revision becomes NaN, which equals no revision, so it is refused as a
      // conflict and not taken for 0.
      const profile = growth.save(Number(expected_revision), settings)
      // Reached only when saving succeeded, after its transaction, so whoever is told can already
      // read the new settings.
      onGrowthChanged()
      return profile
    }),
    evolutionRequestDream: answerWith(({ expected_revision }) => {
      // The profile in the answer is read after this call, so it already shows the new generation
      // and, if this request stored the defaults, revision 1.
      const request = growth.requestDream(Number(expected_revision))
      onGrowthChanged()
      return { profile: growth.profile(), request: requestDocument(request) }
    }),
    evolutionListDreamRequests: answerWith(({ limit }) =>
      growth.requests(Math.min(Math.max(Math.trunc(Number(limit)) || 0, 0), MAX_REQUESTS)).map(requestDocument),
    ),
    evolutionListDreamModels: answerWith(() => growth.models()),
  }
}

/**
 * Upper bound for a list of requests. A limit of 250 becomes 100, 2.7 becomes 2, and -3 or
 * something that is no number becomes 0, which gives an empty list.
 */
const MAX_REQUESTS = 100

/**
 * The only lifecycles a user may set. Any other value finds undefined here and is refused by the
 * handler.
 */
const LIFECYCLES: Readonly<Record<number, State>> = {
  [InstinctLifecycle.ENABLED]: State.ACTIVE,
  [InstinctLifecycle.DISABLED]: State.DISABLED,
}

/**
 * A missing agent id is refused like an unknown one; there is no silent default.
 */
function requireAgent(agentId: { value: string } | undefined): void {
  if (agentId?.value === DEFAULT_AGENT_ID) return
  throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This agent does not exist on this device')
}

/**
 * Text that is no JSON and JSON that is no object end in the same INVALID_REQUEST. The fields
 * themselves are not checked here.
 */
function parse(document: string): JsonObject {
  try {
    const value: unknown = JSON.parse(document)
    if (isJsonObject(value)) return value
  } catch {
    // Refused below, like all else that is no object.
  }
  throw new DeviceFailure('INVALID_REQUEST', 'The request is malformed')
}

/**
 * Passes undefined on so that callers can put their own default behind ??. A time of 0 ms is kept
 * as a real time.
 */
function msOf(time: Timestamp | undefined): number | undefined {
  return time && timestampMs(time)
}
