/*
 * Decides what a click does to an unfinished answer and when that answer may be handed over.
 * choiceRules turns a question's limits into a fixed range, which isBlocked and isChoiceComplete
 * then check. choose changes the answer in place, while the checks only read it.
 */
import { INTERACTION_OTHER_OPTION_ID } from '../../ledger/interaction-documents.ts'
import type { ConversationInteraction, InteractionOption } from '../../domain/snapshot.ts'

/** What a question accepts as its answer. The free choice counts as one of its options. */
export interface ChoiceRules {
  readonly type: ConversationInteraction['type']
  readonly options: readonly InteractionOption[]
  readonly min: number
  readonly max: number
}

export interface TextRules {
  readonly minLength: number
  readonly required: boolean
}

/** An answer as far as the user has come. */
export interface InteractionAnswer {
  selection: readonly string[]
  /** From then on nothing but the user changes it. */
  isTouched: boolean
  text: string
  otherText: string
}

export type Limits = Pick<ConversationInteraction, 'minSelections' | 'maxSelections'>

export function choiceRules(
  type: ConversationInteraction['type'],
  options: readonly InteractionOption[],
  { minSelections = 1, maxSelections = options.length }: Limits,
): ChoiceRules {
  const isMultiple = type === 'multi_select'
  // Only multi_select heeds the limits; other types need exactly one choice, even if the question
  // states other numbers.
  return { type, options, min: isMultiple ? minSelections : 1, max: isMultiple ? maxSelections : 1 }
}

export function isOther(id: string): boolean {
  return id === INTERACTION_OTHER_OPTION_ID
}

/** No more can be chosen. */
export function isBlocked({ type, max }: ChoiceRules, selection: readonly string[], id: string): boolean {
  // A chosen option is never blocked, so the user can still take it back at the limit.
  return type === 'multi_select' && !selection.includes(id) && selection.length >= max
}

/**
 * Does not look at max itself; a selection that grows beyond it fails isChoiceComplete.
 */
export function choose({ type }: ChoiceRules, answer: InteractionAnswer, id: string): void {
  const { selection } = answer
  answer.isTouched = true
  if (type !== 'multi_select') answer.selection = [id]
  else answer.selection = selection.includes(id) ? selection.filter((chosen) => chosen !== id) : [...selection, id]
  // Text for the free choice goes with it, so none lingers behind another option.
  if (!answer.selection.some(isOther)) answer.otherText = ''
}

export function isChoiceComplete({ min, max }: ChoiceRules, { selection, otherText }: InteractionAnswer): boolean {
  const isSaid = !selection.some(isOther) || otherText.trim() !== ''
  return selection.length >= min && selection.length <= max && isSaid
}

export function isTextComplete({ minLength, required }: TextRules, { text }: InteractionAnswer): boolean {
  const { length } = text.trim()
  // Optional text may stay empty only where minLength is 0.
  return length >= minLength && (length > 0 || !required)
}
