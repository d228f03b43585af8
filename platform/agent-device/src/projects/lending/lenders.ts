/*
 * Lets a home put questions to members' devices and checks what comes back. Each opened lane
 * becomes a lender with two queues, the questions going out and the promises waiting for answers,
 * which are matched by order alone. A first question for the catalog tells which device is at the
 * other end, and until then the lender isn't listed. Requests that reach the home are either
 * answered from the list of lenders or passed on to one of them. Silence or an answer too many
 * closes the lane, because the order could no longer be relied on.
 */
import { randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { DeviceResourceKind, type HostedDeviceResourceFacts } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  HostedDeviceResourceFailureCode as Failure,
  type HostedDeviceResourcePeerReply,
  HostedDeviceResourcePeerReplySchema,
  type HostedDeviceResourcePeerRequest,
  HostedDeviceResourcePeerRequestSchema,
  HostedDeviceResourceSourcesSchema,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { MAX_REQUEST_BYTES } from '@quillstead/types/shared-project-limits'
import type { SharedProjectRow } from '../../ledger/tables/shared-projects.ts'
import { type HomeParts, HomeRefusal, type Lane, REFUSAL } from '../contract.ts'
import { createWaitingRecords } from '../relay/waiting-records.ts'

/** The devices of members that lend something to the projects of this home. Each has a lane on which it answers. */
export interface Lenders {
  /** Questions come out of it, and the answers go in, in the same order. */
  open(project: Pick<SharedProjectRow, 'id' | 'scope'>, principalId: string): Lane
  /** Those that are connected now. */
  of(projectId: string): readonly Lender[]
  resources: Required<HomeParts>['resources']
}

/** One device with one lane. */
export interface Lender {
  /**
   * New for each lane, so a device that connects again has another one. Members know it as
   * `peerSessionId`.
   */
  readonly id: string
  readonly projectId: string
  readonly principalId: string
  /** Known once it has told what it lends. */
  deviceId?: string
  /** Refuses by a `HomeRefusal`. */
  ask(operation: PeerOperation): Promise<PeerResult>
}

type PeerOperation = HostedDeviceResourcePeerRequest['operation']
type PeerResult = HostedDeviceResourcePeerReply['result']

/** Pages give a question up after 30 s, and their whole connection with it. */
const MAX_ANSWER_MS = 20_000
/**
 * Questions without an answer on one lane; with 32 of them open, the next is refused at once.
 */
const MAX_WAITING = 32
const SOURCES_PAGE = 64
/** Leaves room for what goes around an answer. */
const MAX_ANSWER_BYTES = MAX_REQUEST_BYTES - 256

export function createLenders(maxAnswerMs = MAX_ANSWER_MS): Lenders {
  const lenders = new Map<string, Lender>()

  function open({ id: projectId, scope }: Pick<SharedProjectRow, 'id' | 'scope'>, principalId: string): Lane {
    const id = randomUUID()
    const questions = createWaitingRecords()
    // Oldest first. The first entry belongs to the next record that the device sends.
    const waiting: PromiseWithResolvers<Uint8Array>[] = []

    // The lender leaves the map first, so that later sends are refused and nobody finds it.
    // Emptying `waiting` by `splice` means that a second call has no promise left to reject.
    function close(): void {
      lenders.delete(id)
      questions.end()
      for (const { reject } of waiting.splice(0)) reject(new HomeRefusal(REFUSAL.notAvailable))
    }

    async function ask(operation: PeerOperation): Promise<PeerResult> {
      if (waiting.length >= MAX_WAITING) throw new HomeRefusal(Failure.LIMIT_REACHED)
      const request = create(HostedDeviceResourcePeerRequestSchema, {
        schemaVersion: 1,
        requestId: { value: randomUUID() },
        operation,
      })
      const answer = Promise.withResolvers<Uint8Array>()
      // Queued together with its question and with no `await` in between, so both queues keep the
      // same order when several questions are asked at once.
      waiting.push(answer)
      questions.add(toBinary(HostedDeviceResourcePeerRequestSchema, request))
      // Later answers could not be told from the one that is missing.
      const patience = setTimeout(close, maxAnswerMs)
      try {
        // A bad answer refuses this one question and leaves the lane open, since the order still
        // holds. `lender.deviceId` is read only once the answer is there.
        return readAnswer(await answer.promise, operation, { scope, principalId, deviceId: lender.deviceId })
      } finally {
        // Also needed after a refusal; a timer left running would close a lane that works.
        clearTimeout(patience)
      }
    }

    const lender: Lender = { id, projectId, principalId, ask }
    // `ask` reads `lender`, so the first question can be put only after it exists. If that
    // question fails in whatever way, the lane is closed.
    lenders.set(id, lender)
    // Whoever says nothing is no source.
    ask(WHOLE_CATALOG).then((result) => {
      // An empty catalog leaves `deviceId` undefined: the lane stays open, but the lender is not
      // listed as a source.
      const first = result.case === 'catalog' ? result.value.entries[0] : undefined
      lender.deviceId = first?.facts?.resource?.deviceId?.value
    }, close)

    return {
      send(record) {
        if (!lenders.has(id)) throw new HomeRefusal(REFUSAL.closed)
        // The record goes to the oldest question without a look at any id. A record that nobody
        // waits for shows that the two sides are out of step, which ends the lane.
        const answer = waiting.shift()
        if (answer) answer.resolve(record)
        else close()
        return true
      },
      receive: questions.next,
      close,
    }
  }

  function lendersOf(projectId: string): Lender[] {
    return [...lenders.values()].filter((lender) => lender.projectId === projectId && lender.deviceId !== undefined)
  }

  function sourcesOf(projectId: string, after: string) {
    // Filter and sort compare ids in the same way, and paging rests on that. With 70 lenders the
    // first page has 64 and names the 64th id; the next call takes the ids above it and gets the
    // other 6.
    const found = lendersOf(projectId)
      .filter(({ id }) => id > after)
      .sort((one, other) => (one.id < other.id ? -1 : 1))
    const page = found.slice(0, SOURCES_PAGE)
    return create(HostedDeviceResourceSourcesSchema, {
      sources: page.map(({ id, deviceId, principalId }) => ({
        peerSessionId: id,
        deviceId: { value: deviceId! },
        ownerPrincipalId: { value: principalId },
      })),
      nextAfterPeerSessionId: found.length > page.length ? page.at(-1)!.id : '',
    })
  }

  return {
    open,
    of: lendersOf,
    resources: ({ projectId }) => ({
      async answer({ case: name, value }) {
        if (name === 'sources') return { case: 'sources', value: sourcesOf(projectId, value.afterPeerSessionId) }
        if (name !== 'call' || !value.request) throw new HomeRefusal(REFUSAL.invalid)
        const lender = lenders.get(value.peerSessionId)
        // An unknown session and one of another project get the same refusal, so a caller can't
        // tell whether the latter exists.
        if (lender?.projectId !== projectId) throw new HomeRefusal(REFUSAL.notAvailable)
        const result = await lender.ask(value.request.operation)
        return { case: 'response', value: create(HostedDeviceResourcePeerReplySchema, { result }) }
      },
      // The lanes belong to the lending devices and outlast whoever was asking, so there is
      // nothing to let go of.
      close() {},
    }),
  }
}

/**
 * Passed through `create` so that the operation is a complete message; each `ask` puts its own
 * request id around it.
 */
const WHOLE_CATALOG = create(HostedDeviceResourcePeerRequestSchema, {
  operation: { case: 'catalog', value: {} },
}).operation

interface Expected {
  /** The encoded scope of the project. */
  scope: Uint8Array
  principalId: string
  /**
   * Undefined while the first catalog is being read.
   */
  deviceId: string | undefined
}

/** A page that gets something it hasn't asked for ends its connection, so a lender's answers are looked at here. */
function readAnswer(record: Uint8Array, operation: PeerOperation, expected: Expected): PeerResult {
  // The length is looked at before decoding, so an oversized record costs no parsing.
  const result = record.length <= MAX_ANSWER_BYTES ? resultIn(record) : undefined
  if (!result) throw new HomeRefusal(Failure.INVALID_REPLY)
  // A failure without a code, which is 0, is reported as an invalid reply.
  if (result.case === 'failure') throw new HomeRefusal(result.value.code || Failure.INVALID_REPLY)
  if (!fits(result, operation, expected)) throw new HomeRefusal(Failure.INVALID_REPLY)
  return result
}

function resultIn(record: Uint8Array): PeerResult | undefined {
  try {
    return decodeStrict(HostedDeviceResourcePeerReplySchema, record).result
  } catch {
    // Bytes that can't be decoded end in the same refusal as an answer that doesn't fit.
    return undefined
  }
}

function fits(result: PeerResult, asked: PeerOperation, expected: Expected): boolean {
  if (asked.case === 'catalog' && result.case === 'catalog') {
    const { entries, nextAfter } = result.value
    const after = asked.value.after?.value ?? ''
    // Has to come before the order check, which reads `grantId` with `!` and relies on this having
    // found it in each entry.
    const areTheirs = entries.every(({ facts }) => facts && isTheirs(facts, expected))
    // Putting `after` in front makes the first entry lie beyond it too. After "b", the ids "c",
    // "d" pass, while "b", "c" or "c", "c" fail. A cursor must also move on, or paging could go
    // round in circles.
    return (
      areTheirs &&
      areRising([after, ...entries.map(({ facts }) => facts!.grantId!.value)]) &&
      (!nextAfter || nextAfter.value > after)
    )
  }
  if (asked.case === 'list' && result.case === 'directory') {
    return areRising([asked.value.after, ...result.value.entries.map(({ name }) => name)])
  }
  // An answer of another kind than the question ends here. A chunk may be shorter than asked for,
  // but not longer, and must start at the same offset.
  if (asked.case !== 'read' || result.case !== 'chunk') return false
  return result.value.offset === asked.value.offset && result.value.content.length <= asked.value.maxBytes
}

function isTheirs({ beneficiary, resource, grantId }: HostedDeviceResourceFacts, expected: Expected): boolean {
  // As long as no device is known, the default compares the entry's device with itself, so any is
  // accepted. Afterwards each entry must name the known one.
  const { scope, principalId, deviceId = resource?.deviceId?.value } = expected
  return Boolean(
    grantId &&
    resource?.deviceId &&
    resource.kind in DeviceResourceKind &&
    resource.deviceId.value === deviceId &&
    resource.ownerPrincipalId?.value === principalId &&
    beneficiary &&
    sameBytes(toBinary(ProjectWorkspaceScopeSchema, beneficiary), scope),
  )
}

/**
 * Strictly rising, so duplicates fail; a list of one text passes. Texts are compared by UTF-16
 * code units and not by a language's order.
 */
function areRising(texts: readonly string[]): boolean {
  return texts.every((text, index) => index === 0 || text > texts[index - 1]!)
}
