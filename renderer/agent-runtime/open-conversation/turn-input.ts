import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import {
  type ConversationModeState,
  conversationModeRequiredToolsets,
  participantModes,
  turnSystemContextOf,
} from '../../conversation/domain/conversation-modes.ts'
import type { MessageKey, TextParams } from '../../shell/text/translate.ts'
import type { TurnAttachmentInput, TurnCommandInput } from '../commands/command-factory.ts'
import type { TurnFields } from '../commands/conversation-command.ts'
import type { ComposerAttachment } from './composer-attachments.ts'
import type { ExecutionModelDescriptor, ExecutionParticipant } from './execution-participant.ts'
import { requireReasoningEffort } from './participant-choices.ts'

/** What the user has put together in the composer. */
export interface ConversationSendInput {
  text: string
  attachments: readonly Pick<ComposerAttachment, 'id' | 'name' | 'contentRef' | 'previewUrl' | 'mediaType' | 'size'>[]
  mode?: Pick<ConversationModeState, 'id' | 'phase'>
  presentationTemplate?: PresentationTemplateRef
  requestedSkillRefs: readonly string[]
}

export type Translate = (key: MessageKey, params?: TextParams) => string

export type ResolveModelDescriptor = (choice: {
  model: string
  reasoningEffort?: string
  participant: ExecutionParticipant
}) => ExecutionModelDescriptor | Promise<ExecutionModelDescriptor>

/** Refuses what the participant can't take. */
export async function turnInputOf(
  conversationId: string,
  input: ConversationSendInput,
  participant: ExecutionParticipant,
  { translate, resolveModelDescriptor }: { translate: Translate; resolveModelDescriptor: ResolveModelDescriptor },
): Promise<TurnCommandInput> {
  const { id, name, role } = participant
  const { mode, text, attachments, presentationTemplate, requestedSkillRefs } = input
  if (!participant.active || !participant.capabilities.includes('message.send')) {
    throw refusal(translate('desktop.vnext.conversation.unableToReceive', { name }))
  }
  if (mode?.id === 'task_discovery' && !participantModes(participant).includes(mode.id)) {
    throw refusal(translate('desktop.vnext.conversation.capabilitySelectionFailed'))
  }
  const choice = await modelChoiceOf(participant, resolveModelDescriptor)
  const toolsets = [...participant.enabledToolsets, ...(mode ? conversationModeRequiredToolsets(mode) : [])]
  return withoutAbsent<TurnCommandInput>({
    conversationId,
    participantId: id,
    activityKind: participant.activityKind,
    executionScopeKey: participant.executionScopeKey,
    text,
    attachments: attachments.map(turnAttachmentOf),
    ...choice,
    enabledToolsets: [...new Set(toolsets)],
    presentationTemplate,
    requestedSkillRefs,
    turnSystemContext: mode && turnSystemContextOf(mode),
    productContext: {
      surface: 'conversation_workbench',
      schema_version: 1,
      execution_participant_id: id,
      execution_participant_role: role,
      ...(mode && { interaction_mode: mode.id, interaction_mode_phase: mode.phase }),
    },
  })
}

export type TurnModelChoice = Pick<
  TurnFields,
  'model' | 'modelSelection' | 'modelDescriptor' | 'reasoningEffort' | 'approvalPolicy'
>

/** With which model the agent is to work, and how freely. */
export async function modelChoiceOf(
  participant: ExecutionParticipant,
  resolveModelDescriptor: ResolveModelDescriptor,
): Promise<TurnModelChoice> {
  const { model, modelSelection, reasoningEffort, permission } = participant
  const modelDescriptor = model ? await modelDescriptorOf(participant, resolveModelDescriptor) : undefined
  return {
    model,
    modelSelection,
    modelDescriptor: modelDescriptor && { ...modelDescriptor },
    reasoningEffort: requireReasoningEffort(reasoningEffort),
    approvalPolicy: permission,
  }
}

async function modelDescriptorOf(
  participant: ExecutionParticipant,
  resolve: ResolveModelDescriptor,
): Promise<ExecutionModelDescriptor> {
  const { model, reasoningEffort } = participant
  const descriptor = await resolve({ model, ...(reasoningEffort && { reasoningEffort }), participant })
  const id = descriptor.id.trim()
  if (![id, descriptor.model_selection?.model_id.trim()].includes(model)) {
    throw new Error(`Model descriptor id ${id || '<missing>'} does not match ${model}`)
  }
  if (!descriptor.api_format.trim()) throw new Error(`Model ${model} has no executable API protocol`)
  return descriptor
}

function turnAttachmentOf({ previewUrl, ...attachment }: ConversationSendInput['attachments'][number]) {
  const { id, name, contentRef, mediaType, size } = attachment
  return withoutAbsent<TurnAttachmentInput>({ id, name, contentRef, mediaType, size, path: previewUrl })
}

function refusal(publicMessage: string): ConversationApplicationError {
  return new ConversationApplicationError('invalid_input', publicMessage, { publicMessage })
}
