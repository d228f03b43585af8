/*
 * Exercises decodeStandingGoal with one complete device message and with copies of it that each
 * break one thing. The shared constants deliberately mix numbers, 64-bit integers and digit
 * strings, since the decoder must take them all. The broken rows spread these constants and
 * override a member, so a change to a constant reaches the accepted case and most refused ones.
 */
import { expect, test } from 'vitest'
import { decodeStandingGoal } from './standing-goal.ts'

const usage = { runs: 1, elapsedMillis: 5n, modelTokens: '7', toolInvocations: 0, consecutiveFailures: 0 }
const pursuit = {
  pursuitId: 'run',
  revision: 1n,
  status: 2,
  budgetUsage: usage,
  startedAtUnixMs: 1n,
  updatedAtUnixMs: 1,
}
const budget = {
  maxRuns: 10,
  maxElapsedMillis: 2n ** 63n,
  maxModelTokens: '9007199254740993',
  maxToolInvocations: 5,
  maxConsecutiveFailures: 1,
}
const message = {
  goalId: 'goal',
  revision: 1n,
  ownerPrincipalId: 'ann',
  origin: 1,
  targetAgentId: 'agent',
  conversationId: 'conversation',
  title: 'A book',
  objective: new TextEncoder().encode('Ein schönes Buch'),
  completion: { riskClass: 1, minimumEvidenceItems: 1 },
  budget,
  status: 2,
  progress: { phase: 3, runNumber: 1, phaseStartedAtUnixMs: 1n },
  pursuit,
  createdAtUnixMs: 1n,
  updatedAtUnixMs: 1n,
}

// toMatchObject compares just the members listed here. The message has no constraints, so the
// empty list shows the default. Both large limits, 2^63 and 2^53 + 1, come out as 2^53 - 1.
test('a goal is read from the device’s message, with limits as large as numbers get', () => {
  expect(decodeStandingGoal(message)).toMatchObject({
    origin: 'user',
    objective: 'Ein schönes Buch',
    constraints: [],
    status: 'active',
    progress: { phase: 'executing' },
    budget: { maxElapsedMillis: Number.MAX_SAFE_INTEGER, maxModelTokens: Number.MAX_SAFE_INTEGER },
    pursuit: { id: 'run', status: 'running', usage: { elapsedMillis: 5, modelTokens: 7 } },
  })
})

// toThrow looks for the text within the error message. The tokens of 2^53 are refused as usage,
// though as a limit they would be lowered. The byte 0xff can't occur in UTF-8, so that error comes
// from TextDecoder itself.
test.each([
  [undefined, 'missing Goal state'],
  [{ ...message, title: ' ' }, 'Standing Goal title is required'],
  [{ ...message, status: 0 }, 'Standing Goal status is invalid'],
  [{ ...message, pursuit: { ...pursuit, status: 8 } }, 'Standing Goal Pursuit status is invalid'],
  [{ ...message, pursuit: { ...pursuit, budgetUsage: { ...usage, modelTokens: 2n ** 53n } } }, 'integer is invalid'],
  [{ ...message, budget: { ...budget, maxRuns: undefined } }, 'integer is invalid'],
  [{ ...message, objective: [0xff] }, 'not valid'],
])('what can’t be a goal is refused (%#)', (broken, why) => {
  expect(() => decodeStandingGoal(broken)).toThrow(why)
})
