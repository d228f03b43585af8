import type { InteractionResponse } from '../../../agent-runtime/commands/conversation-command.ts'
import type { ConversationInteraction } from '../../domain/snapshot.ts'

/** What the agent gets for the chosen options and the user's own words. Without a value, the question can't take that. */
export function interactionAnswer(
  { type, options }: ConversationInteraction,
  optionIds: readonly string[],
  userInput = '',
): InteractionResponse | undefined {
  const values = optionIds.map((id) => options.find((option) => option.id === id)?.value)
  if (!values.every((value) => value !== undefined)) return undefined
  const own = userInput.trim()
  switch (type) {
    case 'confirm':
      return { kind: 'confirm', confirmed: values[0] === 'yes' }
    case 'single_select':
      return { kind: 'single_select', value: own || (values[0] ?? '') }
    case 'multi_select':
      return { kind: 'multi_select', values: own ? [...values, own] : values }
    case 'text_input':
      return { kind: 'text_input', text: userInput }
    case 'authorize':
      return undefined
  }
}
