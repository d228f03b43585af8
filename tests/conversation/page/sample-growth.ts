/*
 * Builds the growth record of an agent as plain data, with times relative to now and most totals
 * as bigints. The full record is made first, and the "fresh" one is derived from it by replacing
 * what counts as learned, so both keep the same shape. The screen puts the result into the answer
 * of its scripted bridge.
 */
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'

const DAY_MS = 24 * 60 * 60 * 1000
/** Successful uses on each of the last fourteen days. */
const USES = [2, 3, 1, 4, 3, 2, 3, 2, 4, 1, 5, 3, 1, 7]

/** What the device tells about an agent that has learned a few things, or is "fresh". "failing" can't be read. */
export function sampleGrowth(isChinese: boolean, state: unknown): object | null {
  // Gives back null instead of throwing, so the answer still arrives but holds no record.
  if (state === 'failing') return null
  // Read once for the whole record. The end of one day of activity is therefore exactly the start
  // of the next: with 14 entries in `USES`, the first window runs from 14 to 13 days ago and the
  // last one ends now.
  const now = Date.now()
  const daysAgo = (days: number) => {
    // Rounding down comes before `BigInt`, which throws a RangeError on a fraction.
    return { seconds: BigInt(Math.floor((now - days * DAY_MS) / 1000)), nanos: 0 }
  }
  const id = (number: number) => ({ value: idOf(number) })
  // Spread into the learned node, whose three uses are made up of three successes and no failure.
  const counts = { uses: 3n, successes: 3n, failures: 0n }
  const grown = {
    agentId: { value: DEFAULT_AGENT_ID },
    observedAt: daysAgo(0),
    proposals: [],
    learningGraph: [
      {
        nodeId: 'vat',
        kind: 1,
        state: 2,
        payloadRef: {
          contentId: id(1),
          mediaType: 'text/plain',
          byteLength: 1n,
          sha256: { value: new Uint8Array(32) },
        },
        memoryId: id(1),
        memoryVersionId: id(2),
        ...counts,
        learnedAt: daysAgo(2),
        claimDetail: {
          state: 1,
          origin: 2,
          claim: isChinese
            ? '比较总价前先向供应商确认是否含税'
            : 'Ask suppliers for the VAT line before comparing totals',
          outcome: '',
          conditions: [],
          evidence: [],
        },
      },
    ],
    activeMemories: [],
    dreamRecords: [
      {
        dreamJobId: id(3),
        state: 3,
        health: 1,
        retryCount: 0,
        manualRequestGeneration: 0,
        sourceRunIds: Array.from({ length: 11 }, (_, index) => id(index + 1)),
        proposalIds: Array.from({ length: 4 }, (_, index) => id(index + 1)),
        createdAt: daysAgo(1),
        completedAt: daysAgo(1),
      },
    ],
    dreamSchedule: {
      automaticQuotaConsumedAt: [],
      pendingSignalCount: 0n,
      pendingSourceRunCount: 0n,
      activeOrdinaryRun: false,
    },
    growthSummary: { published: 3n, successes: 23n },
    metrics: { verified: 2n },
    growthActivity: USES.map((uses, index) => ({
      windowStartedAt: daysAgo(USES.length - index),
      windowEndedAt: daysAgo(USES.length - index - 1),
      successfulUses: BigInt(uses),
    })),
  }
  if (state !== 'fresh') return grown
  // Keeps the fourteen windows and sets only their uses to zero, so a fresh agent has a row of
  // empty days and not an empty list.
  const growthActivity = grown.growthActivity.map((day) => ({ ...day, successfulUses: 0n }))
  const nothing = { learningGraph: [], dreamRecords: [], growthSummary: { published: 0n, successes: 0n } }
  // Later spreads win, so the order matters: `nothing` and the zeros must follow `grown`. Fields
  // not named here, such as the schedule, stay as they were.
  return { ...grown, ...nothing, metrics: { verified: 0n }, growthActivity }
}
