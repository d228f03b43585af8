import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import type { InteractionPromptDocument, InteractionPromptKind } from '@quillstead/types/interaction-documents'
import { type Static, Type } from '@sinclair/typebox'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import { checkArguments, told } from '../tool-contract/tool.ts'

/** Lets the model ask the user something. No tool runs for it: the answer is the result. */
export const QUESTION_KEY = 'interaction.request@2'

const Parameters = Type.Object({
  kind: Type.Union(
    [Type.Literal('confirm'), Type.Literal('single_select'), Type.Literal('multi_select'), Type.Literal('text_input')],
    { description: 'confirm: yes or no' },
  ),
  title: Type.String({ minLength: 1, description: 'The question' }),
  description: Type.Optional(Type.String({ description: 'What the user should know to answer' })),
  options: Type.Optional(
    Type.Array(Type.Object({ label: Type.String({ minLength: 1 }), description: Type.Optional(Type.String()) }), {
      maxItems: 20,
      description: 'To select from. The user may also write an answer of their own.',
    }),
  ),
})

export const QUESTION_TOOL = {
  key: QUESTION_KEY,
  name: 'interaction_request',
  description: 'Asks the user, and waits for the answer. Only for what you can’t find out or decide by yourself.',
  parameters: told(Parameters),
}

const KINDS: Readonly<Record<InteractionPromptKind, InteractionKind>> = {
  confirm: InteractionKind.CONFIRMATION,
  single_select: InteractionKind.SELECTION,
  multi_select: InteractionKind.SELECTION,
  text_input: InteractionKind.CLARIFICATION,
}

/** What pages need to show the question. They refuse options where nothing is selected, and selections without any. */
export function questionOf(request: unknown): { kind: InteractionKind; prompt: InteractionPromptDocument } {
  const { kind, title, description, options = [] } = checkArguments(Parameters, request)
  const isSelection = kind === 'single_select' || kind === 'multi_select'
  if (isSelection && options.length === 0) throw new ToolFailure('A selection needs options')
  return {
    kind: KINDS[kind],
    prompt: { kind, title, description, ...(isSelection && { options: distinct(options) }) },
  }
}

type Options = NonNullable<Static<typeof Parameters>['options']>

/** Nothing else that the model may have written: pages refuse a conversation with an option that isn't one. */
function distinct(options: Options) {
  const byLabel = new Map(options.map(({ label, description }) => [label, { value: label, label, description }]))
  return [...byLabel.values()]
}
