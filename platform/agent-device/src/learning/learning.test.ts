import {
  DreamHealth,
  DreamState,
  EvolutionDisposition,
  ExperienceClaimState,
  ExperienceOutcome,
  InstinctLifecycle,
} from '@quillstead/agent-protocol/evolution_services'
import { decodeGrowthProfile, decodeManualDreamRequest } from '@quillstead/growth/growth-profile'
import { refuse } from '@quillstead/test-model-provider/turns'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEVICE } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { projectionOf, startConversation } from '../conversations.fixture.ts'
import { openTestAgent, routeTo, type TestAgent } from '../loop/agent-loop.fixture.ts'
import type { Dreaming } from './dreaming/dreaming.ts'
import { dreamer, dreamingOf, FOUND, growthOf } from './learning.fixture.ts'

const HOUR_MS = 60 * 60 * 1000
const CLAIM = FOUND.claim
const WRONG = { ...FOUND, claim: 'All reports are long' }

let agent: TestAgent
let dreaming: Dreaming | undefined
beforeEach(() => vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(async () => {
  await dreaming?.close()
  dreaming = undefined
  await agent.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.setSystemTime(Date.now() + ms)
const dreams = () => agent.provider.requests.filter(({ body }) => JSON.stringify(body.tools).includes('"learning_'))
const lastRequest = () => JSON.stringify(agent.provider.requests.at(-1)!.body.messages)

test('the agent learns from finished work what the user agrees to, until that is stopped', async () => {
  agent = await openTestAgent({ turns: dreamer(FOUND, WRONG) })
  const growth = growthOf(agent.device)
  dreaming = dreamingOf(agent)
  expect(decodeGrowthProfile(await growth.profile(), DEFAULT_AGENT_ID)).toMatchObject({
    source: 'default',
    effective_policy: { reason_code: 'model_or_policy_invalid' },
  })
  const run = await agent.ask('Export the quarterly report for finance')
  pass(48 * HOUR_MS)
  dreaming.look()
  expect(await growth.inspect()).toMatchObject({
    proposals: [],
    learningGraph: [],
    dreamRecords: [],
    dreamSchedule: { pendingSourceRunCount: 1n, activeOrdinaryRun: false },
    growthSummary: { published: 0n, successes: 0n },
  })
  expect(dreams()).toEqual([])

  const { profile, request } = await growth.requestDream()
  expect(decodeGrowthProfile(profile, DEFAULT_AGENT_ID)).toMatchObject({ revision: 1, manual_request_generation: 1 })
  const home = { kind: 'device', deviceId: DEVICE }
  expect(decodeManualDreamRequest(request, home)).toMatchObject({ generation: 1, profileRevision: 1 })
  dreaming.look()
  expect(await growth.dreamt()).toMatchObject({
    health: DreamHealth.HEALTHY,
    sourceRunIds: [{ value: run }],
    manualRequestGeneration: 1,
  })
  const { proposals, metrics } = await growth.inspect()
  expect(metrics!.verified).toBe(1n)
  expect(proposals).toMatchObject([
    {
      sourceRunIds: [{ value: run }],
      claimDetail: { claim: CLAIM, evidence: [{ runId: { value: run }, outcome: ExperienceOutcome.SUCCESS }] },
    },
  ])
  const { cursorFrom, cursorTo } = proposals[0]!.claimDetail!.evidence[0]!
  expect(cursorFrom).toBeLessThan(cursorTo)

  await agent.ask('Send the reports to finance')
  expect(lastRequest()).not.toContain(CLAIM)
  const id = proposals[0]!.proposalId!.value
  const { disposition, receipt } = await growth.approve(id, 'a')
  expect(disposition).toBe(EvolutionDisposition.COMMITTED)
  expect(await growth.approve(id, 'a')).toMatchObject({ disposition: EvolutionDisposition.DUPLICATE, receipt })
  await expect(growth.reject(id, 'b')).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })

  pass(1)
  await agent.ask('Which reports does finance want?')
  expect(lastRequest()).toContain(CLAIM)
  await agent.ask('What is the weather like?')
  const learned = await growth.inspect()
  expect(learned.learningGraph).toMatchObject([{ uses: 1n, successes: 1n, failures: 0n }])
  expect(learned.growthSummary).toMatchObject({ published: 1n, successes: 1n })
  expect(learned.growthActivity.map(({ successfulUses }) => successfulUses)).toEqual([...Array(13).fill(0n), 1n])

  await growth.revoke('c')
  await agent.ask('And the next reports for finance?')
  expect(lastRequest()).not.toContain(CLAIM)
  expect(await growth.inspect()).toMatchObject({ learningGraph: [], activeMemories: [] })
})

test('what came of a message goes with it', async () => {
  agent = await openTestAgent({ turns: dreamer({ ...FOUND, kind: 'instinct' }, WRONG) })
  const growth = growthOf(agent.device)
  dreaming = dreamingOf(agent)
  await agent.ask('Export the quarterly report for finance')
  await growth.requestDream()
  dreaming.look()
  await growth.dreamt()
  const [proposal] = (await growth.inspect()).proposals
  await growth.approve(proposal!.proposalId!.value, 'a')

  const agentId = { value: DEFAULT_AGENT_ID }
  const list = async () =>
    (await growth.client.evolutionListAgentInstincts({ agentId, includeDisabled: true, limit: 9 })).instincts!
  const [instinct] = await list()
  const off = { agentId, instinctId: instinct!.instinctId, lifecycle: InstinctLifecycle.DISABLED }
  const change = { ...off, expectedRevision: instinct!.revision, idempotencyKey: 'b' }
  const { receipt } = await growth.client.evolutionSetAgentInstinctLifecycle(change)
  expect(receipt!.revision).toBe(instinct!.revision! + 1n)
  expect(await list()).toMatchObject([{ lifecycle: InstinctLifecycle.DISABLED, revision: receipt!.revision }])
  expect((await growth.inspect()).learningGraph).toEqual([])
  const on = { ...change, lifecycle: InstinctLifecycle.ENABLED, idempotencyKey: 'c' }
  await expect(growth.client.evolutionSetAgentInstinctLifecycle(on)).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  await growth.client.evolutionSetAgentInstinctLifecycle({ ...on, expectedRevision: receipt!.revision })
  expect((await growth.inspect()).learningGraph).toMatchObject([{ claimDetail: { state: ExperienceClaimState.READY } }])

  const [message] = (await projectionOf(agent.device.port, agent.chat.id)).messages
  await agent.chat.takeBack(message!.message_id)
  expect(await list()).toEqual([])
  expect(await growth.inspect()).toMatchObject({ learningGraph: [], dreamSchedule: { pendingSourceRunCount: 0n } })
})

test('an archived conversation is still learned from, and what came of it still helps', async () => {
  agent = await openTestAgent({ turns: dreamer(FOUND, WRONG) })
  const growth = growthOf(agent.device)
  dreaming = dreamingOf(agent)
  const run = await agent.ask('Export the quarterly report for finance')
  const policy = { ...(await agent.chat.head()), active_run_policy: 'reject' }
  await agent.device.port.archiveConversation(agent.chat.id, policy, 'archive')
  await growth.requestDream()
  dreaming.look()
  await growth.dreamt()
  const [proposal] = (await growth.inspect()).proposals
  await growth.approve(proposal!.proposalId!.value, 'a')
  pass(1)
  const other = await startConversation(agent.device.port)
  const model_selection = routeTo(agent.provider, 'openai')
  await agent.reaches(await other.say('Which reports does finance want?', undefined, { model_selection }), 'completed')
  expect(lastRequest()).toContain(CLAIM)
  expect((await growth.inspect()).learningGraph).toMatchObject([
    { successes: 1n, claimDetail: { state: ExperienceClaimState.READY, evidence: [{ runId: { value: run } }] } },
  ])
})

test('dreams come by themselves once they are switched on, and survive what passes', async () => {
  agent = await openTestAgent({ turns: [['Done.'], [refuse(503)], ['Nothing.']] })
  const growth = growthOf(agent.device)
  dreaming = dreamingOf(agent)
  await expect(growth.save({ min_source_runs: 0 })).rejects.toMatchObject({ code: 'INVALID_REQUEST' })
  await growth.save({ automatic_dream_enabled: true, min_source_runs: 1 })
  await agent.ask('Export the report')
  dreaming.look()
  expect(dreams()).toEqual([])
  pass(HOUR_MS)
  dreaming.look()
  const state = (wanted: DreamState, retryCount: number) =>
    vi.waitFor(async () => expect((await growth.inspect()).dreamRecords).toMatchObject([{ state: wanted, retryCount }]))
  await state(DreamState.PENDING, 1)
  // Killed in the middle of its next try.
  const [left] = agent.device.dreams.list(1, 0)
  agent.device.dreams.goOn(left!)
  dreaming.look()
  await state(DreamState.PENDING, 2)
  await growth.save({ automatic_dream_enabled: false })
  await state(DreamState.CANCELLED, 2)
  pass(HOUR_MS)
  dreaming.look()
  expect(dreams()).toHaveLength(1)
})
