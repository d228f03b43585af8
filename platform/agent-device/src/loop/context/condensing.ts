import { randomUUID } from 'node:crypto'
import { ContextCompactionOutcome } from '@quillstead/agent-protocol/run_records'
import type { DeviceDirectModelRoute } from '@quillstead/agent-protocol/runtime'
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { DeviceFailure } from '../../failure.ts'
import type { RunJournal, RunSheet } from '../../ledger/run-journal.ts'
import { noteShortened } from '../../tools/context-read.ts'
import { runErrorOf } from '../run-errors.ts'
import { type AskAside, routeRefOf } from '../side-calls.ts'
import { divide, type Division, shortenNews, shortenOld } from './making-room.ts'
import type { ModelRoom } from './model-windows.ts'
import { recordOf, takePart } from './record.ts'
import {
  askForSummary,
  keepSummary,
  readSummary,
  SHARE_OF_NOTES,
  type Summary,
  SUMMARY_INSTRUCTIONS,
  tellPast,
} from './summary.ts'
import { add, sizeOfRun, sizeOfTelling, type Telling, type ToldRun } from './told-run.ts'

/** Leaves so much of a telling that the request fits into what the model takes, and loses as little as can be. */
export type Condense = (order: CondenseOrder, signal: AbortSignal) => Promise<void>

export interface CondenseOrder {
  sheet: RunSheet
  route: DeviceDirectModelRoute
  telling: Telling
  room: ModelRoom
  /** Of all else in the request. */
  fixedBytes: number
  /** Whether the run may wait and try again after this failure. */
  canRepeat(failure: DeviceFailure): boolean
}

/** Providers know the beginning of a request again, so it changes seldom: once it is full, in one large step. */
const FULL = 3 / 4
const HALF = 1 / 2
/** What stays in its own words when there is a summary. */
const NEWEST = 1 / 4
const MIN_SHARE = 1 / 8
/** Before somebody tries again to take notes. */
const PAUSE_MS = 10 * 60 * 1000
/** With less no model can work. */
const MIN_BYTES = 1000

