/*
 * Asks the home of a project for its published files over one lane, and matches replies to
 * questions by request id. `ask` notes a question and sends it, while `listen` runs beside it from
 * the start and hands each reply to whoever waits. `open` begins a transfer, whose id then goes
 * with each piece that is read. A failure in `listen` closes the lane and fails all questions
 * under way.
 */
import { randomUUID } from 'node:crypto'
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { HostedContentRecordSchema } from '@quillstead/agent-protocol/hosted_content'
import type { WorkspaceSnapshot } from '@quillstead/agent-protocol/hosted_project'
import {
  type WorkspaceTransferReply,
  WorkspaceTransferReplySchema,
  WorkspaceTransferRequestSchema,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { MAX_TREE_BYTES } from '@quillstead/types/shared-project-limits'
import { HomeRefusal, type Lane, REFUSAL } from '../contract.ts'
import { sendRecord } from '../relay/lane-questions.ts'

/** The published files of a project, as this device itself reads them from its home. Several reads run at a time. */
export interface HomeFiles {
  head(): Promise<WorkspaceSnapshot>
  /** Only one version is open at a time. */
  open(version: WorkspaceSnapshot): Promise<OpenedVersion>
  close(): void
}

export interface OpenedVersion {
  /** An encoded `WorkspaceTree`, checked. */
  tree(): Promise<Uint8Array>
  /** In pieces, from the beginning to the end. Nobody has compared them with a digest. */
  pieces(path: string, byteLength: number): AsyncIterable<Uint8Array>
}

type Operation = NonNullable<MessageInitShape<typeof WorkspaceTransferRequestSchema>['operation']>
type Result = WorkspaceTransferReply['result']
type Answer<Case> = Extract<Result, { case: Case }>['value']

/** `lane` is one for contents, which is closed with it. */
export function createHomeFiles(lane: Lane, canonicalHomeBinding: Uint8Array): HomeFiles {
  // Questions under way by their request id, so replies may come in another order than the
  // questions.
  const waiting = new Map<string, PromiseWithResolvers<Result>>()

  async function listen(): Promise<never> {
    for (;;) {
      const record = await lane.receive().catch(() => {
        throw new HomeRefusal(REFUSAL.closed)
      })
      // Checked before it is decoded. A record that fails here ends `listen`, and with it all
      // other reads on this lane.
      codec.validateHostedContentRecord(record, false)
      const { body } = fromBinary(HostedContentRecordSchema, record)
      if (body.case !== 'workspaceReply') throw new HomeRefusal(REFUSAL.invalid)
      const { requestId, result } = fromBinary(WorkspaceTransferReplySchema, body.value)
      codec.validateWorkspaceTransferReply(body.value, requestId!.value)
      // A reply to a question that is no longer noted, such as one whose sending has failed, is
      // dropped.
      waiting.get(requestId!.value)?.resolve(result)
      waiting.delete(requestId!.value)
    }
  }

  listen().catch((error: Error) => {
    lane.close()
    // Without this, whoever still waits for a reply would wait forever, as nobody reads the lane
    // any more.
    for (const { reject } of waiting.values()) reject(error)
    waiting.clear()
  })

  async function ask<Case extends Result['case']>(operation: Operation, expected: Case): Promise<Answer<Case>> {
    const requestId = { value: randomUUID() }
    const request = { schemaVersion: 1, requestId, canonicalHomeBinding, operation }
    const value = toBinary(WorkspaceTransferRequestSchema, create(WorkspaceTransferRequestSchema, request))
    const record = create(HostedContentRecordSchema, { schemaVersion: 1, body: { case: 'workspaceRequest', value } })
    const answer = Promise.withResolvers<Result>()
    // Noted before sending, because the reply may arrive before `sendRecord` has returned.
    waiting.set(requestId.value, answer)
    try {
      await sendRecord(lane, toBinary(HostedContentRecordSchema, record))
    } catch (error) {
      waiting.delete(requestId.value)
      throw error
    }
    const result = await answer.promise
    if (result.case === 'failure') throw new HomeRefusal(result.value.code)
    // The cast below relies on this: a reply of another kind must not pass as the expected one.
    if (result.case !== expected) throw new HomeRefusal(REFUSAL.invalid)
    return result.value as Answer<Case>
  }

  return {
    head: () => ask({ case: 'head', value: {} }, 'head'),

    async open(version) {
      const transferId = { value: randomUUID() }
      const source = { case: 'snapshot', value: version } as const
      const { byteLength: treeLength } = await ask({ case: 'openRead', value: { transferId, source } }, 'opened')
      // Checked before the first piece is asked for, since `tree` gathers all of them in memory.
      if (treeLength > MAX_TREE_BYTES) throw new HomeRefusal(REFUSAL.tooMuch)

      async function* pieces(filePath: string, byteLength: number): AsyncGenerator<Uint8Array> {
        // The offset moves by what has come. For 10 bytes, a first chunk of 6 makes the next
        // question start at 6, and 4 more end the loop. For a length of 0 nothing is asked.
        for (let offset = 0; offset < byteLength;) {
          const value = { transferId, filePath, offset: BigInt(offset) }
          const chunk = await ask({ case: 'read', value }, 'chunk')
          const isNext = chunk.filePath === filePath && chunk.offset === value.offset
          // An empty chunk would leave the offset where it is and ask the same question without
          // end.
          if (!isNext || chunk.content.length === 0) throw new HomeRefusal(REFUSAL.invalid)
          yield chunk.content
          offset += chunk.content.length
        }
      }

      return {
        pieces,
        async tree() {
          const tree = Buffer.concat(await Array.fromAsync(pieces('', Number(treeLength))))
          // The digest comes from the version that the caller has named, not from the reply, so
          // the home can't answer with another tree.
          codec.validateWorkspaceTree(tree, version.treeDigest!.value)
          return tree
        },
      }
    },

    close: () => lane.close(),
  }
}
