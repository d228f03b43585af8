/*
 * Builds one active goal with a pursuit that is already running. Its texts follow the language,
 * and its times are counted back from the moment of the call, so each call gives a new object with
 * new times.
 */
import type { StandingGoal } from '../../../renderer/agent-runtime/goals/standing-goal.ts'
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'

/** What the agent pursues in the conversation about the roof. */
export function sampleGoal(isChinese: boolean): StandingGoal {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  // Two runs are counted as used while `progress` below stands at run 3, so the third is the one
  // under way. Both stay under the budget of 9 runs.
  const usage = { runs: 2, elapsedMillis: 0, modelTokens: 0, toolInvocations: 0, consecutiveFailures: 0 }
  // The start lies 42 seconds back. All timestamps of the goal, its phase and its pursuit use this
  // one value, so they can't contradict each other.
  const startedAtMs = Date.now() - 42_000
  return {
    id: 'roof',
    revision: 3,
    ownerPrincipalId: 'mara',
    origin: 'user',
    targetAgentId: 'assistant',
    conversationId: idOf(1),
    title: say('A roof before the summer', '夏天前修好屋顶'),
    objective: say('Find a roofer who starts before 20 April.', '找到 4 月 20 日前能开工的屋顶公司。'),
    constraints: [],
    completion: {
      riskClass: 'standard',
      successCriteria: [say('A signed quote', '已签字的报价'), say('A date for the start', '开工日期')],
      evidenceRequirements: [],
      failureConditions: [],
      minimumEvidenceItems: 1,
    },
    budget: { maxRuns: 9, maxElapsedMillis: 9, maxModelTokens: 9, maxToolInvocations: 9, maxConsecutiveFailures: 9 },
    status: 'active',
    progress: { phase: 'executing', runNumber: 3, phaseStartedAtMs: startedAtMs },
    pursuit: { id: 'pursuit', revision: 1, status: 'running', usage, startedAtMs, updatedAtMs: startedAtMs },
    createdAtMs: startedAtMs,
    updatedAtMs: startedAtMs,
    raw: {},
  }
}