export function createCondensing(journal: RunJournal, askAside: AskAside): Condense {
  /** Puts notes in place of all but the newest. */
  async function summarise(order: CondenseOrder, free: number, signal: AbortSignal): Promise<void> {
    const { sheet, route, telling, room, fixedBytes, canRepeat } = order
    const { runId } = sheet
    const division = divide(telling.runs, free * NEWEST)
    // What is long is new then, and notes on the rest would win little.
    if (division.old.map(sizeOfRun).reduce(add, 0) < free * MIN_SHARE) return
    const tokens = (): bigint => BigInt(room.tokensOf(fixedBytes + sizeOfTelling(telling)))
    const common = {
      invocationId: { value: randomUUID() },
      loopIteration: telling.runs.at(-1)!.knownRounds + 1,
      inputTokensBefore: tokens(),
    }
    journal.append(runId, { case: 'contextCompactionStarted', value: { ...common, modelRouteRef: routeRefOf(route) } })
    try {
      await takeNotes(order, division, signal)
      journal.append(runId, {
        case: 'contextCompactionResolved',
        value: {
          ...common,
          ...countRecords(sheet, division),
          outcome: ContextCompactionOutcome.SUCCEEDED,
          inputTokensAfter: tokens(),
        },
      })
    } catch (error) {
      if (signal.aborted || !(error instanceof DeviceFailure)) throw error
      const willRepeat = canRepeat(error)
      const failure = runErrorOf(error)
      const { RETRY_SCHEDULED, FAILED_CONTINUED_UNCOMPRESSED } = ContextCompactionOutcome
      const outcome = willRepeat ? RETRY_SCHEDULED : FAILED_CONTINUED_UNCOMPRESSED
      journal.append(
        runId,
        { case: 'contextCompactionFailed', value: { invocationId: common.invocationId, error: failure } },
        { case: 'contextCompactionResolved', value: { ...common, outcome, error: failure } },
      )
      if (willRepeat) throw error
    }
  }

  /** In parts that the model takes, each with the notes on those before. What has been noted stays, whatever follows. */
  async function takeNotes(order: CondenseOrder, { old, isWhole, rest }: Division, signal: AbortSignal): Promise<void> {
    const { sheet, telling, room } = order
    const record = recordOf(old, isWhole)
    let summary = telling.summary
    while (record.length > 0) {
      const notesBytes = room.maxBytes * SHARE_OF_NOTES
      const part = takePart(record, room.maxBytes * FULL - notesBytes - SUMMARY_INSTRUCTIONS.length)
      const text = askForSummary(summary, part.map((piece) => piece.text).join('\n\n'), notesBytes)
      try {
        summary = await ask(order, text, summary, signal)
      } catch (error) {
        const isTooLong = error instanceof DeviceFailure && error.code === 'MODEL_CONTEXT_EXCEEDED'
        if (!isTooLong || room.maxBytes < MIN_BYTES) throw error
        room.refused(Buffer.byteLength(text), error)
        record.unshift(...part)
        continue
      }
      const { endOf } = part.at(-1)!
      if (endOf === null) continue
      const place = telling.runs.findIndex(({ runId }) => runId === endOf)
      replaceBeginning(order, summary, telling.runs.slice(place + 1))
      keepSummary(journal, sheet, endOf, { ...summary, rounds: null })
    }
    if (isWhole) return
    const { runId, leftOutRounds, rounds } = old.at(-1)!
    replaceBeginning(order, summary!, rest)
    keepSummary(journal, sheet, runId, { ...summary!, rounds: leftOutRounds + rounds.length })
  }

  function replaceBeginning({ sheet, telling, room }: CondenseOrder, summary: Summary, runs: ToldRun[]): void {
    const past = { runId: sheet.runId, toldFrom: runs[0]!.runId, maxBytes: room.maxBytes }
    const notes = tellPast(journal, summary, past)
    Object.assign(telling, { summary, notes, runs, reminders: null } satisfies Partial<Telling>)
  }

  async function ask(
    { sheet, route }: CondenseOrder,
    text: string,
    before: Summary | null,
    signal: AbortSignal,
  ): Promise<Summary> {
    const question = { route, instructions: SUMMARY_INSTRUCTIONS, message: [{ text }] }
    const summary = readSummary((await askAside(sheet.runId, question, signal)).text, before)
    if (summary) return summary
    throw new DeviceFailure('MODEL_RESPONSE_INVALID', RUN_REASONS.noNotes, { retryable: true })
  }

  return async (order, signal) => {
    const { sheet, telling, room, fixedBytes } = order
    const free = (): number => room.maxBytes - fixedBytes
    const size = (): number => sizeOfTelling(telling)
    if (size() <= free() * FULL) return
    if (free() < MIN_BYTES) throw tooLong(room)

    noteShortened(journal, sheet)
    telling.counted = null
    shortenNews(telling.runs.at(-1)!, free() * HALF)
    shortenOld(telling.runs, size() - free() * HALF)
    if (size() > free() * HALF && telling.cutUntil === null) await summarise(order, free(), signal)
    if (size() > free() * FULL) {
      telling.runs = divide(telling.runs, free() * HALF - Buffer.byteLength(telling.notes)).rest
      telling.cutUntil ??= Date.now() + PAUSE_MS
    }
    if (size() > free()) throw tooLong(room)
  }
}

/** All that stands before the first thing that is left counts as summed up. */
function countRecords({ message, toolCalls }: RunSheet, { rest }: Division) {
  const [first] = rest
  const nextSeq = first!.rounds.flatMap(({ calls }) => calls).at(0)?.seq
  const begins = first!.leftOutRounds > 0 ? (nextSeq ?? first!.seq + 1) : first!.seq
  const lastSeq = toolCalls.at(-1)?.seq ?? message.seq
  const summarized = Math.max(1, begins - 1)
  return {
    summarizedRecordCount: BigInt(summarized),
    retainedRecordCount: BigInt(Math.max(1, lastSeq - summarized)),
  }
}

function tooLong(room: ModelRoom): DeviceFailure {
  const tokens = room.tokensOf(room.maxBytes).toLocaleString('en')
  const message = RUN_REASONS.messageTooLong.replace('{tokens}', tokens)
  return new DeviceFailure('MODEL_CONTEXT_EXCEEDED', message)
}
