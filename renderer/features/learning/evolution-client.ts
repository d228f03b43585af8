/*
 * Gives the renderer one object for reading an agent's learning and sending decisions about it.
 * Each method checks its arguments, sends a single command through the sender of
 * createEvolutionCommands and decodes the untyped reply. The reply is then held against what was
 * asked: reads must belong to the requested agent, and receipts are decoded together with the ids
 * and key that were sent. The methods are async, so a refused argument or reply reaches the caller
 * as a rejected promise.
 */
import { valueOf } from '@quillstead/agent-protocol/enum-words'
import {
  type EvolutionInspectAgentResponse,
  type EvolutionListAgentInstinctsResponse,
  InstinctLifecycle,
} from '@quillstead/agent-protocol/evolution_services'
import { createEvolutionCommands, type EvolutionClientDependencies } from './evolution-commands.ts'
import { decodeInspection, decodeInstinct } from './evolution-decoders.ts'
import { decodeApproval, decodeLifecycleChange, decodeRejection, decodeRevocation } from './evolution-receipts.ts'
import {
  type AgentEvolutionInspection,
  type AgentInstinct,
  type AgentMemory,
  DEFAULT_AGENT_ID,
  type DreamCursor,
  type EvolutionProposal,
  type Word,
} from './evolution-records.ts'
import {
  countIn,
  filledTextIn,
  listOf,
  requireMembers,
  refuse,
  requireIdentifier,
  timestampFrom,
} from './evolution-scalars.ts'

export interface InspectionOptions {
  proposalLimit?: number
  memoryLimit?: number
  graphLimit?: number
  dreamLimit?: number
  growthSince?: string
  dreamSince?: string
  dreamCursor?: DreamCursor
}

/** Whoever repeats a decision names the key of the first attempt. */
export interface DecisionOptions {
  agentId?: string
  idempotencyKey?: string
}

/**
 * Derived from the function, so a method added below becomes part of the type by itself.
 */
export type EvolutionClient = ReturnType<typeof createEvolutionClient>

