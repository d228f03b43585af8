import { shortened } from './shortened.ts'
import { add, sizeOf, sizeOfMessage, sizeOfRound, type ToldRun } from './told-run.ts'

/** What is left when something has to go. The next rounds have room then, and providers know the beginning already. */
const SHARE_LEFT = 0.7
/** What has just been said, and what the last calls brought, takes no more. */
const SHARE_OF_NEWS = 0.5
/** So much tells what an earlier text or result was about. */
const SHORT_BYTES = 2000
const MIN_BYTES = 500

/**
 * Long texts and results give their middles, the newest only where they leave no room for anything else. What has been
 * said longest ago goes last of all, and the model reads that it has gone. Answers stay as their provider sent them.
 */
export function makeRoom(runs: readonly ToldRun[], maxBytes: number): ToldRun[] {
  shortenNews(runs.at(-1)!, maxBytes * SHARE_OF_NEWS)
  let surplus = runs.map(sizeOf).reduce(add) - maxBytes * SHARE_LEFT
  for (const run of runs) {
    const isLast = run === runs.at(-1)
    if (surplus > 0 && !isLast) surplus -= shortenMessage(run, SHORT_BYTES)
    const settledRounds = run.rounds.length - Number(isLast)
    for (let round = 0; round < settledRounds && surplus > 0; round += 1) {
      surplus -= shortenResults(run, round, SHORT_BYTES)
    }
  }
  return leaveOut(runs, surplus)
}

function shortenNews(run: ToldRun, maxBytes: number): void {
  const round = run.rounds.length - 1
  const texts = [...textsOf(run), ...(run.rounds.at(-1)?.calls ?? []).map(({ result }) => result)]
  const sizes = texts.map((text) => Buffer.byteLength(text))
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
    result: shortened({ text: call.result, rest: call.rest }, maxBytes),
  }))
  const shorter = (run.rounds[index] = { ...round, calls })
  return sizeOfRound(round) - sizeOfRound(shorter)
}

/** The message that is being worked on stays, with the last round about it. */
function leaveOut(runs: readonly ToldRun[], surplus: number): ToldRun[] {
  if (surplus <= 0) return [...runs]
  const left = [...runs]
  for (let rest = surplus; rest > 0;) {
    const oldest = left[0]!
    const isLast = left.length === 1
    if (oldest.rounds.length > Number(isLast)) rest -= sizeOfRound(oldest.rounds.shift()!)
    else if (isLast) break
    else rest -= sizeOfMessage(left.shift()!)
  }
  left[0]!.hasGap = true
  return left
}

function textsOf({ message }: ToldRun): string[] {
  return message.flatMap((part) => ('text' in part ? part.text : []))
}
