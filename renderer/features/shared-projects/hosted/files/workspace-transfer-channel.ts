/*
 * Turns file operations into request records for the home, and its reply records into results or
 * errors. The inherited `SharedRequestChannel` gets the functions for encoding, checking and
 * decoding, while the codec validates the records in both directions. A reply of the kind
 * `failure` is mapped to a `WorkspaceTransferError`.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import {
  type WorkspaceTransferReply,
  WorkspaceTransferReplySchema,
  WorkspaceTransferRequestSchema,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { RecordPipe } from '../ports.ts'
import { FAILURE, WorkspaceTransferError } from '../shared-errors.ts'
import { SharedRequestChannel } from '../lanes/shared-request-channel.ts'

export type WorkspaceTransferOperation = NonNullable<
  MessageInitShape<typeof WorkspaceTransferRequestSchema>['operation']
>
type Reply = WorkspaceTransferReply['result']
/**
 * Leaves out unset and failed replies, so whoever asks has only real answers to tell apart.
 */
export type WorkspaceTransferResult = Exclude<Reply, { case: undefined } | { case: 'failure' }>

export type WorkspaceTransferCheck = Pick<
  HostedProjectCodec,
  'validateWorkspaceHomeBinding' | 'validateWorkspaceTransferRequest' | 'validateWorkspaceTransferReply'
>

/** Asks a shared project's home about its files. Every request names the binding under which they were seen. */
export class WorkspaceTransferChannel extends SharedRequestChannel<
  WorkspaceTransferOperation,
  Reply,
  WorkspaceTransferResult
> {
  constructor(pipe: RecordPipe, codec: WorkspaceTransferCheck, binding: Uint8Array) {
    codec.validateWorkspaceHomeBinding(binding)
    // Copied after validation, since every later request carries it: a caller that changes or
    // wipes its array must not alter them.
    const canonicalHomeBinding = binding.slice()
    super(pipe, {
      encode: (requestId, operation) =>
        toBinary(
          WorkspaceTransferRequestSchema,
          create(WorkspaceTransferRequestSchema, {
            schemaVersion: 1,
            requestId: { value: requestId },
            canonicalHomeBinding,
            operation,
          }),
        ),
      check: (record) => codec.validateWorkspaceTransferRequest(record),
      decode(record) {
        const { requestId, result } = decodeReply(WorkspaceTransferReplySchema, record)
        // Without its identifier a reply can't be matched to a request, nor validated against one.
        if (!requestId) throw new Error('Missing workspace reply identity')
        codec.validateWorkspaceTransferReply(record, requestId.value)
        return { id: requestId.value, result }
      },
      // Undefined means that the reply is no failure.
      failure: (reply) => (reply.case === 'failure' ? new WorkspaceTransferError(reply.value.code) : undefined),
      capacity: () => new WorkspaceTransferError(FAILURE.tooMuch, 'Workspace request queue is full'),
      detachedReadCancellation: false,
    })
  }
}
