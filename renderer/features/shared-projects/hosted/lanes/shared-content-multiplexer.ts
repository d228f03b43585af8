/*
 * Shares one lane among several services: requests are wrapped in a content record of the
 * service's kind, and replies are handed to the channel that owns theirs. A loop started by the
 * constructor reads the lane, checks each record and gives it to a waiting reader or buffers it.
 * The first failure or close is stored, closes the lane and is what later calls throw. A channel
 * must be claimed before its first reply arrives, since a reply without an owner ends everything.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { type HostedContentRecord, HostedContentRecordSchema } from '@quillstead/agent-protocol/hosted_content'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { RecordPipe } from '../ports.ts'

export type SharedContentChannelName = 'workspace' | 'product' | 'files' | 'resource'
export type ContentCheck = Pick<HostedProjectCodec, 'validateHostedContentRecord'>

type BodyKind = NonNullable<HostedContentRecord['body']['case']>
type RequestKind = Extract<BodyKind, `${string}Request`>

const REQUESTS: Record<SharedContentChannelName, RequestKind> = {
  workspace: 'workspaceRequest',
  product: 'productRequest',
  files: 'fileQueryRequest',
  resource: 'deviceResourceRequest',
}
/**
 * Lists replies alone, so a request kind that comes from the home finds no owner and is refused.
 */
const OWNERS: Partial<Record<BodyKind, SharedContentChannelName>> = {
  workspaceReply: 'workspace',
  productReply: 'product',
  fileQueryReply: 'files',
  deviceResourceReply: 'resource',
}

/**
 * Both limits hold for all channels together, not for each.
 */
const MAX_BUFFERED = 64
const MAX_BUFFERED_BYTES = 1024 * 1024

interface ContentChannel {
  readonly buffered: Uint8Array[]
  reader?: PromiseWithResolvers<Uint8Array>
}

/** Lets four services use one lane, each as if it had a pipe of its own. When one closes its pipe, all of them end. */
export class SharedContentMultiplexer {
  readonly #end = Promise.withResolvers<void>()
  /** Resolves once everything is closed. */
  readonly stopped = this.#end.promise
  readonly #lane: RecordPipe
  readonly #codec: ContentCheck
  readonly #channels = new Map<SharedContentChannelName, ContentChannel>()
  #buffered = 0
  #bufferedBytes = 0
  #failure: Error | undefined

  constructor(lane: RecordPipe, codec: ContentCheck) {
    this.#lane = lane
    this.#codec = codec
    // Needs no handler: the loop catches its own errors and turns them into a close.
    void this.#readLane()
  }

  /** Each has one owner, for good. */
  channel(name: SharedContentChannelName): RecordPipe {
    if (this.#channels.has(name)) throw new Error('Shared content channel already has an owner')
    const channel: ContentChannel = { buffered: [] }
    this.#channels.set(name, channel)
    return {
      trySendRecord: (record) => {
        if (this.#failure) throw this.#failure
        return this.#lane.trySendRecord(contentRequest(REQUESTS[name], record, this.#codec))
      },
      receiveRecord: () => this.#receive(channel),
      close: () => this.close(),
    }
  }

  close(reason: Error = new Error('Shared content connection closed')): void {
    // Keeps the first reason. If closing the lane makes the read loop fail, that second close ends
    // here.
    if (this.#failure) return
    this.#failure = reason
    for (const { buffered, reader } of this.#channels.values()) {
      reader?.reject(reason)
      // Replies that nobody has taken are overwritten; those already handed out are left to their
      // readers.
      for (const record of buffered.splice(0)) record.fill(0)
    }
    this.#buffered = 0
    this.#bufferedBytes = 0
    this.#lane.close()
    this.#end.resolve()
  }

  async #receive(channel: ContentChannel): Promise<Uint8Array> {
    if (this.#failure) throw this.#failure
    if (channel.reader) throw new Error('Shared content channel already has a reader')
    // A waiting reader and a filled buffer don't occur together on one channel: this waits only
    // when nothing is buffered, and `#deliver` buffers only when nobody waits. That keeps the
    // replies in order.
    const record = channel.buffered.shift()
    if (record) {
      this.#buffered--
      this.#bufferedBytes -= record.length
      return record
    }
    channel.reader = Promise.withResolvers()
    return channel.reader.promise
  }

  async #readLane(): Promise<void> {
    try {
      for (;;) {
        const record = await this.#lane.receiveRecord()
        // A read that was under way during the close can still bring a record, which no channel
        // may get any more.
        if (this.#failure) {
          record.fill(0)
          return
        }
        this.#deliver(record)
      }
    } catch (error) {
      this.close(error instanceof Error ? error : new Error('Shared content read failed'))
    }
  }

  #deliver(record: Uint8Array): void {
    const { body } = decodeReply(HostedContentRecordSchema, record)
    const owner = body.case && OWNERS[body.case]
    if (!owner) throw new Error('Invalid shared content direction')
    // The flag gives the direction: false for what the home sends, true for what `contentRequest`
    // builds.
    this.#codec.validateHostedContentRecord(record, false)
    const channel = this.#channels.get(owner)
    if (!channel) throw new Error('Shared reply has no channel owner')
    const reply = body.value!
    if (channel.reader) {
      channel.reader.resolve(reply)
      // Without this, the next receive would be refused as a second reader.
      channel.reader = undefined
      return
    }
    // A reply can't be skipped without breaking its service, so a full buffer ends all of them.
    // Exactly 1,048,576 bytes still fit.
    if (this.#buffered >= MAX_BUFFERED || this.#bufferedBytes + reply.length > MAX_BUFFERED_BYTES) {
      throw new Error('Shared content receiver is too slow')
    }
    channel.buffered.push(reply)
    this.#buffered++
    this.#bufferedBytes += reply.length
  }
}

/** The record in which a request travels. Throws unless the home would understand it. */
export function contentRequest(kind: RequestKind, request: Uint8Array, codec: ContentCheck): Uint8Array {
  const record = toBinary(
    HostedContentRecordSchema,
    create(HostedContentRecordSchema, { schemaVersion: 1, body: { case: kind, value: request } }),
  )
  codec.validateHostedContentRecord(record, true)
  return record
}
