/*
 * Lists and reads what other members' devices lend to this project, by sending questions over one
 * channel to the home. `sources` finds the devices, `catalog` finds what one of them lends, and
 * `list` and `read` take an entry from there. All of them pass through `#ask`, which checks before
 * and after the wait that the project is still current. Answers are compared with the question,
 * and one that does not fit closes the channel for every later request, while a plain refusal
 * rejects only its own.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeReply, sameEncoding } from '@quillstead/agent-protocol/codec'
import { type ProjectWorkspaceScope, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import type { HostedDeviceResourceFacts } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  HostedDeviceResourceFailureCode,
  type HostedDeviceResourcePeerReply,
  type HostedDeviceResourcePeerRequestSchema,
  type HostedDeviceResourceReply,
  HostedDeviceResourceReplySchema,
  HostedDeviceResourceRequestSchema,
  type HostedDeviceResourceSource,
  type HostedDeviceResourceSources,
  type LentDeviceResource,
  type LentDirectory,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import type { RecordPipe } from '../ports.ts'
import { type ContentCheck, contentRequest } from '../lanes/shared-content-multiplexer.ts'
import { DeviceResourceError } from '../shared-errors.ts'
import { SharedRequestChannel } from '../lanes/shared-request-channel.ts'

/** Something that a member's device lends to the project. */
export interface SharedDeviceResource {
  /**
   * Kept beside the facts because `list` and `read` need its session id to reach the right device.
   */
  source: HostedDeviceResourceSource
  facts: HostedDeviceResourceFacts
  displayName: string
}

export interface SharedDeviceResourcePage {
  resources: SharedDeviceResource[]
  /** Behind which grant the next page begins. */
  next?: string
}

type PeerOperation = NonNullable<MessageInitShape<typeof HostedDeviceResourcePeerRequestSchema>['operation']>
type PeerResult = HostedDeviceResourcePeerReply['result']
type Reply = HostedDeviceResourceReply['result']
/**
 * What a successful request gives. Failures are left out, as the channel turns them into errors.
 */
type Result = Exclude<Reply, { case: undefined } | { case: 'failure' }>
/**
 * The home answers 'sources' itself, while 'call' wraps an operation for the device behind
 * `peerSessionId`.
 */
type Question = { case: 'sources'; after: string } | { case: 'call'; peerSessionId: string; operation: PeerOperation }

/**
 * The most entries asked for in one listing. A caller goes on by passing a name as `after`.
 */
const DIRECTORY_PAGE = 128

/** Reads what members' devices lend to the project. The home passes each question on to the device. */
export class SharedDeviceResources {
  readonly #channel: SharedRequestChannel<Question, Reply, Result>
  readonly #scope: ProjectWorkspaceScope
  readonly #ensureCurrent: () => void

  constructor(pipe: RecordPipe, codec: ContentCheck, scope: ProjectWorkspaceScope, ensureCurrent: () => void) {
    this.#channel = openChannel(pipe, codec)
    this.#scope = scope
    this.#ensureCurrent = ensureCurrent
  }

  /** The devices that lend something and are there, in the order of their sessions. */
  async sources(after = ''): Promise<HostedDeviceResourceSources> {
    const result = await this.#ask({ case: 'sources', after })
    if (result.case !== 'sources') return this.#invalid()
    // Only sessions behind `after` are accepted, so a repeated or earlier one counts as an invalid
    // reply: after 'p2', 'p1' and 'p2' fail and 'p3' passes.
    if (result.value.sources.some(({ peerSessionId }) => peerSessionId <= after)) return this.#invalid()
    return result.value
  }

  /**
   * Returns the device's inner result without looking at its case, so each caller has to check
   * that it got the kind it asked for.
   */
  async call({ peerSessionId }: HostedDeviceResourceSource, operation: PeerOperation): Promise<PeerResult> {
    const result = await this.#ask({ case: 'call', peerSessionId, operation })
    return result.case === 'response' ? result.value.result : this.#invalid()
  }

