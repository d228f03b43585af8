import { create } from '@bufbuild/protobuf'
import * as protocol from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { content, contentRecord, id, refusedField, TIME, TIME_TEXT, uuid } from './messages.fixture.ts'
import * as contents from './projection-contents.ts'

const checkpoint = { outputId: id(8), nextFrameIndex: 3n, nextByteOffset: 0n, completed: true }
const checkpointRecord = { output_id: uuid(8), next_frame_index: '3', next_byte_offset: '0', completed: true }

describe('a message', () => {
  const message = { messageId: id(1), role: 2, contentRef: content(2), status: 3, committedAt: TIME }
  const map = (part: object) =>
    contents.projectedMessage(create(protocol.ProjectedMessageSchema, { ...message, ...part }))
  const template = { templateId: uuid(0xab).toUpperCase(), version: 1, sha256: 'ab'.repeat(32) }

  it('has only the keys that have a value', () => {
    expect(map({ participantId: { value: '' } })).toStrictEqual({
      message_id: uuid(1),
      role: 'assistant',
      content_ref: contentRecord(2),
      reasoning_summaries: [],
      status: 'partial',
      committed_at: TIME_TEXT,
      attachment_refs: [],
      requested_skill_refs: [],
    })
  })

  it('may carry everything else', () => {
    const target = {
      projectId: id(3),
      workItemId: uuid(4),
      projectRevision: 1n,
      workItemRevision: 2n,
      controllerConversationId: id(5),
      controllerFencingToken: 6n,
    }
    const rest = {
      participantId: id(6),
      reasoningSummaries: [{ ...checkpoint, contentRef: content(7) }],
      sourceRunId: id(9),
      attachmentRefs: [{ contentRef: content(10), displayName: 'notes.txt' }],
      requestedSkillRefs: ['writing', 'writing'],
      projectTaskTarget: target,
      presentationTemplate: template,
      importedProjectionRef: content(11),
      assistantOutputId: id(12),
      assistantNextFrameIndex: 5n,
      assistantNextByteOffset: 70n,
      partialReason: 3,
    }
    expect(map(rest)).toStrictEqual({
      ...map({}),
      participant_id: uuid(6),
      reasoning_summaries: [{ checkpoint: checkpointRecord, content_ref: contentRecord(7) }],
      source_run_id: uuid(9),
      attachment_refs: [{ content_ref: contentRecord(10), display_name: 'notes.txt' }],
      requested_skill_refs: ['writing', 'writing'],
      project_task_target: {
        project_id: uuid(3),
        work_item_id: uuid(4),
        project_revision: '1',
        work_item_revision: '2',
        controller_conversation_id: uuid(5),
        controller_fencing_token: '6',
      },
      presentation_template: { template_id: uuid(0xab), version: 1, sha256: 'ab'.repeat(32) },
      imported_projection_ref: contentRecord(11),
      assistant_output: {
        output_id: uuid(12),
        next_frame_index: '5',
        next_byte_offset: '70',
        completed: false,
      },
      partial_reason: 'provider_failure',
    })
  })

  test.each([
    [{ presentationTemplate: { ...template, version: 0 }, messageId: undefined }, 'message presentation_template'],
    [{ presentationTemplate: { ...template, sha256: 'AB'.repeat(32) } }, 'message presentation_template'],
    [{ presentationTemplate: {} }, 'message presentation_template'],
    [{ role: 0, contentRef: undefined }, 'message role'],
    [{ contentRef: undefined }, 'message content_ref'],
    [{ reasoningSummaries: [{ ...checkpoint, nextFrameIndex: 0n }] }, 'next_frame_index'],
    [{ reasoningSummaries: [checkpoint] }, 'reasoning content_ref'],
    [{ attachmentRefs: [{ contentRef: content(1) }] }, 'attachment display_name'],
    [{ assistantOutputId: {} }, 'output checkpoint id'],
    [{ partialReason: 5 }, 'partial message reason'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => map(part))).toBe(field)
  })

  it('for a task that does not exist is refused as the task is', () => {
    expect(() => map({ projectTaskTarget: {} })).toThrow('Invalid project task identity')
  })
})

