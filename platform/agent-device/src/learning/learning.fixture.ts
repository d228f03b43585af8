import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import { type AgentEvolutionInspection, DreamState } from '@quillstead/agent-protocol/evolution_services'
import type { GrowthProfile } from '@quillstead/growth/growth-profile'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { vi } from 'vitest'
import type { TestDevice } from '../conversations.fixture.ts'
import { inMemoryClient } from '../in-memory-client.fixture.ts'
import type { TestAgent } from '../loop/agent-loop.fixture.ts'
import { createModelWindows } from '../loop/context/model-windows.ts'
import { createModelCalls } from '../loop/model-calls.ts'
import { createDreaming, type Dreaming } from './dreaming/dreaming.ts'

const agentId = { value: DEFAULT_AGENT_ID }

/** What pages do with the agent's growth. */
export function growthOf({ handlers }: Pick<TestDevice, 'handlers'>) {
  const client = inMemoryClient(handlers)
  const read = <Answer>({ document }: { document: string }): Answer => JSON.parse(document) as Answer
  const growth = {
    client,
    async inspect(part: object = {}): Promise<AgentEvolutionInspection> {
      const limits = { proposalLimit: 100, memoryLimit: 100, graphLimit: 100, dreamLimit: 20 }
      const { inspection } = await client.evolutionInspectAgent({ agentId, ...limits, ...part })
      return inspection as AgentEvolutionInspection
    },
    profile: async () => read<GrowthProfile>(await client.evolutionGetGrowthProfile({ agentId, document: '{}' })),
    async save(settings: object): Promise<GrowthProfile> {
      const { revision, settings: before } = await growth.profile()
      const document = JSON.stringify({ expected_revision: revision, settings: { ...before, ...settings } })
      return read(await client.evolutionSaveGrowthProfile({ agentId, document }))
    },
    async requestDream(): Promise<{ profile: GrowthProfile; request: Record<string, unknown> }> {
      const document = JSON.stringify({ expected_revision: (await growth.profile()).revision })
      return read(await client.evolutionRequestDream({ agentId, document }))
    },
    approve: (id: string, idempotencyKey: string) =>
      client.evolutionApproveEvolutionProposal({ agentId, proposalId: { value: id }, idempotencyKey }),
    reject: (id: string, idempotencyKey: string) =>
      client.evolutionRejectEvolutionProposal({ agentId, proposalId: { value: id }, idempotencyKey }),
    /** The newest memory. */
    async revoke(idempotencyKey: string) {
      const { memoryId, memoryVersionId: expectedMemoryVersionId } = (await growth.inspect()).activeMemories[0]!
      return client.evolutionRevokeAgentMemory({ agentId, memoryId, expectedMemoryVersionId, idempotencyKey })
    },
    /** Resolves when the latest dream is over. */
    dreamt: () =>
      vi.waitFor(async () => {
        const [dream] = (await growth.inspect()).dreamRecords
        if (dream?.state !== DreamState.COMPLETED) throw new Error(`The dream is ${DreamState[dream?.state ?? 0]}`)
        return dream
      }),
  }
  return growth
}

export function dreamingOf({ device, credentials }: TestAgent): Dreaming {
  const log = { info() {}, warn: console.warn }
  const models = createModelCalls(credentials, log)
  return createDreaming({ ...device, models, windows: createModelWindows(device.store), log })
}

export const FOUND = {
  kind: 'procedure',
  claim: 'Quarterly reports go to finance as a PDF',
  outcome: 'Reports arrive in the right form',
  conditions: [{ key: 'scope', value: 'reports' }],
  runs: [1],
}

/** A model that finds these experiences in dreams, and lets all of them stand but the last. */
export function dreamer(...found: object[]): (request: ReceivedRequest) => Turn {
  return ({ body }) => {
    const tools = JSON.stringify(body.tools)
    if (tools.includes('learning_propose')) return [call('learning_propose', { experiences: found })]
    if (!tools.includes('learning_verify')) return ['Done.']
    return [call('learning_verify', { verified: found.map((_, index) => index + 1).slice(0, -1) })]
  }
}
