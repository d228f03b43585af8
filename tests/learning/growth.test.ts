/*
 * Runs the page's own loading and deciding code against a test agent in memory, without a window.
 * The port sends each command through METHODS to the device's handlers, while a played model
 * answers both the conversations and the dreams. The first test goes the whole way from an empty
 * view through a dream and the user's decisions to experiences that are used and then taken back;
 * the second reads a question for approval. Agent, dreaming and port are made anew for each test.
 */
import { call, type Turn } from '@quillstead/test-model-provider/turns'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { projectionOf } from '../../platform/agent-device/src/conversations.fixture.ts'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import type { Dreaming } from '../../platform/agent-device/src/learning/dreaming/dreaming.ts'
import { dreamer, dreamingOf, FOUND, growthOf } from '../../platform/agent-device/src/learning/learning.fixture.ts'
import { openTestAgent, type TestAgent } from '../../platform/agent-device/src/loop/agent-loop.fixture.ts'
import type { InvokeCommand } from '../../renderer/agent-runtime/port/device-commands.ts'
import { decodeApprovalDescriptor } from '../../renderer/conversation/ledger/approval-descriptor.ts'
import { createEvolutionClient } from '../../renderer/features/learning/evolution-client.ts'
import { loadGrowthHomeSummary } from '../../renderer/features/learning/growth-home-summary.ts'
import type { GrowthPort } from '../../renderer/features/learning/growth-port.ts'
import { createGrowthProfileService } from '../../renderer/features/learning/growth-profile-service.ts'
import {
  addManualDreamRequest,
  applyDreamStatus,
  applyGrowthProfile,
  loadDreamStatus,
  loadGrowthView,
  loadMoreDreamHistory,
} from '../../renderer/features/learning/growth-view.ts'
import { lookUpConversations } from '../../renderer/features/learning/experience-sources.ts'
import { DEVICE } from '../../shell/agent-runtime-device/product-port/port.fixture.ts'

/** What the shell makes of the page's commands. */
const METHODS: Record<string, string> = {
  inspect_agent: 'evolutionInspectAgent',
  list_agent_instincts: 'evolutionListAgentInstincts',
  set_agent_instinct_lifecycle: 'evolutionSetAgentInstinctLifecycle',
  approve_proposal: 'evolutionApproveEvolutionProposal',
  reject_proposal: 'evolutionRejectEvolutionProposal',
  revoke_agent_memory: 'evolutionRevokeAgentMemory',
  get_growth_profile: 'evolutionGetGrowthProfile',
  save_growth_profile: 'evolutionSaveGrowthProfile',
  request_dream: 'evolutionRequestDream',
  list_dream_requests: 'evolutionListDreamRequests',
  list_dream_models: 'evolutionListDreamModels',
}

let agent: TestAgent
/** What the model does first. */
let next: Turn | undefined
let dreaming: Dreaming
let port: GrowthPort
beforeEach(async () => {
  const instinct = { ...FOUND, kind: 'instinct', claim: 'Reports get a table of contents' }
  // FOUND comes twice among the four, yet the first test counts three findings: a repeat within a
  // dream isn't a finding of its own.
  const dream = dreamer(FOUND, { ...FOUND, claim: 'Finance reads reports' }, instinct, FOUND)
  agent = await openTestAgent({
    turns(request) {
      // A turn in next is used up by the first request that comes; after that the dreamer answers
      // again.
      const turn = next ?? dream(request)
      next = undefined
      return turn
    },
  })
  dreaming = dreamingOf(agent)
  const client = inMemoryClient(agent.device.handlers) as unknown as Record<
    string,
    (request: unknown) => Promise<unknown>
  >
  // Stands in for the shell: agent_runtime_evolution_approve_proposal loses its prefix, becomes
  // approve_proposal and calls evolutionApproveEvolutionProposal with the request from the
  // payload. A command that METHODS doesn't list throws here, so a new one needs its entry.
  const invoke = (async (command, payload) => {
    const method = METHODS[command.replace('agent_runtime_evolution_', '')]!
    return client[method]!((payload as { request: unknown }).request)
  }) as InvokeCommand
  // The runtime reports that it is ready, so a client that still tries to make it ready gets a
  // rejection and the test fails.
  const runtime = {
    getSnapshot: () => ({ state: 'ready' as const, reason: '', status: null }),
    ensureControlPlaneReadyForRead: () => Promise.reject(new Error('It is ready')),
  }
  port = {
    ...createEvolutionClient({ invoke, runtime }),
    ...createGrowthProfileService({
      invoke,
      runtime,
      readiness: async () => ({ identity: { tenantId: '', principalId: '', deviceId: DEVICE } }),
    }),
    getConversation: (id) => agent.device.port.getConversation(id),
  }
})
afterEach(async () => {
  // Dreaming works on the agent's device, so it has to end before the agent does.
  await dreaming.close()
  await agent.close()
})

