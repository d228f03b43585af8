/*
 * Lets members query the files of a project by running the owner's own queries for them. A query
 * is first checked to concern the project, then run in the owner's name, and its answer is held as
 * a transfer with a known length and hash. Members then read it by offset and close it when done.
 * Failures are sent as results under the same request id, and closing the whole gives up all
 * transfers still held.
 */
import { createHash } from 'node:crypto'
import { create, type DescMessage, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { type Actor, ActorSchema } from '@quillstead/agent-protocol/common'
import {
  FileQueryFailureCode,
  InspectFileResponseSchema,
  OpenFileQueryResponseSchema,
  QueryFilesResponseSchema,
  ReadFileQueryResponseSchema,
} from '@quillstead/agent-protocol/file_query'
import {
  HostedFileQueryReplySchema,
  type HostedFileQueryRequest,
  HostedFileQueryRequestSchema,
} from '@quillstead/agent-protocol/hosted_file_query'
import type { ContentChunk } from '@quillstead/agent-protocol/runtime'
import { FileRefusal, notFound } from '../../../files/found-file.ts'
import type { DeviceHandlers } from '../../../handlers.ts'
import { HomeRefusal } from '../../contract.ts'
import { type Pieces, piecesOfBytes, piecesOfStream } from './pieces.ts'
import type { Visit } from './visit.ts'

/** The owner's own file queries, over the files of a project alone. */
export type FileQueries = Required<
  Pick<DeviceHandlers, 'queryFiles' | 'inspectFile' | 'readFileQuery' | 'openFileQuery' | 'readFileContent'>
>

export interface FileAnswers {
  /** Rejects for what isn't a query. */
  answer(record: Uint8Array): Promise<Uint8Array>
  close(): void
}

type Operation = HostedFileQueryRequest['operation']
/**
 * The operations that begin a transfer. The other cases concern one that is there already, or are
 * no query at all.
 */
type Query = Exclude<Operation, { case: undefined } | { case: 'chunkOffset' } | { case: 'close' }>
type Result = NonNullable<MessageInitShape<typeof HostedFileQueryReplySchema>['result']>

interface Found {
  pieces: Pieces
  sha256: Uint8Array
}

/**
 * There are no pieces while the query still runs; until then, aborting its life is the only way to
 * stop it.
 */
interface Transfer {
  life: AbortController
  pieces?: Pieces
}

/** Pages have 16 queries at once. */
const MAX_TRANSFERS = 32

/** Each query is a transfer: its answer is read in pieces. */
export function createFileAnswers(
  visit: Visit,
  queries: FileQueries,
  onUnexpected?: (error: unknown) => void,
): FileAnswers {
  const { project, store } = visit.home
  const transfers = new Map<string, Transfer>()
  // Made from the project, never from a request, since the queries run with whatever this actor
  // may see.
  const owner = create(ActorSchema, {
    tenantId: { value: project.tenant },
    principalId: { value: project.principal },
  })

  function find(query: Query, signal: AbortSignal): Promise<Found> {
    // Must come before any query: they run as the owner, so this check is what keeps a member
    // within the project.
    requireShared(query.value)
    const call = { signal, idempotencyKey: '' }
    switch (query.case) {
      case 'list':
        return described(QueryFilesResponseSchema, queries.queryFiles(by(owner, query.value), call))
      case 'inspect':
        return described(InspectFileResponseSchema, queries.inspectFile(by(owner, query.value), call))
      case 'read':
        return described(ReadFileQueryResponseSchema, queries.readFileQuery(by(owner, query.value), call))
      case 'open':
        return described(OpenFileQueryResponseSchema, queries.openFileQuery(by(owner, query.value), call))
      case 'content':
        return contentOf(queries.readFileContent(by(owner, query.value), call) as AsyncIterable<ContentChunk>)
    }
  }

  function requireShared({ conversationId, workspaceId }: Query['value']): void {
    // If a conversation is named, it alone decides, and the workspace is looked at only without
    // one. A query that names neither is denied.
    const isShared = conversationId
      ? store.hasConversation(conversationId.value)
      : workspaceId?.value === project.workspace
    if (!isShared) throw new FileRefusal(FileQueryFailureCode.DENIED, 'This is not a part of the project')
  }

  async function open(transferId: string, query: Query): Promise<Result> {
    if (transfers.has(transferId) || transfers.size >= MAX_TRANSFERS) {
      throw new FileRefusal(FileQueryFailureCode.INVALID_QUERY, 'Too many files are being read')
    }
    const transfer: Transfer = { life: new AbortController() }
    // Entered before the query is awaited, so that a second query with the same id is refused
    // meanwhile and a close can find and abort this one.
    transfers.set(transferId, transfer)
    try {
      const { pieces, sha256 } = await find(query, transfer.life.signal)
      transfer.pieces = pieces
      // Whoever has given up meanwhile closes it no more.
      if (transfer.life.signal.aborted) pieces.close()
      const byteLength = BigInt(pieces.byteLength)
      return { case: 'opened', value: { transferId: { value: transferId }, byteLength, sha256: { value: sha256 } } }
    } catch (error) {
      // A query that failed frees its place, and its id can be used again.
      transfers.delete(transferId)
      throw error
    }
  }

  // Safe to call for an id that isn't there, and while the query is still running: the signal is
  // aborted then, and open closes the pieces if they still arrive.
  function close(transferId: string): void {
    const transfer = transfers.get(transferId)
    transfers.delete(transferId)
    transfer?.life.abort()
    transfer?.pieces?.close()
  }

  async function resultOf(transferId: { value: string }, operation: Operation): Promise<Result> {
    visit.require()
    switch (operation.case) {
      case undefined:
        throw notFound()
      case 'close':
        close(transferId.value)
        // A chunk without offset or content confirms the close, also when there was nothing to
        // close.
        return { case: 'chunk', value: { transferId } }
      case 'chunkOffset': {
        const pieces = transfers.get(transferId.value)?.pieces
        // Covers an unknown id, a closed transfer and one whose query hasn't answered yet.
        if (!pieces) throw notFound()
        const offset = operation.value
        return { case: 'chunk', value: { transferId, offset, content: await pieces.read(offset) } }
      }
      default:
        return open(transferId.value, operation)
    }
  }

  return {
    async answer(record) {
      const { requestId, transferId, operation } = fromBinary(HostedFileQueryRequestSchema, record)
      // As resultOf is async, what visit.require throws lands here too. Only a record that can't
      // be decoded rejects.
      const result = await resultOf(transferId!, operation).catch((error: unknown): Result => {
        const value = failureOf(error, onUnexpected)
        return { case: 'failure', value }
      })
      return toBinary(
        HostedFileQueryReplySchema,
        create(HostedFileQueryReplySchema, { schemaVersion: 1, requestId, result }),
      )
    },

    close() {
      // Each close removes its entry from the map being walked, which a Map allows.
      for (const id of transfers.keys()) close(id)
    },
  }
}

/** What the owner's queries check of an actor is known by now. */
function by<Request extends Query['value']>(actor: Actor, request: Request): Request {
  // The actor comes last, so it replaces any that the request brought along.
  return { ...request, actor }
}

/**
 * The shape shared by the answers of the four queries that aren't streams, so that one function
 * can serve them.
 */
interface Described {
  result: { case: string; value: Record<string, unknown> }
}

/** Members read the whole answer, as they read that of their own device. */
async function described(schema: DescMessage, answer: unknown): Promise<Found> {
  const { result } = (await answer) as Described
  // A failure is thrown rather than encoded, so that open drops the transfer and the member gets
  // it as a result.
  if (result.case === 'failure') {
    const { code, message } = result.value as { code: ConstructorParameters<typeof FileRefusal>[0]; message: string }
    throw new FileRefusal(code, message)
  }
  // Length and hash are taken from these very bytes, so they match what is read piece by piece.
  const bytes = toBinary(schema, create(schema, { result }))
  return { pieces: piecesOfBytes(bytes), sha256: createHash('sha256').update(bytes).digest() }
}

/** The first chunk tells of the whole content. */
async function contentOf(chunks: AsyncIterable<ContentChunk>): Promise<Found> {
  // Stepped by hand, because the length and hash in the first chunk are needed before the rest is
  // read. A stream without any chunk counts as not found.
  const source = chunks[Symbol.asyncIterator]()
  const first = await source.next()
  if (first.done) throw notFound()
  const { contentRef, data } = first.value
  const { byteLength, sha256 } = contentRef!
  // Gives the chunk already taken first, then the rest. When reading stops part way, the finally
  // ends the source as well.
  async function* all(): AsyncGenerator<Uint8Array> {
    try {
      yield data
      for (let next = await source.next(); !next.done; next = await source.next()) yield next.value.data
    } finally {
      await source.return?.()
    }
  }
  return { pieces: piecesOfStream(Number(byteLength), all), sha256: sha256!.value }
}

/**
 * Only a file's own refusal is told in its words. A refusal of the home gets a fixed text, and
 * anything else is reported to the home while the member learns just that the file is unavailable.
 */
function failureOf(error: unknown, onUnexpected?: (error: unknown) => void) {
  if (error instanceof FileRefusal) return { code: error.reason, message: error.message }
  if (error instanceof HomeRefusal) return { code: FileQueryFailureCode.DENIED, message: 'This is not possible here' }
  onUnexpected?.(error)
  return { code: FileQueryFailureCode.UNAVAILABLE, message: 'This file can’t be read right now' }
}
