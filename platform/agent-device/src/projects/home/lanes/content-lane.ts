/*
 * Carries four kinds of request over one lane, each wrapped in a hosted content record. A record
 * is validated and decoded, sent on by the case of its body, and its answer is wrapped in a record
 * again. Conversations and file queries have their answers built when the lane opens, while file
 * transfers and lent resources depend on optional parts of the home. Whatever was opened for the
 * lane is closed with it.
 */
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { HostedContentRecordSchema } from '@quillstead/agent-protocol/hosted_content'
import {
  HostedDeviceResourceReplySchema,
  HostedDeviceResourceRequestSchema,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import {
  type WorkspaceTransferRequest,
  WorkspaceTransferReplySchema,
  WorkspaceTransferRequestSchema,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { HomeRefusal, type Lane, REFUSAL } from '../../contract.ts'
import type { SnapshotReader } from '../snapshots.ts'
import { createFileAnswers, type FileQueries } from './file-answers.ts'
import { answerProductRequest, refusalCode } from './product-answers.ts'
import { readAnswers } from './reads.ts'
import { createRequestLane } from './request-lane.ts'
import type { Visit } from './visit.ts'

/** Conversations, files and lent resources. Pages have a channel for each on this lane. */
export function openContentLane(visit: Visit, snapshots: SnapshotReader, queries: FileQueries): Lane {
  const { project, parts, onUnexpected } = visit.home
  const conversations = readAnswers(visit, snapshots)
  const fileQueries = createFileAnswers(visit, queries, onUnexpected)
  // Either part may be missing. The lane opens all the same, and only a request that needs the
  // missing part is refused.
  const files = parts?.files?.(visit)
  const resources = parts?.resources?.(visit)

  function transferFiles({ canonicalHomeBinding, operation }: WorkspaceTransferRequest) {
    // Reading needs only a valid visit. An operation that is to change files must also be listed
    // in CHANGING, or it passes here without the right to edit.
    if (operation.case && CHANGING.has(operation.case)) visit.require('canEditFiles')
    else visit.require()
    // A request made under another binding than the project's present one is told so before any
    // file is touched.
    if (!sameBytes(canonicalHomeBinding, project.binding!)) throw new HomeRefusal(REFUSAL.changed)
    if (!files) throw new HomeRefusal(REFUSAL.notAvailable)
    return files.answer(operation)
  }

  async function answerTransfer(record: Uint8Array): Promise<Uint8Array> {
    // This stands outside orFailure: a record that can't be read has no request id to reply under,
    // so it rejects instead of becoming a failure reply.
    codec.validateWorkspaceTransferRequest(record)
    const request = fromBinary(WorkspaceTransferRequestSchema, record)
    const { requestId } = request
    const result = await orFailure(() => transferFiles(request))
    return toBinary(WorkspaceTransferReplySchema, create(WorkspaceTransferReplySchema, { requestId, result }))
  }

  async function answerResource(record: Uint8Array): Promise<Uint8Array> {
    const { requestId, operation } = fromBinary(HostedDeviceResourceRequestSchema, record)
    const result = await orFailure(() => {
      visit.require()
      if (!resources) throw new HomeRefusal(REFUSAL.notAvailable)
      return resources.answer(operation)
    })
    return toBinary(HostedDeviceResourceReplySchema, create(HostedDeviceResourceReplySchema, { requestId, result }))
  }

  // The answer is called inside the try, so a refusal thrown before there is a promise is caught
  // as well. Without the await, a later rejection would slip past the catch.
  async function orFailure<Result>(answer: () => Promise<Result>) {
    try {
      return await answer()
    } catch (error) {
      return { case: 'failure', value: { code: refusalCode(error, onUnexpected) } } as const
    }
  }

  async function answerBody({ case: name, value }: Body): Promise<Body> {
    switch (name) {
      case 'productRequest':
        return { case: 'productReply', value: await answerProductRequest(conversations.answers, value, onUnexpected) }
      case 'workspaceRequest':
        return { case: 'workspaceReply', value: await answerTransfer(value) }
      case 'fileQueryRequest':
        return { case: 'fileQueryReply', value: await fileQueries.answer(value) }
      case 'deviceResourceRequest':
        return { case: 'deviceResourceReply', value: await answerResource(value) }
      // Also reached by a record without a body, or with a reply where a request belongs: the type
      // of the body allows replies, as answers are built with it too.
      default:
        throw new HomeRefusal(REFUSAL.invalid)
    }
  }

  return createRequestLane({
    async answer(record) {
      codec.validateHostedContentRecord(record, true)
      const { body } = fromBinary(HostedContentRecordSchema, record)
      const answer = { schemaVersion: 1, body: await answerBody(body as Body) }
      return toBinary(HostedContentRecordSchema, create(HostedContentRecordSchema, answer))
    },
    // Open file queries are given up here too, so none outlives its lane.
    onClose() {
      conversations.close()
      fileQueries.close()
      files?.close()
      resources?.close()
    },
  })
}

type Body = Exclude<NonNullable<MessageInitShape<typeof HostedContentRecordSchema>['body']>, { case: undefined }>

/** Operations that want the right to edit files. */
const CHANGING: ReadonlySet<string> = new Set(['beginUpload', 'write', 'finish', 'publish'])
