/*
 * Brings the different tools that ask the user something into common shapes: a card to answer on,
 * and a record of the question with its answer. `toolOf` finds out which tool really ran and
 * `argumentsOf` which arguments count; the public functions then branch on the tool.
 * `areInteractionArgsComplete` tells whether the question is fully stated,
 * `getInteractionCardProps` builds the pending card, and `getInteractionToolData` the answered
 * form. The values come from outside, so `plainText` and the list helpers reduce them to usable
 * texts and lists. No state is kept here.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../shell/text/translate.ts'
import { listOrNothing, recordOrEmpty } from './values/readers.ts'

// Tools by which the agent asks the user something, as calls and as cards to answer.

export interface InteractionToolCall {
  readonly tool_call_id?: string
  readonly function_name?: string
  /** The tool that really ran, when it is another one. */
  readonly actual_tool_name?: string
  readonly arguments?: JsonObject
  /**
   * Its presence decides who takes the answer: with it the card uses the runtime, without it the
   * legacy way under `tool_call_id`.
   */
  readonly interaction_id?: string
  readonly interaction_type?: string
  /** Of a tool that needs an approval. */
  readonly interaction?: { readonly title?: string; readonly description?: string }
}

export interface InteractionToolResult extends JsonObject {
  readonly actual_tool_name?: string
  readonly arguments?: JsonObject
  /**
   * May also stand in the inner `result`, which is asked first. Once stated, it settles
   * completeness without a look at the arguments.
   */
  readonly arguments_complete?: boolean
  readonly result?: JsonObject
}

export interface InteractionOption {
  readonly id: string
  readonly label: string
  readonly value?: string
  readonly description?: string
  readonly selected: boolean
  readonly disabled: boolean
}

export interface InteractionCardProps {
  readonly interactionId: string
  readonly conversationId: string
  readonly interactionType: string
  readonly title: string
  readonly description: string
  readonly options: readonly unknown[]
  readonly timeout: 0
  readonly remainingTime: 0
  readonly allowSkip: boolean
  readonly allowCancel: boolean
  readonly status: 'pending'
  readonly selectedOptions: readonly string[]
  readonly textInputConfig?: unknown
  readonly additionalInputConfig?: unknown
  /** Who takes the answer: the runtime that waits for it, or an earlier release's. */
  readonly apiMode: 'runtime' | 'legacy'
  readonly autoRespondOnTimeout: false
}

export const INTERACTION_SUB_TOOLS = ['ask_select', 'ask_confirm', 'ask_input'] as const
export type InteractionSubTool = (typeof INTERACTION_SUB_TOOLS)[number]

/**
 * The longer limit is for the text input of `interaction_request`, the shorter for `ask_input`.
 */
const MAX_ANSWER = 8000
const MAX_SHORT_ANSWER = 1000

/** "tool_ask_input_7" asks for input. */
export function extractInteractionSubToolFromId(callId: string | undefined): InteractionSubTool | null {
  // The underscore after the tool is required, so "tool_ask_input" alone gives null, as does a
  // missing id.
  return INTERACTION_SUB_TOOLS.find((tool) => callId?.startsWith(`tool_${tool}_`)) ?? null
}

export function isInteractionSubTool(name: string): name is InteractionSubTool {
  return (INTERACTION_SUB_TOOLS as readonly string[]).includes(name)
}

