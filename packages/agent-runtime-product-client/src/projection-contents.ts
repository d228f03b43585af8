import {
  MessageRole,
  PartialMessageReason,
  type AttachmentRef as AttachmentMessage,
} from '@quillstead/agent-protocol/conversation_records'
import type * as protocol from '@quillstead/agent-protocol/runtime'
import { ContextCompactionStatus, MessageStatus, ToolInvocationStatus } from '@quillstead/agent-protocol/runtime'
import { parsePresentationTemplateRef, type PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import type {
  AttachmentRef,
  OutputCheckpoint,
  ProjectedArtifact,
  ProjectedContextCompaction,
  ProjectedInteraction,
  ProjectedMessage,
  ProjectedStreamOutput,
  ProjectedToolInvocation,
} from '@quillstead/types/projection'
import { artifactKind, artifactLifecycle } from './artifacts.ts'
import { interactionKind } from './conversations.ts'
import { outputChannel } from './ledger-records.ts'
import { enumWords, everyMember, ifSet, withoutAbsent } from './product-record.ts'
import { productProjectTaskTarget } from './project-tasks.ts'
import {
  contentRef,
  decimal,
  id,
  invalid,
  nonEmpty,
  optionalId,
  optionalTimestamp,
  positive,
  required,
  timestamp,
} from './scalars.ts'

export const messageRole = enumWords(MessageRole, 'message role')
export const messageStatus = enumWords(MessageStatus, 'message status')

export function projectedMessage(message: protocol.ProjectedMessage): ProjectedMessage {
  const presentation_template = presentationTemplate(message.presentationTemplate)
  return everyMember<ProjectedMessage>()({
    message_id: id(message.messageId, 'message_id'),
    participant_id: optionalId(message.participantId),
    role: messageRole(message.role),
    content_ref: contentRef(required(message.contentRef, 'message content_ref')),
    reasoning_summaries: message.reasoningSummaries.map((summary) => ({
      checkpoint: checkpoint(summary.outputId, summary.nextFrameIndex, summary.nextByteOffset, summary.completed),
      content_ref: contentRef(required(summary.contentRef, 'reasoning content_ref')),
    })),
    status: messageStatus(message.status),
    source_run_id: optionalId(message.sourceRunId),
    committed_at: timestamp(message.committedAt, 'message committed_at'),
    attachment_refs: message.attachmentRefs.map(attachmentRef),
    requested_skill_refs: [...message.requestedSkillRefs],
    project_task_target: productProjectTaskTarget(message.projectTaskTarget),
    presentation_template,
    imported_projection_ref: ifSet(message.importedProjectionRef, contentRef),
    assistant_output: ifSet(message.assistantOutputId, (outputId) =>
      checkpoint(
        outputId,
        message.assistantNextFrameIndex,
        message.assistantNextByteOffset,
        message.assistantOutputCompleted,
      ),
    ),
    partial_reason: partialReason(message.partialReason),
  })
}

export const toolStatus = enumWords(ToolInvocationStatus, 'projected tool status')

export function projectedTool(invocation: protocol.ProjectedToolInvocation): ProjectedToolInvocation {
  return withoutAbsent<ProjectedToolInvocation>({
    invocation_id: id(invocation.invocationId, 'tool invocation_id'),
    message_id: optionalId(invocation.messageId),
    run_id: id(invocation.runId, 'tool run_id'),
    tool_call_id: nonEmpty(invocation.toolCallId, 'tool_call_id'),
    tool_ref: nonEmpty(invocation.toolRef, 'tool_ref'),
    status: toolStatus(invocation.status),
    request_ref: contentRef(required(invocation.requestRef, 'tool request_ref')),
    result_ref: ifSet(invocation.resultRef, contentRef),
    requested_conversation_seq: positive(invocation.requestedConversationSeq, 'tool requested_conversation_seq'),
    requested_at: timestamp(invocation.requestedAt, 'tool requested_at'),
    started_at: optionalTimestamp(invocation.startedAt),
    finished_at: optionalTimestamp(invocation.finishedAt),
    output_artifact_ids: invocation.outputArtifactIds.map((artifact) => id(artifact, 'tool output_artifact_id')),
  })
}

export const projectedContextCompactionStatus = enumWords(ContextCompactionStatus, 'context compaction status')

export function projectedContextCompaction(
  compaction: protocol.ProjectedContextCompaction,
): ProjectedContextCompaction {
  return withoutAbsent<ProjectedContextCompaction>({
    invocation_id: id(compaction.invocationId, 'context compaction invocation_id'),
    run_id: id(compaction.runId, 'context compaction run_id'),
    loop_iteration: compaction.loopIteration || invalid('context compaction loop_iteration'),
    status: projectedContextCompactionStatus(compaction.status),
    model_route_ref: nonEmpty(compaction.modelRouteRef?.routeKey, 'context compaction model_route_ref'),
    input_tokens_before: positive(compaction.inputTokensBefore, 'context compaction input_tokens_before'),
    input_tokens_after: ifSet(compaction.inputTokensAfter, decimal),
    summarized_record_count: decimal(compaction.summarizedRecordCount),
    retained_record_count: decimal(compaction.retainedRecordCount),
    source_seq_from: positive(compaction.sourceSeqFrom, 'context compaction source_seq_from'),
    source_seq_to: positive(compaction.sourceSeqTo, 'context compaction source_seq_to'),
    started_conversation_seq: positive(
      compaction.startedConversationSeq,
      'context compaction started_conversation_seq',
    ),
    started_at: timestamp(compaction.startedAt, 'context compaction started_at'),
    finished_at: optionalTimestamp(compaction.finishedAt),
    error_code: compaction.errorCode || undefined,
  })
}

export function projectedInteraction(interaction: protocol.ProjectedInteraction): ProjectedInteraction {
  return withoutAbsent<ProjectedInteraction>({
    interaction_id: id(interaction.interactionId, 'interaction_id'),
    run_id: id(interaction.runId, 'interaction run_id'),
    kind: interactionKind(interaction.kind),
    prompt_ref: contentRef(required(interaction.promptRef, 'interaction prompt_ref')),
    response_schema_ref: nonEmpty(interaction.responseSchema?.schemaKey, 'interaction response_schema'),
    requested_at: timestamp(interaction.requestedAt, 'interaction requested_at'),
    expires_at: optionalTimestamp(interaction.expiresAt),
  })
}

export function projectedArtifact(artifact: protocol.ProjectedArtifact): ProjectedArtifact {
  return withoutAbsent<ProjectedArtifact>({
    artifact_id: id(artifact.artifactId, 'artifact_id'),
    activity_id: optionalId(artifact.activityId),
    created_by_run_id: optionalId(artifact.createdByRunId),
    updated_by_run_id: optionalId(artifact.updatedByRunId),
    presentation_run_id: optionalId(artifact.presentationRunId),
    kind: artifactKind(artifact.kind),
    lifecycle: artifactLifecycle(artifact.lifecycle),
    current_version: positive(artifact.currentVersion, 'artifact current_version'),
    title: nonEmpty(artifact.title, 'artifact title'),
    current_content_ref: contentRef(required(artifact.currentContentRef, 'artifact content_ref')),
    current_dependency_refs: artifact.currentDependencyRefs.map(contentRef),
    updated_at: timestamp(artifact.updatedAt, 'artifact updated_at'),
  })
}

export function projectedStreamOutput(output: protocol.ProjectedStreamOutput): ProjectedStreamOutput {
  const channel = outputChannel(output.channel)
  return withoutAbsent<ProjectedStreamOutput>({
    checkpoint: checkpoint(output.outputId, output.nextFrameIndex, output.nextByteOffset, output.completed),
    message_id: optionalId(output.messageId),
    run_id: id(output.runId, 'stream run_id'),
    channel,
    content_ref: contentRef(required(output.contentRef, 'stream content_ref')),
    first_conversation_seq: positive(output.firstConversationSeq, 'stream first_conversation_seq'),
    occurred_at: timestamp(output.occurredAt, 'stream occurred_at'),
  })
}

export function checkpoint(
  outputId: protocol.ProjectedStreamOutput['outputId'],
  nextFrameIndex: bigint,
  nextByteOffset: bigint,
  completed: boolean,
): OutputCheckpoint {
  return {
    output_id: id(outputId, 'output checkpoint id'),
    next_frame_index: positive(nextFrameIndex, 'next_frame_index'),
    next_byte_offset: decimal(nextByteOffset),
    completed,
  }
}

export function attachmentRef(attachment: AttachmentMessage): AttachmentRef {
  return {
    content_ref: contentRef(required(attachment.contentRef, 'attachment content_ref')),
    display_name: nonEmpty(attachment.displayName, 'attachment display_name'),
  }
}

const partialReasonWord = enumWords(PartialMessageReason, 'partial message reason')

export function partialReason(reason: PartialMessageReason): ProjectedMessage['partial_reason'] {
  return reason === PartialMessageReason.UNSPECIFIED ? undefined : partialReasonWord(reason)
}

function presentationTemplate(
  template: protocol.ProjectedMessage['presentationTemplate'],
): PresentationTemplateRef | undefined {
  if (!template) return undefined
  const { templateId: template_id, version, sha256 } = template
  try {
    return parsePresentationTemplateRef({ template_id, version, sha256 })
  } catch {
    return invalid('message presentation_template')
  }
}
