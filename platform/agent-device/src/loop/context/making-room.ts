import { shortened } from '../../content/shortened.ts'
import { add, sizeOfMessage, sizeOfRound, type ToldRun } from './told-run.ts'
import { restIn } from './users-words.ts'

/** So much tells what an earlier text or result was about. */
const SHORT_BYTES = 2000
const MIN_BYTES = 500

/** Old results give their middles, and then old texts, until so much has gone. Answers stay as they were sent. */
export function shortenOld(runs: readonly ToldRun[], surplus: number): void {
  let rest = surplus
  const last = runs.at(-1)
  for (const run of runs) {
    const settled = run.rounds.length - Number(run === last)
    for (let round = 0; round < settled && rest > 0; round += 1) rest -= shortenResults(run, round, SHORT_BYTES)
  }
  for (const run of runs) if (run !== last && rest > 0) rest -= shortenMessage(run, SHORT_BYTES)
}

/** What has just been said, and what the last calls brought, takes no more than this. */
export function shortenNews(run: ToldRun, maxBytes: number): void {
  const round = run.rounds.length - 1
  const texts = run.message.flatMap((part) => ('text' in part ? part.text : []))
  const results = run.rounds.at(-1)?.calls.map(({ result }) => result) ?? []
  const sizes = [...texts, ...results].map((text) => Buffer.byteLength(text))
  let most = maxBytes
  while (most > MIN_BYTES && sizes.map((size) => Math.min(size, most)).reduce(add, 0) > maxBytes) most /= 2
  shortenMessage(run, most)
  if (round >= 0) shortenResults(run, round, most)
}

/** Answers how many bytes have gone. */
function shortenMessage(run: ToldRun, maxBytes: number): number {
  const before = sizeOfMessage(run)
  run.message = run.message.map((part) => ('text' in part ? { ...part, text: shortened(part, maxBytes) } : part))
  return before - sizeOfMessage(run)
}

function shortenResults(run: ToldRun, index: number, maxBytes: number): number {
  const round = run.rounds[index]!
  if (round.calls.every(({ result }) => Buffer.byteLength(result) <= maxBytes)) return 0
  const calls = round.calls.map((call) => ({
    ...call,
    result: shortened({ text: call.result, rest: restIn(call.seq) }, maxBytes),
  }))
  const shorter = (run.rounds[index] = { ...round, calls })
  return sizeOfRound(round) - sizeOfRound(shorter)
}

export interface Division {
  /** What goes first. The last of these runs may be there only in part. */
  old: ToldRun[]
  /** Whether the last of them goes with all its rounds and its message. */
  isWhole: boolean
  rest: ToldRun[]
}

/** The rest are the newest rounds that fit. The message that is being worked on stays, with the last round about it. */
export function divide(runs: readonly ToldRun[], maxBytes: number): Division {
  let room = maxBytes
  for (const [index, run] of [...runs.entries()].reverse()) {
    const isLast = index === runs.length - 1
    room -= sizeOfMessage(run)
    if (room < 0 && !isLast) return { old: runs.slice(0, index + 1), isWhole: true, rest: runs.slice(index + 1) }
    for (let round = run.rounds.length - 1; round >= 0; round -= 1) {
      room -= sizeOfRound(run.rounds[round]!)
      if (room >= 0 || (isLast && round === run.rounds.length - 1)) continue
      const count = round + 1
      if (count === run.rounds.length) {
        return { old: runs.slice(0, index + 1), isWhole: true, rest: runs.slice(index + 1) }
      }
      const left = { ...run, rounds: run.rounds.slice(count), leftOutRounds: run.leftOutRounds + count }
      const gone = { ...run, rounds: run.rounds.slice(0, count) }
      return { old: [...runs.slice(0, index), gone], isWhole: false, rest: [left, ...runs.slice(index + 1)] }
    }
  }
  return { old: [], isWhole: true, rest: [...runs] }
}
