/*
 * Runs the state behind the growth page and its settings form against a fake port, without their
 * templates. inPage gives each composable a real component to live in, and fake timers let a test
 * step through polling. The tests steer three port methods and leave the others with fixed
 * answers. Mocks are reset before each test, so whatever a test needs from them it sets up itself.
 */
import { type GrowthProfile, type GrowthSettings, unavailablePolicy } from '@quillstead/growth/growth-profile'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import { type AgentEvolutionInspection, DEFAULT_AGENT_ID, type DreamRecord } from './evolution-records.ts'
import type { ExperienceCard } from './experience-cards.ts'
import type { GrowthPort } from './growth-port.ts'
import { DREAM_POLL_ACTIVE_DELAY_MS, useGrowthPage } from './use-growth-page.ts'
import { useGrowthSettings } from './use-growth-settings.ts'

const NOW = '2026-01-01T12:00:00.000Z'
const running: DreamRecord = {
  dreamJobId: 'dream',
  state: 'running',
  health: 'healthy',
  retryCount: 0,
  sourceRunIds: ['run'],
  proposalIds: [],
  createdAt: NOW,
  completedAt: null,
  nextActionAt: null,
  manualRequestGeneration: 0,
}

/**
 * After a reset these give undefined until a test says otherwise.
 */
const inspectAgentEvolution = vi.fn<GrowthPort['inspectAgentEvolution']>()
const approveEvolutionProposal = vi.fn<GrowthPort['approveEvolutionProposal']>()
const saveGrowthProfile = vi.fn<GrowthPort['saveGrowthProfile']>()
/**
 * The cast lets the port be partial: calling a method that isn't listed fails with a TypeError.
 */
const port = {
  inspectAgentEvolution,
  approveEvolutionProposal,
  saveGrowthProfile,
  // Plain functions, so the reset of the mocks doesn't touch them. The profile is declared further
  // down, which is fine because it is read only when called.
  listAgentInstincts: async () => [],
  listManualDreamRequests: async () => [],
  loadGrowthProfile: async () => profile,
  loadGrowthModels: async () => [{ id: 'first', display_name: 'First', provider_name: 'Halden' }],
} as Partial<GrowthPort> as GrowthPort

/**
 * The quiet period of 600 seconds is deliberately under half an hour, so that the form has
 * something to raise.
 */
const settings: GrowthSettings = {
  automatic_dream_enabled: false,
  schedule_mode: 'adaptive',
  timezone: 'UTC',
  preferred_local_minute: 150,
  preferred_weekday: 1,
  min_source_runs: 5,
  quiet_period_seconds: 600,
  max_wait_seconds: 86_400,
  max_jobs_per_day: 1,
  reasoning_effort: 'medium',
  model_selection_mode: 'recommended',
  model_entry_id: null,
  fallback_policy: 'strict',
}

/**
 * Revision 3 is the one that a save is expected to send back.
 */
const profile: GrowthProfile = {
  profile_id: 'profile',
  target_agent_id: DEFAULT_AGENT_ID,
  revision: 3,
  source: 'user',
  settings,
  manual_request_generation: 0,
  manual_requested_at: null,
  selected_model: null,
  effective_policy: unavailablePolicy('model_or_policy_invalid'),
  created_at: NOW,
  updated_at: NOW,
}

/**
 * Everything is empty except for the one dream, so what a test sees comes from that. Counts are
 * bigint, as the type asks.
 */
function inspection(dream: DreamRecord): AgentEvolutionInspection {
  return {
    agentId: DEFAULT_AGENT_ID,
    observedAt: NOW,
    proposals: [],
    learningGraph: [],
    activeMemories: [],
    dreamRecords: [dream],
    dreamRecordsNextCursor: null,
    dreamSchedule: {
      automaticQuotaConsumedAt: [],
      pendingSignalCount: 0n,
      pendingSourceRunCount: 0n,
      activeOrdinaryRun: false,
      activeDreamJob: null,
      oldestPendingSignalAt: null,
      newestPendingSignalAt: null,
      lastDreamJobCreatedAt: null,
    },
    growthSummary: { published: 0n, successes: 0n },
    metrics: { verified: 0n },
    growthActivity: [],
  }
}

let app: App | undefined
/**
 * Lifecycle hooks need a component's setup. Mounting runs it synchronously, so the state is
 * assigned by the time it is returned.
 */