/** Whether the agent has said all that the question needs. */
export function areInteractionArgsComplete(call: InteractionToolCall, result?: InteractionToolResult): boolean {
  // `??` lets a stated false stand; with `||` it would be passed over for the outer flag.
  const stated = result?.result?.arguments_complete ?? result?.arguments_complete
  if (stated !== undefined) return Boolean(stated)
  const args = argumentsOf(call, result)
  // No arguments at all count as incomplete for every tool, approvals included. Tools unknown to
  // the switch are complete as soon as they have one.
  if (Object.keys(args).length === 0) return false
  const hasOptions = listOrEmpty(args.options).length > 0
  const tool = toolOf(call, result)
  if (tool === 'interaction_request') {
    // The runtime needs an id to send the answer to, besides a kind and something to ask.
    // Selections also need an entry in `options` or, if that is absent, in `choices`.
    if (!call.interaction_id || !args.kind || !(args.title || args.question)) return false
    const isSelection = args.kind === 'single_select' || args.kind === 'multi_select'
    return !isSelection || listOrEmpty(args.options ?? args.choices).length > 0
  }
  if (call.interaction_type === 'approval') return Boolean(call.interaction_id)
  switch (tool) {
    case 'ask_select':
      return Boolean(args.question) && hasOptions
    case 'ask_confirm':
    case 'ask_input':
      return Boolean(args.question)
    case 'user_interaction_tool':
      // Only a text input can do without options here.
      return Boolean(args.interaction_type && args.title) && (args.interaction_type === 'text_input' || hasOptions)
    default:
      return true
  }
}

/** The question with its answer, whose members also stand side by side. */
export function getInteractionToolData(call: InteractionToolCall, result?: InteractionToolResult): JsonObject {
  const args = argumentsOf(call, result)
  // The answer is the inner `result` where there is one, otherwise the outer record itself.
  const answer = recordOrEmpty(result?.result ?? result)
  const tool = toolOf(call, result)
  if (tool === 'interaction_request') return together(requestData(args, answer))
  if (isInteractionSubTool(tool)) return together(subToolData(tool, args, answer))
  return together({ arguments: args, result: answer })
}

/** The card on which the user answers. */
export function getInteractionCardProps(
  call: InteractionToolCall,
  result: InteractionToolResult | undefined,
  conversationId: string,
): InteractionCardProps | null {
  // Only the call's own arguments are used for the card, not those of the result. Without them
  // there is nothing to ask, hence null.
  const args = call.arguments
  if (!args) return null
  const { options, ...question } = questionOf(call, args, toolOf(call, result))
  // Skipping and cancelling are offered only without a runtime id, and skipping only if
  // `allow_skip` is not false.
  const hasRuntime = Boolean(call.interaction_id)
  return {
    interactionId: call.interaction_id || call.tool_call_id || '',
    conversationId,
    description: call.interaction?.description || plainText(args.description),
    ...question,
    options,
    timeout: 0,
    remainingTime: 0,
    allowSkip: !hasRuntime && args.allow_skip !== false,
    allowCancel: !hasRuntime,
    status: 'pending',
    selectedOptions: options.filter((option) => isJsonObject(option) && option.selected).map(({ id }) => plainText(id)),
    apiMode: hasRuntime ? 'runtime' : 'legacy',
    autoRespondOnTimeout: false,
  }
}

type Question = Pick<
  InteractionCardProps,
  'interactionType' | 'title' | 'textInputConfig' | 'additionalInputConfig'
> & { options: ReadonlyArray<JsonObject | InteractionOption> }