  /** What one device lends. */
  async catalog(source: HostedDeviceResourceSource, after?: string): Promise<SharedDeviceResourcePage> {
    const value = { after: after === undefined ? undefined : { value: after } }
    const result = await this.call(source, { case: 'catalog', value })
    if (result.case !== 'catalog') return this.#invalid()
    const next = result.value.nextAfter?.value
    // Without `after` everything passes. Otherwise ids are compared as strings: after 'g3', 'g4'
    // passes and 'g3' does not. Only the distance from `after` is checked, not the order of the
    // entries among themselves.
    const isBehind = (grantId: string | undefined) => after === undefined || (grantId !== undefined && grantId > after)
    // A single entry that belongs to another device or project refuses the whole page and closes
    // the channel, rather than being left out.
    const resources = result.value.entries.map((entry) => this.#resource(source, entry))
    const isOrdered = resources.every(({ facts }) => isBehind(facts.grantId?.value))
    // The start of the next page must also lie behind `after`, so that following the pages always
    // moves forward.
    if (!isOrdered || (next !== undefined && !isBehind(next))) return this.#invalid()
    return { resources, next }
  }

  async list(resource: SharedDeviceResource, relativePath = '', after = ''): Promise<LentDirectory> {
    const value = { ...grantOf(resource), relativePath, after, limit: DIRECTORY_PAGE }
    const result = await this.call(resource.source, { case: 'list', value })
    // Names at or before `after` would repeat entries the caller already has, so they make the
    // reply invalid.
    if (result.case !== 'directory' || result.value.entries.some(({ name }) => name <= after)) return this.#invalid()
    return result.value
  }

  /**
   * The piece may be shorter than `maxBytes`, so a caller must advance by the length it received
   * and not by the length it asked for.
   */
  async read(
    resource: SharedDeviceResource,
    relativePath = '',
    offset = 0n,
    maxBytes = WORKSPACE_CHUNK_BYTES,
  ): Promise<Uint8Array> {
    const value = { ...grantOf(resource), relativePath, offset, maxBytes }
    const result = await this.call(resource.source, { case: 'read', value })
    // The offset is compared so that bytes from another place in the file are not taken for those
    // asked for.
    if (result.case !== 'chunk' || result.value.offset !== offset) return this.#invalid()
    return result.value.content.length <= maxBytes ? result.value.content : this.#invalid()
  }

  close(reason?: Error): void {
    this.#channel.close(reason)
  }

  /**
   * The entry must name the same device and owner as the source that was asked, and its
   * beneficiary must equal this project's scope in its encoded form. Resource and grant id must be
   * present too, since `grantOf` sends the grant id and the resource's digest with later requests.
   */
  #resource(source: HostedDeviceResourceSource, { facts, displayName }: LentDeviceResource): SharedDeviceResource {
    const isTheirs =
      facts?.resource?.deviceId?.value === source.deviceId?.value &&
      facts?.resource?.ownerPrincipalId?.value === source.ownerPrincipalId?.value
    const isOurs = facts?.beneficiary && sameEncoding(ProjectWorkspaceScopeSchema, facts.beneficiary, this.#scope)
    return facts?.resource && facts.grantId && isTheirs && isOurs ? { source, facts, displayName } : this.#invalid()
  }

  async #ask(question: Question): Promise<Result> {
    this.#ensureCurrent()
    const result = await this.#channel.request(question)
    // The project may have changed during the wait. The answer is then dropped, even if it was a
    // good one.
    this.#ensureCurrent()
    return result
  }

  /**
   * Closes the channel before it throws, so other callers can no longer use a connection that gave
   * a wrong answer. The return type `never` lets callers write it where a value is expected.
   */
  #invalid(): never {
    const error = new DeviceResourceError(HostedDeviceResourceFailureCode.INVALID_REPLY)
    this.#channel.close(error)
    throw error
  }
}

function openChannel(pipe: RecordPipe, codec: ContentCheck): SharedRequestChannel<Question, Reply, Result> {
  return new SharedRequestChannel(pipe, {
    encode(id, question) {
      const requestId = { value: id }
      const request = { schemaVersion: 1, requestId, operation: operationOf(question, requestId) }
      return toBinary(HostedDeviceResourceRequestSchema, create(HostedDeviceResourceRequestSchema, request))
    },
    // The return value is discarded, so this check can refuse a record only by throwing.
    check: (record) => void contentRequest('deviceResourceRequest', record, codec),
    // The multiplexer has checked the record with the one around it.
    decode(record) {
      // The id is what ties a reply to its question, so a reply without one can't be handed to any
      // caller and counts as invalid.
      const { requestId, result } = decodeReply(HostedDeviceResourceReplySchema, record)
      if (!requestId) throw new DeviceResourceError(HostedDeviceResourceFailureCode.INVALID_REPLY)
      return { id: requestId.value, result }
    },
    // A failure can come from two levels: from the home as the reply itself, or from the device
    // inside a 'response'. Both become the same kind of error. Anything else gives undefined,
    // which means that the request did not fail.
    failure(reply) {
      const result = reply.case === 'response' ? reply.value.result : reply
      return result.case === 'failure' ? new DeviceResourceError(result.value.code) : undefined
    },
    capacity: () => new DeviceResourceError(HostedDeviceResourceFailureCode.LIMIT_REACHED),
    detachedReadCancellation: false,
  })
}

type ResourceOperation = MessageInitShape<typeof HostedDeviceResourceRequestSchema>['operation']

/**
 * A call carries the same request id twice, in the outer request to the home and in the inner one
 * for the device.
 */
function operationOf(question: Question, requestId: { value: string }): ResourceOperation {
  if (question.case === 'sources') return { case: 'sources', value: { afterPeerSessionId: question.after } }
  const { peerSessionId, operation } = question
  return { case: 'call', value: { peerSessionId, request: { schemaVersion: 1, requestId, operation } } }
}

/**
 * The binding digest goes along with the grant id, so each request names the exact binding the
 * catalog showed and not just the grant.
 */
function grantOf({ facts }: SharedDeviceResource) {
  return { grantId: facts.grantId, bindingDigest: facts.resource?.bindingDigest }
}
