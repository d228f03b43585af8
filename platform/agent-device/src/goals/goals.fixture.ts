/*
 * Drives goals in tests through a client on the device's own handlers, and writes verdicts
 * straight into the journal. A goal goes from definition to draft to start; later changes read the
 * newest goal first, so that they carry its latest revisions. For a run that judges, decide
 * records the tool call with the verdict and then ends the run.
 */
import { randomUUID } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import {
  type StandingGoal,
  StandingGoalDefinitionSchema,
  StandingGoalOrigin,
  StandingGoalRiskClass,
  StandingGoalStatus,
} from '@quillstead/agent-protocol/standing_goal'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import type { TestDevice } from '../conversations.fixture.ts'
import { inMemoryClient } from '../in-memory-client.fixture.ts'
import type { RunJournal } from '../ledger/run-journal.ts'
import type { Verdict } from '../loop/evaluation.ts'

/**
 * A limit has to be above zero to be accepted, so having none is expressed by a huge one, which
 * still converts to a number exactly.
 */
const UNLIMITED = BigInt(Number.MAX_SAFE_INTEGER)

/** What pages do with the goals of a conversation. */
export function goalsOf({ handlers }: Pick<TestDevice, 'handlers'>, conversationId: string) {
  const client = inMemoryClient(handlers)
  const goals = {
    client,

    /** What the user wants, with some of it changed. */
    definition: (part: object = {}) =>
      create(StandingGoalDefinitionSchema, {
        targetAgentId: DEFAULT_AGENT_ID,
        conversationId,
        title: 'A book',
        objective: Buffer.from('Write a book'),
        completion: {
          riskClass: StandingGoalRiskClass.STANDARD,
          successCriteria: ['It has an end'],
          minimumEvidenceItems: 1,
        },
        budget: {
          maxRuns: 10_000,
          maxElapsedMillis: UNLIMITED,
          maxModelTokens: UNLIMITED,
          maxToolInvocations: UNLIMITED,
          maxConsecutiveFailures: 10_000,
        },
        ...part,
      }),

    async draft(part?: object): Promise<StandingGoal> {
      // A new id on each call makes a second draft beside an unfinished goal a conflict, not a
      // repeat of the first.
      const request = { goalId: randomUUID(), origin: StandingGoalOrigin.USER, definition: goals.definition(part) }
      return (await client.standingGoalCreate(request)).goal as StandingGoal
    },

    /** As something that begins with this run. */
    async start(runId: string, part?: object): Promise<void> {
      // The draft is made before change is called and handed to it, so its revision is used
      // without another look at the list.
      await goals.change(
        StandingGoalStatus.ACTIVE,
        { newPursuitId: runId, initialRunId: runId },
        await goals.draft(part),
      )
    },

    async current(): Promise<StandingGoal> {
      return (await client.standingGoalList({ conversationId })).goals[0] as StandingGoal
    },

    async change(status: StandingGoalStatus, part: object = {}, goal?: StandingGoal): Promise<void> {
      const { goalId, revision: expectedGoalRevision, pursuit } = goal ?? (await goals.current())
      const expected = { expectedGoalRevision, expectedPursuitRevision: pursuit?.revision }
      // What is in part comes last and wins, so a test can send stale revisions on purpose.
      await client.standingGoalChangeStatus({ goalId, status, ...expected, ...part })
    },
  }
  return goals
}

/** Ends the run of somebody who judges. */
export function decide(
  journal: RunJournal,
  run: string,
  verdict: Verdict['verdict'],
  part: Partial<Verdict> = {},
): void {
  // One stored document serves as both request and result of the call, and part may replace the
  // summary or the evidence.
  const document = journal.store(
    JSON.stringify({ verdict, summary: 'So it is.', evidence: [], ...part }),
    'application/json',
  )
  const invocationId = { value: randomUUID() }
  const call = { invocationId, toolRef: { key: 'runtime.evaluation.decide@1' }, toolCallId: 'a', requestRef: document }
  // The shared invocationId ties the three events to one call, which has to be there before the
  // run ends.
  journal.append(
    run,
    { case: 'toolInvocationRequested', value: call },
    { case: 'toolInvocationStarted', value: { invocationId } },
    { case: 'toolInvocationSucceeded', value: { invocationId, resultRef: document } },
  )
  journal.end(run, { outcome: 'completed' })
}