function questionOf(call: InteractionToolCall, args: JsonObject, tool: string): Question {
  const question = plainText(args.question)
  // Approvals come before the switch, so the tool behind them does not matter: the choice is
  // always to allow or deny, and neither is preselected.
  if (call.interaction_type === 'approval') {
    return {
      interactionType: 'authorize',
      title: call.interaction?.title || plainText(args.title) || text('approval'),
      options: [option('authorize', text('allow')), option('deny', text('deny'))],
    }
  }
  switch (tool) {
    case 'interaction_request': {
      const interactionType = plainText(args.kind) || 'single_select'
      return {
        interactionType,
        title: plainText(args.title) || text('select'),
        options: interactionType === 'confirm' ? yesAndNo() : requestOptions(args),
        ...(interactionType === 'text_input' && {
          textInputConfig: inputConfig(args, MAX_ANSWER, args.required !== false),
        }),
      }
    }
    case 'ask_select': {
      // The default may be an index, a label or a list of indexes. For the options a, b and c,
      // both 1 and "b" preselect b, and [0, 2] preselects a and c.
      const isDefault = (label: string, index: number): boolean =>
        args.default === index || args.default === label || listOrEmpty(args.default).includes(index)
      return {
        interactionType: args.multiple ? 'multi_select' : 'single_select',
        title: question || text('select'),
        options: listOrEmpty(args.options).map((entry, index) => {
          return {
            id: String(index),
            label: plainText(entry),
            selected: isDefault(plainText(entry), index),
            disabled: false,
          }
        }),
      }
    }
    case 'ask_confirm': {
      // Yes is the default unless `default_yes` is exactly false. The comparison below relies on
      // yes being first in `yesAndNo`: with `isYes` false, index 0 gives false and index 1 gives
      // true.
      const isYes = args.default_yes !== false
      const options = yesAndNo().map(({ value: _, ...answer }, index) => ({
        ...answer,
        selected: (index === 0) === isYes,
      }))
      return { interactionType: 'confirm', title: question || text('confirm'), options }
    }
    case 'ask_input':
      return {
        interactionType: 'text_input',
        title: question || text('input'),
        options: [],
        textInputConfig: inputConfig(args, MAX_SHORT_ANSWER, true),
      }
    case 'user_interaction_tool':
      return {
        interactionType: plainText(args.interaction_type) || 'single_select',
        title: plainText(args.title) || text('select'),
        options: listOrEmpty(args.options).filter(isJsonObject),
        textInputConfig: args.text_input_config,
        additionalInputConfig: args.additional_input_config,
      }
    default:
      return { interactionType: 'single_select', title: '', options: [] }
  }
}

interface InteractionData {
  readonly arguments: JsonObject
  readonly result: JsonObject
}

function requestData(args: JsonObject, answer: JsonObject): InteractionData {
  const kind = plainText(args.kind) || 'single_select'
  // The question has been answered, so its options can no longer be chosen.
  const options = (kind === 'confirm' ? yesAndNo() : requestOptions(args)).map((one) => ({ ...one, disabled: true }))
  const status = plainText(answer.status) || 'submitted'
  // Some runtimes wrap what the user has said, ours answers just that.
  const response = answer.response === undefined ? answer : recordOrEmpty(answer.response)
  // A missing status counts as submitted. With any other status nothing is taken as selected,
  // whatever the response holds.
  const said = status === 'submitted' ? selectedIn(kind, response) : []
  // What matches an option's id is a selection, the rest are the user's own words. With options a
  // and b, the values ["a", "maybe"] give a as selected and "maybe" as `user_input`.
  const selected = said.filter((value) => options.some(({ id }) => id === value))
  const ownWords = said.filter((value) => !selected.includes(value)).join(', ')
  return {
    arguments: {
      title: plainText(args.title) || plainText(args.question) || text('select'),
      description: args.description,
      interaction_type: kind,
      options,
    },
    result: {
      success: status === 'submitted',
      status,
      selected_options: selected,
      selected_labels: options.filter(({ id }) => selected.includes(id)).map(({ label }) => label),
      user_input: kind === 'text_input' ? plainText(response.text) : ownWords || null,
      timeout_used_preselected: false,
    },
  }
}

function selectedIn(kind: string, { confirmed, values, value }: JsonObject): string[] {
  // Anything but a true `confirmed` counts as no. A text input falls through to an empty list, as
  // its text is read directly from the response by `requestData`.
  if (kind === 'confirm') return [confirmed === true ? 'yes' : 'no']
  if (kind === 'multi_select') return listOrEmpty(values).map(plainText)
  return kind === 'single_select' && value !== undefined && value !== null ? [plainText(value)] : []
}

function subToolData(tool: InteractionSubTool, args: JsonObject, answer: JsonObject): InteractionData {
  // The finer parts of the answer stand under `_detail`, and each has a fallback. Labels are also
  // looked for in `selected`, directly on the answer.
  const detail = recordOrEmpty(answer._detail)
  return {
    arguments: {
      title: plainText(args.question) || text('select'),
      interaction_type: {
        ask_select: args.multiple ? 'multi_select' : 'single_select',
        ask_confirm: 'confirm',
        ask_input: 'text_input',
      }[tool],
      options: subToolOptions(tool, args, answer),
    },
    result: {
      success: answer.success,
      message: answer.message,
      status: detail.status ?? 'submitted',
      selected_options: detail.selected_options ?? [],
      selected_labels: detail.selected_labels ?? answer.selected ?? [],
      user_input: detail.user_input ?? null,
      timeout_used_preselected: detail.timeout_used_preselected ?? false,
    },
  }
}

