/*
 * Builds conversation entries for a timeline out of nothing but a range of numbers, the end left
 * out. A number settles the id, the text and the time, so the same number gives the same message
 * again. Ranges made apart therefore join without a gap or a double.
 */
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { anEntry, aQuestion } from '../../../renderer/conversation/projections/entry.fixture.ts'
import { ParticipantId, RunId } from '../../../renderer/conversation/domain/identifiers.ts'

const SENTENCE = 'The quote names slate, underlay and labour, and leaves out what the scaffolding costs. '

/** Questions and answers of every length, from one number to another. Negative ones are older. */
export function messages(from: number, to: number): ConversationEntry[] {
  return Array.from({ length: to - from }, (_, index) => {
    const number = from + index
    // For 1 this makes 7 % 5 + 1 = 3 paragraphs, the first of 5 % 4 + 1 = 2 sentences.
    const paragraphs: string[] = Array.from({ length: 1 + (Math.abs(number * 7) % 5) }, (_, paragraph) =>
      `${number}.${paragraph} ${SENTENCE.repeat(1 + (Math.abs(number * 5 + paragraph) % 4))}`.trim(),
    )
    // A remainder keeps its sign: -4 % 5 is -4, so messages below zero get neither pictures nor
    // folds.
    if (number % 5 === 1) paragraphs.splice(1, 0, '[picture]')
    if (number % 3 === 1) paragraphs.unshift('[fold]')
    const fields = { text: paragraphs.join('\n'), runId: RunId(`run ${number}`), occurredAt: number, updatedAt: number }
    return number % 2 === 0
      ? aQuestion(`message ${number}`, { ...fields, text: paragraphs[0]!, participantId: ParticipantId('user') })
      : anEntry(`message ${number}`, fields)
  })
}

/** Of one answer, which draws them by the half dozen. */
export function steps(from: number, to: number): ConversationEntry[] {
  return Array.from({ length: to - from }, (_, index) =>
    anEntry(`step ${from + index}`, { kind: 'tool', text: `Step ${from + index}` }),
  )
}