function inPage<State>(use: () => State): State {
  let state: State
  app = createApp({
    setup() {
      state = use()
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  return state!
}

beforeEach(() => {
  // Has to come before the page is mounted, or its timers would be real ones.
  vi.useFakeTimers()
  vi.resetAllMocks()
})
afterEach(() => {
  // Unmounting comes first, while the timers that the page may still hold are the fake ones.
  app?.unmount()
  vi.useRealTimers()
})

test('a dream is followed until it ends, whatever fails on the way, and then all is read anew', async () => {
  inspectAgentEvolution.mockResolvedValue(inspection(running))
  const page = inPage(() => useGrowthPage(port, 'dreams'))
  // Advancing by zero lets the promises of the first load settle without reaching the next poll.
  await vi.advanceTimersByTimeAsync(0)
  expect(page.view.value?.dreams[0]?.result).toBe('reviewing')

  // Holds for the next call only; after that the running dream would be returned again.
  inspectAgentEvolution.mockRejectedValueOnce(new Error('The agent is busy'))
  await vi.advanceTimersByTimeAsync(DREAM_POLL_ACTIVE_DELAY_MS)
  // A failed poll stays silent and the next one is still scheduled, as the following step shows.
  expect(page.loadError.value).toBe('')
  inspectAgentEvolution.mockResolvedValue(inspection({ ...running, state: 'completed', proposalIds: ['found'] }))
  await vi.advanceTimersByTimeAsync(DREAM_POLL_ACTIVE_DELAY_MS)
  expect(page.view.value?.dreams.map(({ result }) => result)).toEqual(['found'])
  // The first look, one that failed, one that found the end, and the last.
  expect(inspectAgentEvolution).toHaveBeenCalledTimes(4)
  // With the dream over, no further poll may be waiting.
  expect(vi.getTimerCount()).toBe(0)
})

test('decisions are made one at a time, and one whose answer was lost is repeated as the same', async () => {
  inspectAgentEvolution.mockResolvedValue(inspection({ ...running, state: 'completed' }))
  const page = inPage(() => useGrowthPage(port, 'pending'))
  await vi.advanceTimersByTimeAsync(0)
  // Only the ids matter for a decision here, so the rest of the card is left out.
  const card = { id: 'card', proposal: { proposalId: 'card' } } as ExperienceCard

  approveEvolutionProposal.mockRejectedValueOnce(new Error('No answer'))
  // Not awaited, so that the next decision arrives while this one is under way. That one is for
  // another card and is still dropped, which leaves one call.
  const first = page.decideOn(card, 'adopt')
  await page.decideOn({ ...card, id: 'other' }, 'adopt')
  await first
  expect(approveEvolutionProposal).toHaveBeenCalledTimes(1)
  expect([page.errorOf(card) !== undefined, page.notice.value]).toEqual([true, ''])

  // The single rejection is used up, so this call resolves. Its key has to equal that of the
  // failed one, by which the two can be told to be the same decision.
  await page.decideOn(card, 'adopt')
  const keys = approveEvolutionProposal.mock.calls.map(([, options]) => options?.idempotencyKey)
  expect(new Set(keys).size).toBe(1)
  expect([page.errorOf(card), page.notice.value !== '']).toEqual([undefined, true])
  // Once a decision has succeeded, the next one for the same card gets a new key.
  await page.decideOn(card, 'adopt')
  expect(approveEvolutionProposal.mock.lastCall?.[1]?.idempotencyKey).not.toBe(keys[0])
})

test('settings are saved with at least half an hour of quiet, and stay as edited after a failure', async () => {
  const profileUpdated = vi.fn()
  const form = inPage(() => useGrowthSettings(port, DEFAULT_AGENT_ID, { profileUpdated, requested: vi.fn() }))
  await vi.advanceTimersByTimeAsync(0)
  // The profile says 600 seconds; the form raises it on loading.
  expect(form.settings.value?.quiet_period_seconds).toBe(1800)

  form.chooseMode('explicit')
  // Choosing a model by hand starts with the first in the list.
  expect(form.settings.value?.model_entry_id).toBe('first')
  form.changeTime('7:05')
  // An empty time is ignored and the last good one stays: 7 * 60 + 5 = 425.
  form.changeTime('')
  expect(form.settings.value?.preferred_local_minute).toBe(425)
  // No such model is in the list, so saving must stop before the port is called.
  form.change({ model_entry_id: 'gone' })
  await form.save()
  expect(saveGrowthProfile).not.toHaveBeenCalled()

  form.chooseMode('recommended')
  // Too short again, this time by an edit, so the save has to raise it to 1800 as well.
  form.change({ quiet_period_seconds: 60 })
  saveGrowthProfile.mockRejectedValueOnce(new Error('Somebody else saved'))
  await form.save()
  // The model is null again, as in the original settings, because the mode went back to
  // recommended.
  const wanted = { ...settings, preferred_local_minute: 425, quiet_period_seconds: 1800 }
  expect(saveGrowthProfile).toHaveBeenCalledWith(DEFAULT_AGENT_ID, 3, wanted)
  expect([form.error.value !== '', form.settings.value?.preferred_local_minute]).toEqual([true, 425])
  expect(profileUpdated).not.toHaveBeenCalled()
})

test('what can’t be saved is marked with what it takes until it is right, and nothing is sent before', async () => {
  const listener = { profileUpdated: vi.fn(), requested: vi.fn() }
  const form = inPage(() => useGrowthSettings(port, DEFAULT_AGENT_ID, listener))
  await vi.advanceTimersByTimeAsync(0)
  // The quiet period is valid in itself, but with the wait of 3600 below, the wait becomes the
  // shorter of the two.
  form.change({ timezone: 'Atlantis', min_source_runs: 0, max_jobs_per_day: 25, quiet_period_seconds: 7200 })
  form.change({ max_wait_seconds: 3600 })
  // Faults stay hidden until the first attempt to save.
  expect(form.faults.value).toEqual({})

  await form.save()
  expect(Object.keys(form.faults.value).toSorted()).toEqual([
    'max_jobs_per_day',
    'max_wait_seconds',
    'min_source_runs',
    'timezone',
  ])
  expect(saveGrowthProfile).not.toHaveBeenCalled()

  // One field can be right because of another.
  form.change({ quiet_period_seconds: 3600, min_source_runs: 1 })
  // A wait of 3600 is no longer shorter than the quiet period, so its fault goes although the
  // field wasn't touched. One run is the lower bound and passes.
  expect(Object.keys(form.faults.value).toSorted()).toEqual(['max_jobs_per_day', 'timezone'])
  // The upper bound of 24 is allowed, where 25 was not.
  form.change({ timezone: 'UTC', max_jobs_per_day: 24 })
  // Answers with the settings it was sent, like a save that went through.
  saveGrowthProfile.mockImplementation(async (_agent, _revision, saved) => ({ ...profile, settings: saved }))
  await form.save()
  expect([form.error.value, listener.profileUpdated.mock.calls.length]).toEqual(['', 1])
})
