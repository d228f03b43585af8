/*
 * Reads the answers of an assessment and pairs them with the questions that were asked. The value
 * is unwrapped until `answers` appears, the ids are compared with those of the questions, and each
 * answer is checked by its type. Reading is all or nothing: undefined stands for a malformed set,
 * an empty list for no answers yet, and the notice depends on that difference. The step's detail
 * comes from the call alone, without looking at the answers.
 */
import { isJsonObject, type JsonObject, ownMember } from '@quillstead/types/json-object'
import { translate } from '../../../shell/text/translate.ts'
import type { DecisionBlock, DecisionProbability, DecisionQuestion } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { counted, formatPercent, joinParts } from '../values/formats.ts'
import { jsonDisplayText, parseJsonLoose, parseRecordText } from '../values/json.ts'
import { isFiniteNumber, isProbability } from '../values/numbers.ts'

/** The answer may be wrapped. */
const MAX_WRAPPINGS = 6

export function isDecisionEvaluateTool({ name, presentationAlias = '' }: ToolCallView): boolean {
  return [name, presentationAlias].some((one) => /^decision(_evaluate|\.evaluate(@[1-9]\d*)?)$/.test(one))
}

export function toolQuestionCount({ arguments: args }: ToolCallView): number | undefined {
  return isJsonObject(args?.questions) ? Object.keys(args.questions).length : undefined
}

/** The questions with their answers, or why there are none. Only for calls of this tool. */
export function decisionEvaluationBlock(call: ToolCallView, value: unknown): DecisionBlock {
  const asked = parseRecordText(call.arguments?.questions)
  const answers = parseRecordText(unwrap(value)?.answers)
  // Answers of a failed or canceled call aren't read, even if they are complete.
  const questions = hasFailed(call) ? [] : readAnswers(answers, asked)
  return {
    kind: 'decision',
    questions: questions ?? [],
    notice: questions?.length ? '' : translate(`desktop.toolResults.decision.notices.${noticeOf(call, questions)}`),
    input: jsonDisplayText(call.arguments?.state),
  }
}

/** What stands beside the step. Nothing for other tools. */
export function decisionDetail(call: ToolCallView): string | undefined {
  if (!isDecisionEvaluateTool(call)) return undefined
  const count = toolQuestionCount(call)
  const status = translate(`desktop.toolResults.decision.status.${statusOf(call)}`)
  return joinParts(count === undefined ? undefined : counted('questions', count), status)
}

function hasFailed({ error, executionStatus }: ToolCallView): boolean {
  return error || executionStatus === 'failed' || executionStatus === 'canceled'
}

function noticeOf(call: ToolCallView, questions: DecisionQuestion[] | undefined) {
  // Failure is asked first because such a call has an empty list too and would otherwise be called
  // running or empty.
  if (hasFailed(call)) return call.executionStatus === 'canceled' ? 'canceled' : 'failed'
  if (!questions) return 'incomplete'
  return call.phase === 'running' ? 'running' : 'empty'
}

function statusOf({ error, executionStatus, phase }: ToolCallView) {
  if (error) return 'failed'
  // These two states go before the phase, so a call that awaits something isn't shown as running.
  // A pause also outranks a running phase in the line below.
  if (executionStatus === 'unknown' || executionStatus === 'awaiting') return 'waiting'
  return phase === 'running' && executionStatus !== 'paused' ? 'running' : executionStatus
}

function unwrap(value: unknown): JsonObject | undefined {
  let inner = value
  for (let wrapping = 0; wrapping < MAX_WRAPPINGS; wrapping++) {
    inner = parseJsonLoose(inner)
    // For `{ data: '{"result":{"answers":{}}}' }` the first round takes the text under `data`, the
    // second parses it and takes `result`, and the third stops at `answers`. A null `result` gives
    // way to `data`.
    if (!isJsonObject(inner) || 'answers' in inner || !('result' in inner || 'data' in inner)) break
    inner = inner.result ?? inner.data
  }
  return parseRecordText(inner)
}

