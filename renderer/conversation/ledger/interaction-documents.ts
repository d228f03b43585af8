/*
 * Checks the questions an agent puts to the user and the answers that come back.
 * decodeInteractionPrompt turns the JSON text of a question into a prompt with all defaults and
 * limits filled in. An answer takes two steps: decodeStructuredInteractionResponse compares it
 * with the interaction and changes nothing, then applyStructuredInteractionAnswer writes the
 * result onto that interaction. Input that breaks a rule throws, so a refused answer leaves the
 * interaction as it was.
 */
import type { ProductInteraction } from '@quillstead/types/conversations'
import type { InteractionPromptDocument, InteractionPromptKind } from '@quillstead/types/interaction-documents'
import { isJsonObject, type JsonObject, type Untested } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import type { ChatInteraction } from './ledger-message.ts'

/** The choice to answer in one's own words. */
export const INTERACTION_OTHER_OPTION_ID = '__quillstead_interaction_other__'

/** A question to the user that isn't about leave to do something. */
export interface InteractionPrompt {
  kind: InteractionPromptKind
  title: string
  description: string
  options: { value: string; label: string; description: string }[]
  placeholder: string
  required: boolean
  allowOther: boolean
  minSelections: number
  maxSelections: number
}

/**
 * An empty text is a valid answer to a text_input, whereas a selected value must not be empty.
 */
export type StructuredAnswer =
  | { kind: 'single_select' | 'multi_select'; selections: AnsweredSelection[] }
  | { kind: 'text_input'; text: string }

/**
 * Only an offered value has a label, which comes from the option and not from the answer.
 */
export type AnsweredSelection = { kind: 'offered'; value: string; label: string } | { kind: 'custom'; value: string }

/** Takes the plain word, and the name that events have for it. */
export function decodeInteractionKind(kind: unknown): ProductInteraction['kind'] {
  // Example: `oauth` and `INTERACTION_KIND_OAUTH` both give `oauth`. The match is exact, so other
  // spellings throw.
  const known = INTERACTION_KINDS.find((word) => kind === word || kind === `INTERACTION_KIND_${word.toUpperCase()}`)
  if (!known) throw new Error('Agent Runtime Interaction kind violates the closed product contract')
  return known
}

/**
 * Builds the prompt in stages: first kind and title, then the types of the single fields, then the
 * limits against each other. Defaults come in only where a field is undefined, so a null for
 * `required` is refused.
 */
export function decodeInteractionPrompt(text: string): InteractionPrompt {
  const prompt = parsePrompt(text)
  const kind = PROMPT_KINDS.find((known) => known === prompt.kind)
  const title = textOrEmpty(prompt.title)
  if (!kind || !title) throw new Error('Agent Runtime Interaction prompt violates the product contract')

  const options = listOrEmpty(prompt.options).map(readOption)
  const { required = true, allow_other = true, min_selections, max_selections } = prompt
  if (typeof required !== 'boolean' || typeof allow_other !== 'boolean') {
    throw new Error('Agent Runtime Interaction prompt has invalid boolean constraints')
  }
  const least = selectionCount(min_selections)
  const most = selectionCount(max_selections)
  const isMultiple = kind === 'multi_select'
  const isSelection = isMultiple || kind === 'single_select'
  // Limits belong to multi_select alone. Even a minimum of 0 is refused for other kinds, because
  // the check asks whether a count is present and not how large it is.
  if ((!isMultiple && (least ?? most) !== undefined) || (isSelection && options.length === 0)) {
    throw new Error('Agent Runtime Interaction prompt has invalid selection constraints')
  }

  const allowOther = isSelection && allow_other
  // The answer in own words takes one more place. Example: two options give a capacity of 3 with
  // it and 2 without.
  const capacity = options.length + (allowOther ? 1 : 0)
  const one = kind === 'text_input' ? 0 : 1
  // A multi_select without a minimum needs one selection if it is required and none if not. For
  // other kinds the limits are fixed: 0 for text_input, 1 for confirm and single_select.
  const minSelections = isMultiple ? (least ?? (required ? 1 : 0)) : one
  const maxSelections = isMultiple ? (most ?? capacity) : one
  // A required question can't have a minimum of 0, and the maximum must lie between 1 and the
  // capacity. Example: with a capacity of 3, a minimum of 2 and no maximum give 2 to 3, while a
  // maximum of 4 throws. Kinds without a selection may not bring options.
  const isConsistent = isMultiple
    ? !(required && minSelections === 0) &&
      minSelections <= maxSelections &&
      maxSelections > 0 &&
      maxSelections <= capacity
    : isSelection || options.length === 0
  if (!isConsistent) throw new Error('Agent Runtime Interaction prompt has inconsistent selection constraints')

  const [description, placeholder] = [textOrEmpty(prompt.description), textOrEmpty(prompt.placeholder)]
  return { kind, title, description, options, placeholder, required, allowOther, minSelections, maxSelections }
}