function subToolOptions(tool: InteractionSubTool, args: JsonObject, answer: JsonObject): InteractionOption[] {
  if (tool === 'ask_input') return []
  if (tool === 'ask_confirm') {
    // Marks exactly one of the two: yes if `confirmed` is true, otherwise no.
    return yesAndNo().map((one) => ({ ...one, selected: (one.id === 'yes') === (answer.confirmed === true) }))
  }
  // Holds numbers, compared with the position of each option. The ids are the same positions as
  // texts.
  const selected = listOrEmpty(answer.selected_indexes)
  return listOrEmpty(args.options).map((entry, index) => {
    return { ...option(String(index), plainText(entry)), selected: selected.includes(index) }
  })
}

/** Objects under `options`, or texts under `choices`. */
function requestOptions(args: JsonObject): InteractionOption[] {
  const choices = listOrEmpty(args.choices).filter((choice) => typeof choice === 'string')
  // A list under `options` wins even when it is empty; `choices` count only when there is no such
  // list. The text "Red" becomes an option with "Red" as both value and label.
  const entries = listOrNothing(args.options)?.filter(isJsonObject) ?? choices.map((value) => ({ value, label: value }))
  // Value and label stand in for each other, so { label: "Red" } gets the id "Red" and can be
  // matched with an answer.
  return entries.map(({ value, label, description }: JsonObject) => ({
    ...option(plainText(value) || plainText(label), plainText(label) || plainText(value)),
    ...(description !== undefined && description !== null && { description: plainText(description) }),
  }))
}

function yesAndNo(): InteractionOption[] {
  return [option('yes', text('yes')), option('no', text('no'))]
}

function option(value: string, label: string): InteractionOption {
  // Id and value are the same here, which lets `requestData` compare answered values with ids.
  return { id: value, label, value, selected: false, disabled: false }
}

function inputConfig(args: JsonObject, maxLength: number, required: boolean): JsonObject {
  return {
    placeholder: plainText(args.placeholder) || text('placeholder'),
    multiline: true,
    max_length: maxLength,
    required,
  }
}

function together(data: InteractionData): JsonObject {
  // Later spreads win. A `status` in the result replaces one in the arguments, and `data` comes
  // last so that `arguments` and `result` remain the two whole records, whatever members they
  // contain.
  return { ...data.arguments, ...data.result, ...data }
}

function toolOf(call: InteractionToolCall, result?: InteractionToolResult): string {
  const inId = extractInteractionSubToolFromId(call.tool_call_id)
  // The name of what really ran goes first, the result's before the call's. The id comes before
  // `function_name`, so a call with the id "tool_ask_confirm_3" is `ask_confirm` whatever its
  // function is called.
  return result?.actual_tool_name || call.actual_tool_name || inId || call.function_name || ''
}

function argumentsOf(call: InteractionToolCall, result?: InteractionToolResult): JsonObject {
  // Arguments repeated in the result replace the call's as a whole; the two are not merged.
  return result?.arguments ?? call.arguments ?? {}
}

type TextName = 'select' | 'confirm' | 'input' | 'placeholder' | 'yes' | 'no' | 'approval' | 'allow' | 'deny'

function text(name: TextName): string {
  return translate(`desktop.toolResults.interaction.${name}`)
}

/**
 * Numbers and booleans become texts, so 0 is "0" and is not lost to a `||` fallback. Null, lists
 * and objects become an empty text, which does let the fallback in.
 */
function plainText(value: unknown): string {
  return typeof value === 'string'
    ? value
    : typeof value === 'number' || typeof value === 'boolean'
      ? String(value)
      : ''
}
