/*
 * Plays the owner's device in memory, with real protocol messages but no process behind it. Each
 * request is recorded, moves the phase if its action has an entry in the table, and gets an answer
 * built from the sample files and conversation titles. That answer passes through tamper before it
 * becomes a message, so a test can alter or fail any of them. The operation, the phase and the
 * paths left out carry over from one request to the next.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeStrict } from '@quillstead/agent-protocol/codec'
import {
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import {
  type LocalHostedSharingReply,
  LocalHostedSharingReplySchema,
  type LocalHostedSharingRequest,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import type { ProductConversationCatalogSummaryV2 } from '@quillstead/types/conversation-catalog'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { bytesOf, digestOf, type SampleFiles, sampleVersion } from '../hosted/files/workspace.fixture.ts'
import type { SharingDevice } from './sharing-device.ts'

/**
 * Leaves out the finished message type, so that answers can be plain objects and tests can spread
 * and change them.
 */
type Reply = Exclude<MessageInitShape<typeof LocalHostedSharingReplySchema>, { $typeName: string }>
type Action = LocalHostedSharingRequest['action']

export const SAMPLE_WORKSPACE = SAMPLE_SCOPE.workspaceId.value
/**
 * Actions without an entry, such as reads, leave the phase as it is.
 */
const NEXT_PHASE: Partial<Record<NonNullable<Action['case']>, number>> = {
  prepare: 2,
  review: 3,
  confirm: 5,
  recover: 5,
  cancel: 6,
  stop: 7,
}

/** The device of an owner, with two conversations. It shares at once whatever it is asked to. For tests and pictures. */
export class SampleSharingDevice implements SharingDevice {
  phase: number
  pendingRuns = 0
  operationId = id(31)
  readonly asked: Action['case'][] = []
  readonly commands: string[] = []
  residentState = 3
  /** Sees each answer first, and may fail instead. */
  tamper: (reply: Reply, action: Action) => Reply = (reply) => reply
  /**
   * Position decides the id: the first title gets id(41), the second id(42). The catalog, the
   * review and the history all count this way, so their ids agree.
   */
  conversations = ['Programme and opening hours', 'Street signs and map']
  readonly #files: SampleFiles
  #leftOut = ['.env', 'node_modules']

  constructor(files: SampleFiles, phase = 1) {
    this.#files = files
    this.phase = phase
  }

  readonly ready = () => Promise.resolve()
  readonly loadCodec = () => Promise.resolve(hostedProjectCodec)

  readonly invoke = (async (command: string) => {
    this.commands.push(command)
    const isConfigured = command === 'agent_runtime_hosted_configure'
    // The configure command reports enabled even if residentState isn't 3, but the state it
    // returns stays unchanged.
    const enabled = isConfigured || this.residentState === 3
    return { enabled, state: this.residentState, preferenceRevision: 4n }
  }) as unknown as SharingDevice['invoke']

  readonly listConversations: SharingDevice['listConversations'] = async ({ lifecycle }) => {
    // Any lifecycle other than active gets an empty list.
    const titles = lifecycle === 'active' ? this.conversations : []
    const rows = titles.map((title, index) => ({ conversation_id: id(41 + index).value, title }))
    return {
      schema_version: 'quillstead.product.agent.v1',
      snapshot_position: '1',
      conversations: rows as ProductConversationCatalogSummaryV2[],
    }
  }

  readonly send = async ({ operationId, action }: LocalHostedSharingRequest): Promise<LocalHostedSharingReply> => {
    this.asked.push(action.case)
    // The answer is built first, so the phase has already moved even when tamper throws.
    const reply = this.tamper(this.#answer(operationId, action), action)
    return create(LocalHostedSharingReplySchema, reply)
  }

  #answer(operationId: { value: string } | undefined, action: Action): Reply {
    // Takes over the id that the caller chose. Later answers repeat it, whatever id their request
    // carries.
    if (action.case === 'prepare') this.operationId = operationId!
    if (action.case === 'review') {
      const { excludedPaths, includedDefaultPaths } = action.value
      const defaults = ['.env', 'node_modules'].filter((path) => !includedDefaultPaths.includes(path))
      // Including .env again and excluding drafts leaves node_modules and drafts. The set drops a
      // default path that was also excluded by hand.
      this.#leftOut = [...new Set([...defaults, ...excludedPaths])]
    }
    this.phase = NEXT_PHASE[action.case!] ?? this.phase
    // Built anew for each request but from the same files and number, so the snapshot of a piece
    // matches that of the archive.
    const { tree, snapshot } = sampleVersion(this.#files, 3n)
    const { phase, pendingRuns } = this
    const workspaceId = SAMPLE_SCOPE.workspaceId
    // Present from phase 3 on, except in phase 6. It is made from the paths left out, so another
    // choice gives another digest.
    const reviewDigest = phase >= 3 && phase !== 6 ? { value: digestOf(this.#leftOut.join()) } : undefined
    const status = { workspaceId, operationId: this.operationId, phase, scope: SAMPLE_SCOPE, reviewDigest, pendingRuns }
    // In phase 1 every action gets this bare status, with no operation, so opening an archive then
    // fails.
    if (phase === 1) return { status: { workspaceId, phase } }
    if (action.case === 'review' || action.case === 'getReview') {
      const conversations = this.conversations.map((title, index) => ({ conversationId: id(41 + index), title }))
      const content = Array.from({ length: 57 }, () => ({}))
      const listed = { operationId: this.operationId, scope: SAMPLE_SCOPE, conversations, content }
      return { status, disclosure: { ...listed, excludedPaths: this.#leftOut }, fileTree: tree }
    }
    const canonicalHomeBinding = sampleBinding()
    if (action.case === 'getArchive') return { status, archive: { canonicalHomeBinding, snapshot, tree } }
    if (action.case === 'readArchiveFile') {
      const { relativePath, offset } = action.value
      const bytes = bytesOf(this.#files[relativePath]!)
      // Slice stops at the end of the file, which makes the last piece shorter, and it copies, so
      // wiping a piece leaves the source alone.
      const data = bytes.slice(Number(offset), Number(offset) + WORKSPACE_CHUNK_BYTES)
      return { status, archiveFile: { operationId: this.operationId, snapshot, relativePath, offset, data } }
    }
    if (action.case === 'readArchiveHistory') {
      const reply = this.#answerHistory(action.value.request)
      return { status, archiveHistory: { operationId: this.operationId, canonicalHomeBinding, reply } }
    }
    return { status }
  }

  #answerHistory(request: Uint8Array): Uint8Array {
    // The id must go back unchanged, as the channel validates the reply against it. Cursor and
    // limit are ignored, and every conversation comes at once.
    const { requestId } = decodeStrict(HostedProductRequestSchema, request)
    const conversations = this.conversations.map((title, index) => {
      const conversationId = id(41 + index)
      // The reader compares this epoch with the one in the home binding and refuses the page if
      // they differ.
      return { conversationId, title, head: { conversationId, homeEpoch: 1n, afterConversationSeq: 1n } }
    })
    const result = { case: 'catalog' as const, value: { conversations } }
    return toBinary(HostedProductReplySchema, create(HostedProductReplySchema, { requestId, result }))
  }
}