describe('a tool invocation', () => {
  const invocation = {
    invocationId: id(1),
    runId: id(2),
    toolCallId: 'call',
    toolRef: 'file.read@1',
    status: 7,
    requestRef: content(3),
    requestedConversationSeq: 4n,
    requestedAt: TIME,
    outputArtifactIds: [id(5)],
  }
  const map = (part: object) =>
    contents.projectedTool(create(protocol.ProjectedToolInvocationSchema, { ...invocation, ...part }))

  it('has its artifacts', () => {
    expect(map({ resultRef: content(6), finishedAt: TIME })).toStrictEqual({
      invocation_id: uuid(1),
      run_id: uuid(2),
      tool_call_id: 'call',
      tool_ref: 'file.read@1',
      status: 'result_unknown',
      request_ref: contentRecord(3),
      result_ref: contentRecord(6),
      requested_conversation_seq: '4',
      requested_at: TIME_TEXT,
      finished_at: TIME_TEXT,
      output_artifact_ids: [uuid(5)],
    })
  })

  test.each([
    [{ status: 8 }, 'projected tool status'],
    [{ requestedConversationSeq: 0n }, 'tool requested_conversation_seq'],
    [{ outputArtifactIds: [id(5), {}] }, 'tool output_artifact_id'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => map(part))).toBe(field)
  })
})

describe('a compaction of the context', () => {
  const compaction = {
    invocationId: id(1),
    runId: id(2),
    loopIteration: 1,
    status: 7,
    modelRouteRef: { routeKey: 'default' },
    inputTokensBefore: 1000n,
    inputTokensAfter: 0n,
    sourceSeqFrom: 1n,
    sourceSeqTo: 5n,
    startedConversationSeq: 6n,
    startedAt: TIME,
  }
  const map = (part: object) =>
    contents.projectedContextCompaction(create(protocol.ProjectedContextCompactionSchema, { ...compaction, ...part }))

  it('tells no tokens from none', () => {
    const record = map({})
    expect(record).toStrictEqual({
      invocation_id: uuid(1),
      run_id: uuid(2),
      loop_iteration: 1,
      status: 'retry_scheduled',
      model_route_ref: 'default',
      input_tokens_before: '1000',
      input_tokens_after: '0',
      summarized_record_count: '0',
      retained_record_count: '0',
      source_seq_from: '1',
      source_seq_to: '5',
      started_conversation_seq: '6',
      started_at: TIME_TEXT,
    })
    expect(map({ inputTokensAfter: undefined })).not.toHaveProperty('input_tokens_after')
  })

  test.each([
    [{ loopIteration: 0, status: 0 }, 'context compaction loop_iteration'],
    [{ status: 0 }, 'context compaction status'],
    [{ modelRouteRef: undefined }, 'context compaction model_route_ref'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => map(part))).toBe(field)
  })
})

describe('an interaction', () => {
  const interaction = {
    interactionId: id(1),
    runId: id(2),
    kind: 1,
    promptRef: content(3),
    responseSchema: { schemaKey: 'approval' },
    requestedAt: TIME,
  }
  const map = (part: object) =>
    contents.projectedInteraction(create(protocol.ProjectedInteractionSchema, { ...interaction, ...part }))

  it('may wait for ever', () => {
    expect(map({})).toStrictEqual({
      interaction_id: uuid(1),
      run_id: uuid(2),
      kind: 'approval',
      prompt_ref: contentRecord(3),
      response_schema_ref: 'approval',
      requested_at: TIME_TEXT,
    })
  })

  test.each([
    [{ kind: 0 }, 'interaction kind'],
    [{ responseSchema: undefined }, 'interaction response_schema'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => map(part))).toBe(field)
  })
})

test('an artifact has its current content and what that depends on', () => {
  const artifact = {
    artifactId: id(1),
    createdByRunId: id(2),
    kind: 3,
    lifecycle: 1,
    currentVersion: 2n,
    title: 'Report',
    currentContentRef: content(3),
    currentDependencyRefs: [content(4)],
    updatedAt: TIME,
  }
  const map = (part: object) =>
    contents.projectedArtifact(create(protocol.ProjectedArtifactSchema, { ...artifact, ...part }))
  expect(map({})).toStrictEqual({
    artifact_id: uuid(1),
    created_by_run_id: uuid(2),
    kind: 'presentation',
    lifecycle: 'draft',
    current_version: '2',
    title: 'Report',
    current_content_ref: contentRecord(3),
    current_dependency_refs: [contentRecord(4)],
    updated_at: TIME_TEXT,
  })
  expect(refusedField(() => map({ currentContentRef: undefined }))).toBe('artifact content_ref')
})

test('an output that streams has its place in the ledger', () => {
  const output = {
    ...checkpoint,
    runId: id(1),
    channel: 1,
    contentRef: content(2),
    firstConversationSeq: 3n,
    occurredAt: TIME,
  }
  const map = (part: object) =>
    contents.projectedStreamOutput(create(protocol.ProjectedStreamOutputSchema, { ...output, ...part }))
  expect(map({})).toStrictEqual({
    checkpoint: checkpointRecord,
    run_id: uuid(1),
    channel: 'assistant_text',
    content_ref: contentRecord(2),
    first_conversation_seq: '3',
    occurred_at: TIME_TEXT,
  })
  expect(refusedField(() => map({ channel: 6, outputId: undefined }))).toBe('output channel')
})