/** Reads what the agent has learned, and carries out what the user decides about it. */
export function createEvolutionClient(dependencies: EvolutionClientDependencies) {
  const send = createEvolutionCommands(dependencies)

  // Without a key each call makes a new random one, so a repeat counts as the same decision only
  // if the caller passes the first key again. An empty key is not replaced, because ?? steps in
  // only for null and undefined; it goes on to filledTextIn.
  function decision(prefix: string, { agentId = DEFAULT_AGENT_ID, idempotencyKey }: DecisionOptions) {
    return {
      agentId: requireIdentifier(agentId, 'agentId'),
      idempotencyKey: filledTextIn(idempotencyKey ?? `${prefix}:${crypto.randomUUID()}`, 'idempotencyKey'),
    }
  }

  return {
    async inspectAgentEvolution(
      agentId: string = DEFAULT_AGENT_ID,
      options: InspectionOptions = {},
    ): Promise<AgentEvolutionInspection> {
      const { growthSince, dreamSince, dreamCursor } = options
      // Spreading false or undefined adds nothing, so an option that was left out is missing from
      // the request rather than present as undefined. All checks run while this object is built,
      // before anything is sent.
      const request = {
        agentId: { value: requireIdentifier(agentId, 'agentId') },
        proposalLimit: limitOf(options.proposalLimit ?? 50, 'proposalLimit'),
        memoryLimit: limitOf(options.memoryLimit ?? 50, 'memoryLimit'),
        graphLimit: limitOf(options.graphLimit ?? 100, 'graphLimit'),
        dreamLimit: limitOf(options.dreamLimit ?? 20, 'dreamLimit'),
        ...(growthSince !== undefined && { growthSince: timestampFrom(growthSince, 'growthSince') }),
        ...(dreamSince !== undefined && { dreamSince: timestampFrom(dreamSince, 'dreamSince') }),
        ...(dreamCursor && {
          dreamCursor: {
            createdAt: timestampFrom(dreamCursor.createdAt, 'dreamCursor.createdAt'),
            dreamJobId: { value: requireIdentifier(dreamCursor.dreamJobId, 'dreamCursor.dreamJobId') },
          },
        }),
      }
      const reply = requireMembers<EvolutionInspectAgentResponse>(
        await send('agent_runtime_evolution_inspect_agent', request),
        'inspection response',
      )
      // A well-formed inspection of another agent is still refused, so its data can't show up
      // under the agent that was asked for.
      const inspection = decodeInspection(reply.inspection)
      return inspection.agentId === agentId ? inspection : refuse('Learning inspection crossed its Agent boundary')
    },

    async listAgentInstincts(
      options: { agentId?: string; includeDisabled?: boolean; limit?: number } = {},
    ): Promise<AgentInstinct[]> {
      // Disabled instincts are part of the list unless the caller turns them off.
      const { agentId = DEFAULT_AGENT_ID, includeDisabled = true } = options
      const limit = limitOf(options.limit ?? 100, 'limit')
      const request = { agentId: { value: requireIdentifier(agentId, 'agentId') }, includeDisabled, limit }
      const reply = requireMembers<EvolutionListAgentInstinctsResponse>(
        await send('agent_runtime_evolution_list_agent_instincts', request),
        'Instinct list response',
      )
      const instincts = listOf(reply.instincts, 'Instinct list response', decodeInstinct)
      // The Set drops repeated ids, so three instincts with two distinct ids give a size of 2
      // against a length of 3 and are refused. An empty list passes.
      const isWithin =
        instincts.length <= limit &&
        instincts.every(({ targetAgentId }) => targetAgentId === agentId) &&
        new Set(instincts.map(({ instinctId }) => instinctId)).size === instincts.length
      return isWithin ? instincts : refuse('Instinct list violated its requested Agent boundary')
    },

    async setAgentInstinctLifecycle(
      { targetAgentId, instinctId, revision }: Pick<AgentInstinct, 'targetAgentId' | 'instinctId' | 'revision'>,
      lifecycle: Word<'lifecycle'>,
      options: Pick<DecisionOptions, 'idempotencyKey'> = {},
    ) {
      // An unknown word has no enum value and is refused here, before the command goes out.
      const value = valueOf(InstinctLifecycle, lifecycle) ?? refuse('Instinct lifecycle is invalid')
      // Only the key is used. The agent comes from the instinct itself, not from the default that
      // decision fills in.
      const { idempotencyKey } = decision('learning-instinct-lifecycle', options)
      const reply = await send('agent_runtime_evolution_set_agent_instinct_lifecycle', {
        agentId: { value: requireIdentifier(targetAgentId, 'targetAgentId') },
        instinctId: { value: requireIdentifier(instinctId, 'instinctId') },
        expectedRevision: revision,
        lifecycle: value,
        idempotencyKey,
      })
      // The receipt is expected to be exactly one revision further on: a change sent with revision
      // 4n must come back as 5n. Revisions are bigint, hence 1n.
      const change = { previousRevision: revision, revision: revision + 1n, lifecycle, idempotencyKey }
      return decodeLifecycleChange(reply, { targetAgentId, instinctId, ...change })
    },

    async approveEvolutionProposal(
      { proposalId }: Pick<EvolutionProposal, 'proposalId'>,
      options: DecisionOptions = {},
    ) {
      // The same object fills the request and serves as the measure for the receipt, so the two
      // can't drift apart. The argument is built before send is called, so a bad proposalId stops
      // the command.
      const expected = { ...decision('learning-approve', options), proposalId }
      return decodeApproval(await send('agent_runtime_evolution_approve_proposal', decisionRequest(expected)), expected)
    },

    async rejectEvolutionProposal(
      { proposalId }: Pick<EvolutionProposal, 'proposalId'>,
      options: DecisionOptions = {},
    ) {
      const expected = { ...decision('learning-reject', options), proposalId }
      return decodeRejection(await send('agent_runtime_evolution_reject_proposal', decisionRequest(expected)), expected)
    },

    async revokeAgentMemory(
      { memoryId, memoryVersionId }: Pick<AgentMemory, 'memoryId' | 'memoryVersionId'>,
      options: DecisionOptions = {},
    ) {
      // The version travels with the memory id, both to the device and to the receipt decoder,
      // which ties the decision to the version the caller named.
      const { agentId, idempotencyKey } = decision('learning-revoke', options)
      const reply = await send('agent_runtime_evolution_revoke_agent_memory', {
        agentId: { value: agentId },
        memoryId: { value: requireIdentifier(memoryId, 'memoryId') },
        expectedMemoryVersionId: { value: requireIdentifier(memoryVersionId, 'memoryVersionId') },
        idempotencyKey,
      })
      return decodeRevocation(reply, { agentId, memoryId, memoryVersionId, idempotencyKey })
    },
  }
}

const MAX_LIMIT = 500

/**
 * Callers apply their default first, so this sees a number in either case. 500 is accepted and 501
 * is refused, with the label in the message.
 */
function limitOf(value: number, label: string): number {
  return countIn(value, label, MAX_LIMIT, 1)
}

/**
 * The agentId and the key were already checked by decision; only the proposalId still needs it.
 */
function decisionRequest({
  agentId,
  proposalId,
  idempotencyKey,
}: Record<'agentId' | 'proposalId' | 'idempotencyKey', string>) {
  return {
    agentId: { value: agentId },
    proposalId: { value: requireIdentifier(proposalId, 'proposalId') },
    idempotencyKey,
  }
}