test('pages see and decide what the device has learned, and both count the same', async () => {
  const empty = await loadGrowthView(port)
  expect(empty).toMatchObject({
    metrics: { learnedThisWeek: 0, pending: 0, helpedTasks: 0 },
    dreams: [],
    dreamSchedule: { state: 'unavailable' },
    growthProfile: { source: 'default' },
  })
  await agent.ask('Export the quarterly report for finance')
  expect(await port.loadGrowthModels()).toHaveLength(1)
  const { profile, request } = await port.requestDreamNow(empty.agentId, 0)
  // The answer to the request goes into the view that is already loaded, without another load: the
  // dream shows as waiting, and the schedule turns from unavailable to disabled.
  const asked = addManualDreamRequest(applyGrowthProfile(empty, profile), request)
  expect(asked).toMatchObject({ dreams: [{ result: 'waiting-for-evidence' }], dreamSchedule: { state: 'disabled' } })
  dreaming.look()
  // look isn't awaited, so the status may be loaded only after this wait; earlier, the dream could
  // still be waiting.
  await growthOf(agent.device).dreamt()
  const dreamt = applyDreamStatus(asked, await loadDreamStatus(port, empty.agentId))
  // The id is that of the waiting entry, so the finished dream takes its place and doesn't stand
  // beside it.
  expect(dreamt.dreams).toMatchObject([{ id: asked.dreams[0]!.id, result: 'found', findingCount: 3, sourceCount: 1 }])
  // toBe asks for the very same object: where there is no more history, the view comes back
  // untouched.
  expect(await loadMoreDreamHistory(port, dreamt)).toBe(dreamt)

  const { pendingExperiences: waiting, metrics } = await loadGrowthView(port)
  expect(metrics.pending).toBe(3)
  const title = 'Export the quarterly report for finance'
  const source = { conversationId: agent.chat.id, outcome: 'success' }
  expect(waiting.at(-1)).toMatchObject({ title: FOUND.claim, canAdopt: true, sourceCount: 1, sources: [source] })
  const conversations = await lookUpConversations(port, waiting.at(-1)!.sources)
  expect(conversations.get(agent.chat.id)).toMatchObject({ sourceState: 'active', title })
  // The list runs against the order in which the dreamer was given its findings: the instinct came
  // third and is first here, and FOUND came first and is last.
  const [instinct, other, memory] = waiting.map(({ proposal }) => proposal!)
  expect(await port.approveEvolutionProposal(memory!, { idempotencyKey: 'a' })).toMatchObject({
    disposition: 'committed',
    receipt: { target: { kind: 'memory' } },
  })
  // The same key with the same proposal is answered as a duplicate, so a repeated press doesn't
  // adopt twice.
  expect(await port.approveEvolutionProposal(memory!, { idempotencyKey: 'a' })).toMatchObject({
    disposition: 'duplicate',
  })
  await port.approveEvolutionProposal(instinct!)
  await port.rejectEvolutionProposal(other!)

  await agent.ask('Which contents do reports for finance have?')
  const learned = await loadGrowthView(port)
  // Of three proposals two were approved and one rejected, which leaves 2 learned and 0 pending.
  // Both experiences served the same run, so that is one helped task although each has one use.
  expect(learned.metrics).toEqual({ learnedThisWeek: 2, pending: 0, helpedTasks: 1 })
  // The home summary must agree with the growth page. Its 3 findings still include the rejected
  // one, because they count what the dream found and not what was kept.
  expect(await loadGrowthHomeSummary(port)).toMatchObject({
    learnedThisWeek: 2,
    pending: 0,
    helpedTasks: 1,
    helpedPrevious7Days: 0,
    recentDreamFindings: 3,
    recentLearning: learned.recentLearning,
  })
  const [habit, method] = learned.masteredExperiences
  expect(habit).toMatchObject({ kind: 'instinct', canStop: true, uses: 1, successes: 1 })
  expect(method).toMatchObject({ kind: 'procedure', canStop: true, uses: 1, successes: 1 })
  // A memory is revoked and an instinct is disabled; the two ways differ, but either takes the
  // experience off the mastered list.
  await port.revokeAgentMemory(method!.memory!)
  await port.setAgentInstinctLifecycle(habit!.instinct!, 'disabled')
  expect((await loadGrowthView(port)).masteredExperiences).toEqual([])
})

test('the page can read what the agent wants to remember', async () => {
  const content = 'The user likes green tea'
  // Set before the agent is asked, so the first request gets this tool call and not the dreamer's
  // answer.
  next = [call('user_memory_remember', { fact_key: 'tea', content })]
  await agent.ask('Remember that I like green tea')
  const [question] = (await projectionOf(agent.device.port, agent.chat.id)).pending_interactions
  // The interaction holds only a reference to its prompt. The bytes are read through the port and
  // decoded with the page's own decoder, which shows that both sides agree on the format.
  const prompt = Buffer.from(await agent.device.port.readContent(question!.prompt_ref)).toString()
  expect(decodeApprovalDescriptor(prompt)).toMatchObject({
    tool: 'user_memory_remember',
    sessionReusable: false,
    memoryScope: { kind: 'account' },
    operation: { detail: content },
  })
})