/** Nothing when an answer is missing or not as it should be. */
function readAnswers(answers: JsonObject | undefined, asked: JsonObject | undefined): DecisionQuestion[] | undefined {
  const ids = Object.keys(answers ?? {})
  // With both sides known, a missing or additional answer spoils the set. If the questions can't
  // be read, the answers are shown without this comparison.
  if (answers && asked && !isSameSet(ids, Object.keys(asked))) return undefined
  // `ownMember` keeps an id such as "constructor" from finding an inherited member instead of a
  // question.
  const questions = ids.map((id) => readAnswer(id, answers?.[id], parseRecordText(ownMember(asked, id))))
  return questions.includes(undefined) ? undefined : (questions as DecisionQuestion[])
}

function isSameSet(some: readonly string[], others: readonly string[]): boolean {
  // Equal lengths alone don't suffice: a, b and b, c both have two ids, but together they make
  // three.
  return some.length === others.length && new Set([...some, ...others]).size === some.length
}

function readAnswer(id: string, answer: unknown, question: JsonObject | undefined): DecisionQuestion | undefined {
  if (!isJsonObject(answer) || (question && question.type !== answer.type)) return undefined
  const outcome = readOutcome(answer)
  // Where the question gives no criteria, the legend of the answer explains the values.
  const criteria = question?.criteria ?? answer.legend
  return (
    outcome && {
      id,
      title: jsonDisplayText(question?.instructions) || id,
      ...outcome,
      criteria: jsonDisplayText(criteria),
    }
  )
}

type Outcome = Omit<DecisionQuestion, 'id' | 'title' | 'criteria'>

function readOutcome({
  type,
  noul,
  choice,
  score,
  legend,
  confidence,
  probabilities,
}: JsonObject): Outcome | undefined {
  if (type === 'noul') {
    // This type has a single share and no distribution, so it is done before probabilities and
    // confidence are required.
    if (!isProbability(noul)) return undefined
    const result = translate('desktop.toolResults.decision.holds', { percent: formatPercent(noul) })
    return { type, result, probabilities: [] }
  }

  const shares = sharesOf(probabilities)
  if (!shares || !isProbability(confidence)) return undefined
  const certainty = formatPercent(confidence)
  if (type === 'choice') {
    // The choice must be one of the keys with a share; otherwise there is nothing to show for it.
    const chosen = shares.find(([key]) => key === choice)
    if (!chosen) return undefined
    const sorted = shares.toSorted(([, one], [, other]) => other - one)
    return {
      type,
      result: joinParts(chosen[0], formatPercent(chosen[1])),
      confidence: certainty,
      probabilities: sorted.map((share) => probabilityOf(share[0], share[1], share === chosen)),
    }
  }

  // Scores count from 0, so a legend of two entries allows 0 to 1. Without a legend the highest is
  // -1 and no score passes, which is also why the legend can be used as an object further down.
  const highest = isJsonObject(legend) ? Object.keys(legend).length - 1 : -1
  if (type !== 'score' || !isFiniteNumber(score) || score < 0 || score > highest) return undefined
  // Keys are compared as numbers, since as text "10" would come before "2".
  const sorted = shares.toSorted(([one], [other]) => Number(one) - Number(other))
  const meaningOf = (key: string) => jsonDisplayText(ownMember(legend as JsonObject, key))
  return {
    type,
    result: `${score} / ${highest}`,
    confidence: certainty,
    probabilities: sorted.map(([key, share]) => probabilityOf(joinParts(key, meaningOf(key)), share, false)),
  }
}

function sharesOf(probabilities: unknown): Array<[key: string, share: number]> | undefined {
  const shares = Object.entries(parseRecordText(probabilities) ?? {})
  // One value that isn't a probability rejects the whole distribution, and so does an empty one.
  const isSound = shares.length > 0 && shares.every((share): share is [string, number] => isProbability(share[1]))
  return isSound ? (shares as Array<[string, number]>) : undefined
}

function probabilityOf(label: string, value: number, selected: boolean): DecisionProbability {
  return { label, value, text: formatPercent(value), selected }
}
