/*
 * Puts file query steps into binary request records and gets results back out of reply records;
 * the request channel it extends does the sending and waiting. That base class supplies the
 * request id, encode packs it with the step's transfer id and operation, and decode returns the id
 * found in the reply beside its result. A failure reply then becomes an error, so that callers
 * meet it as a rejection and not as a result.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import type { FileQueryFailure } from '@quillstead/agent-protocol/file_query'
import {
  type HostedFileQueryReply,
  HostedFileQueryReplySchema,
  HostedFileQueryRequestSchema,
} from '@quillstead/agent-protocol/hosted_file_query'
import { AgentFileQueryError, FileQueryProtocolError } from '@quillstead/agent-runtime-product-client/page'
import type { RecordPipe } from '../ports.ts'
import { type ContentCheck, contentRequest } from '../lanes/shared-content-multiplexer.ts'
import { SharedRequestChannel } from '../lanes/shared-request-channel.ts'

export type FileQueryOperation = NonNullable<MessageInitShape<typeof HostedFileQueryRequestSchema>['operation']>
type Reply = HostedFileQueryReply['result']
/**
 * Leaves out the two cases no caller gets to see: decode refuses an unset result, and failure
 * turns the other into an error.
 */
export type FileQueryResult = Exclude<Reply, { case: undefined } | { case: 'failure' }>

export interface FileQueryStep {
  transferId: string
  operation: FileQueryOperation
}

/** Asks a shared project's home about files. Whoever gives up waiting ends their own query alone. */
export class FileQueryChannel extends SharedRequestChannel<FileQueryStep, Reply, FileQueryResult> {
  constructor(pipe: RecordPipe, codec: ContentCheck) {
    super(pipe, {
      encode: (requestId, { transferId, operation }) =>
        toBinary(
          HostedFileQueryRequestSchema,
          create(HostedFileQueryRequestSchema, {
            schemaVersion: 1,
            requestId: { value: requestId },
            transferId: { value: transferId },
            operation,
          }),
        ),
      check: (record) => void contentRequest('fileQueryRequest', record, codec),
      decode(record) {
        const { schemaVersion, requestId, result } = decodeReply(HostedFileQueryReplySchema, record)
        // Without a request id there is no telling whose reply this is, and a oneof that was never
        // set has an undefined case.
        if (schemaVersion !== 1 || !requestId || !result.case) throw new FileQueryProtocolError()
        return { id: requestId.value, result }
      },
      failure: (reply) => (reply.case === 'failure' ? failureOf(reply.value) : undefined),
      capacity: () => new FileQueryProtocolError(),
      detachedReadCancellation: true,
    })
  }
}

/**
 * The error's constructor can throw on a code it doesn't know. Catching that here means the caller
 * still gets an Error back to reject with, instead of a throw in the middle of handling a reply.
 */
function failureOf(failure: FileQueryFailure): Error {
  try {
    return new AgentFileQueryError(failure)
  } catch {
    // There is no name for this code.
    return new FileQueryProtocolError()
  }
}
