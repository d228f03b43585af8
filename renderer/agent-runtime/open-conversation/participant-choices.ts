import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import { sameModelSelection } from '../../model-connections/model-selection.ts'
import { normalizeReasoningEffort, type ReasoningEffort } from '../../model-connections/model-vocabulary.ts'
import type { ExecutionParticipant, ModelChoice } from './execution-participant.ts'

/** Who may carry out the next turn of a conversation, who of them will, and what the user has changed for them here. */
export class ParticipantChoices {
  #participants: readonly ExecutionParticipant[] = []
  #selectedId = ''
  readonly #models = new Map<string, ModelChoice>()
  readonly #permissions = new Map<string, string>()
  readonly #missingText: () => string

  constructor(participants: readonly ExecutionParticipant[], selectedId: string, missingText: () => string) {
    this.#missingText = missingText
    this.#participants = requireAny(participants)
    this.#selectedId = selectedId
    void this.effective
  }

  get all(): readonly ExecutionParticipant[] {
    return this.#participants
  }

  /** The selected one as the user wants it. */
  get effective(): ExecutionParticipant {
    const participant = this.#participants.find(({ id }) => id === this.#selectedId)
    if (!participant) {
      const publicMessage = this.#missingText()
      throw new ConversationApplicationError('invalid_input', publicMessage, { publicMessage })
    }
    const { model, modelSelection, reasoningEffort, modelDescriptor, ...rest } = participant
    const own = { model, modelSelection, reasoningEffort, modelDescriptor }
    return withoutAbsent<ExecutionParticipant>({
      ...rest,
      ...(this.#models.get(participant.id) ?? own),
      permission: this.#permissions.get(participant.id) ?? participant.permission,
    })
  }

  replace(participants: readonly ExecutionParticipant[], preferredId: string): void {
    this.#participants = requireAny(participants)
    const ids = participants.map(({ id }) => id)
    this.#selectedId = [preferredId.trim(), this.#selectedId].find((id) => ids.includes(id)) ?? ids[0]!
  }

  /** Answers whether that changes anything. */
  setModel({ model: text, modelSelection, reasoningEffort: effort, modelDescriptor }: ModelChoice): boolean {
    const model = text.trim()
    if (!model) throw new Error('Model cannot be empty')
    const reasoningEffort = requireReasoningEffort(effort)
    const { effective } = this
    const isSame =
      effective.model === model &&
      sameModelSelection(effective.modelSelection, modelSelection) &&
      requireReasoningEffort(effective.reasoningEffort) === reasoningEffort &&
      effective.modelDescriptor === modelDescriptor
    if (isSame) return false
    const choice = withoutAbsent<ModelChoice>({ model, modelSelection, reasoningEffort, modelDescriptor })
    this.#models.set(effective.id, choice)
    return true
  }

  /** Answers whether that changes anything. */
  setPermission(permission: string): boolean {
    const { effective } = this
    if (effective.permission === permission) return false
    this.#permissions.set(effective.id, permission)
    return true
  }
}

/** None for none. */
export function requireReasoningEffort(effort: string | undefined): ReasoningEffort | undefined {
  if (!effort?.trim()) return undefined
  const normalized = normalizeReasoningEffort(effort)
  if (!normalized) throw new Error(`Unsupported reasoning effort: ${effort}`)
  return normalized
}

function requireAny(participants: readonly ExecutionParticipant[]): readonly ExecutionParticipant[] {
  if (participants.length > 0) return participants
  throw new Error('Conversation requires an execution participant')
}