/** The user's answer to a question, compared with what the question allows. */
export function decodeStructuredInteractionResponse(interaction: ChatInteraction, answer: unknown): StructuredAnswer {
  // An answer that isn't an object leaves all three fields undefined, so it fails with the error
  // of its own question type.
  const { value, values, text } = isJsonObject(answer) ? answer : {}
  switch (interaction.interaction_type) {
    case 'single_select':
      if (!isText(value)) throw new Error('Agent Runtime single-select response is invalid')
      return { kind: 'single_select', selections: selectionsOf(interaction, [value], 'single-select') }
    case 'multi_select':
      if (!Array.isArray(values) || !values.every(isText)) {
        throw new Error('Agent Runtime multi-select response is invalid')
      }
      // The bounds count own words like any other value, so they are checked before the values are
      // sorted into offered and custom.
      if (!isWithinBounds(interaction, values)) {
        throw new Error('Agent Runtime multi-select response violates the frozen bounds')
      }
      return { kind: 'multi_select', selections: selectionsOf(interaction, values, 'multi-select') }
    case 'text_input':
      if (typeof text !== 'string') throw new Error('Agent Runtime text-input response is invalid')
      return { kind: 'text_input', text }
    // Approvals, confirmations and authorizations have no structured answer, so reaching these
    // cases is an error whatever the answer holds.
    case 'approval':
    case 'confirm':
      throw new Error('Agent Runtime Confirmation entered the Content response channel')
    case 'authorize':
      throw new Error('Agent Runtime secure authorization cannot expose its response in product projection')
  }
}

/**
 * Changes the interaction in place. An approval is left alone, and a text answer sets userInput
 * without touching selectedOptions.
 */
export function applyStructuredInteractionAnswer(interaction: ChatInteraction, answer: StructuredAnswer): void {
  if (interaction.interaction_type === 'approval') return
  if (answer.kind === 'text_input') {
    interaction.userInput = answer.text
    return
  }
  const own = answer.selections.find(({ kind }) => kind === 'custom')
  const offered = answer.selections.filter(({ kind }) => kind === 'offered').map(({ value }) => value)
  // The user's own words aren't listed among the options: the marker stands in for them and
  // userInput holds them. Without own words userInput becomes undefined, which clears an earlier
  // one.
  interaction.selectedOptions = own ? [...offered, INTERACTION_OTHER_OPTION_ID] : offered
  interaction.userInput = own?.value
}

const INTERACTION_KINDS = ['approval', 'clarification', 'confirmation', 'selection', 'credential', 'oauth'] as const
const PROMPT_KINDS = ['confirm', 'single_select', 'multi_select', 'text_input'] as const

function parsePrompt(text: string): Untested<InteractionPromptDocument> {
  let prompt: unknown
  try {
    prompt = JSON.parse(text)
  } catch (error) {
    throw new Error('Agent Runtime Interaction prompt is not valid JSON', { cause: error })
  }
  // Valid JSON that isn't an object, such as a number, becomes an empty prompt and is then refused
  // for its missing kind and title.
  return isJsonObject(prompt) ? prompt : {}
}

function readOption(option: unknown): InteractionPrompt['options'][number] {
  const { value, label, description }: JsonObject = isJsonObject(option) ? option : {}
  if (!isText(value) || !isText(label)) throw new Error('Agent Runtime Interaction option is incomplete')
  return { value, label, description: textOrEmpty(description) }
}

/**
 * Undefined means that no limit was given and is passed on as such. Anything else must be a whole
 * number from 0 up, so null, 1.5 and "2" throw.
 */
function selectionCount(count: unknown): number | undefined {
  if (count === undefined) return undefined
  if (typeof count === 'number' && Number.isSafeInteger(count) && count >= 0) return count
  throw new Error('Agent Runtime Interaction prompt has an invalid selection count')
}

function isWithinBounds({ options, min_selections, max_selections }: ChatInteraction, values: string[]): boolean {
  const [least, most] = [min_selections ?? 0, max_selections ?? options.length]
  // A set drops repeated values, so a smaller set means that a value was given twice.
  return values.length >= least && values.length <= most && new Set(values).size === values.length
}

/** At most one answer may be in the user's own words. */
function selectionsOf({ options, allow_other }: ChatInteraction, values: string[], name: string): AnsweredSelection[] {
  const selections = values.map((value): AnsweredSelection => {
    const option = options.find(({ id }) => id === value)
    return option ? { kind: 'offered', value, label: option.label } : { kind: 'custom', value }
  })
  // Without allow_other not a single custom value is accepted. Example: "milk" for a question that
  // offers tea and coffee passes only if allow_other is set.
  if (selections.filter(({ kind }) => kind === 'custom').length > (allow_other ? 1 : 0)) {
    throw new Error(`Agent Runtime ${name} response is outside the frozen options`)
  }
  return selections
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
