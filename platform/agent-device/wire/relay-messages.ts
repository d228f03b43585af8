import { type Static, type TSchema, Type } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'

/**
 * What devices and the relay tell each other, so that members of a shared project reach its home. Records go beside these
 * messages, each in a binary frame behind the number of its channel. Channels that a member's device opens have odd
 * numbers, those that the relay brings to a home even ones.
 */
export const RELAY_PATH = '/api/v1/device-control/relay'

/** Why a channel wasn't opened. Homes may answer other codes. */
export const RELAY_REFUSAL = {
  notAllowed: 2,
  /** The home isn't connected. */
  offline: 3,
  tooMany: 4,
} as const

const Id = Type.String({ pattern: '^[0-9a-f]{8}-([0-9a-f]{4}-){3}[0-9a-f]{12}$' })
const Channel = Type.Integer({ minimum: 0, maximum: 0xffff_ffff })
const Code = Type.Integer({ minimum: 1, maximum: 255 })
/** On such a lane the home asks, and the device of a member answers, which lends files to the project. */
export const LENDING = 4
/** The others are those of `LocalHostedLanePurpose`. */
const Lane = Type.Union([Type.Literal(1), Type.Literal(2), Type.Literal(3), Type.Literal(LENDING)])
export type RelayLane = Static<typeof Lane>
const Close = Type.Object({ type: Type.Literal('close'), channel: Channel })

/** Somebody who may enter a project now. The owner is one of them. */
const Member = Type.Object({
  principalId: Id,
  name: Type.String(),
  canRead: Type.Boolean(),
  canEditFiles: Type.Boolean(),
  canStartRun: Type.Boolean(),
})
export type RelayMember = Static<typeof Member>

const ToRelay = Type.Union([
  /** From now on members reach the project by this device. Both may come any number of times. */
  Type.Object({
    type: Type.Literal('register'),
    project: Id,
    name: Type.String({ minLength: 1, maxLength: 200 }),
    /** The encoded `WorkspaceHomeBinding` in base64url. */
    binding: Type.String({ maxLength: 12_000 }),
  }),
  Type.Object({ type: Type.Literal('end'), project: Id }),
  /** All projects whose home this device is at the moment. */
  Type.Object({ type: Type.Literal('serve'), projects: Type.Array(Id, { maxItems: 1000 }) }),
  Type.Object({ type: Type.Literal('accept'), channel: Channel }),
  Type.Object({ type: Type.Literal('refuse'), channel: Channel, code: Code }),
  Type.Object({ type: Type.Literal('open'), channel: Channel, project: Id, lane: Lane }),
  Close,
])
export type ToRelay = Static<typeof ToRelay>

const FromRelay = Type.Union([
  /** Answers `register` and `end`. With a code it won't be done, however often it is asked for. */
  Type.Object({ type: Type.Literal('done'), project: Id, code: Type.Optional(Code) }),
  /** First, and after each change. */
  Type.Object({ type: Type.Literal('members'), project: Id, list: Type.Array(Member) }),
  Type.Object({ type: Type.Literal('incoming'), channel: Channel, project: Id, lane: Lane, principal: Id }),
  Type.Object({ type: Type.Literal('opened'), channel: Channel }),
  Type.Object({ type: Type.Literal('refused'), channel: Channel, code: Code }),
  Close,
])
export type FromRelay = Static<typeof FromRelay>

/** Null for whatever isn't such a message. */
export const readToRelay = (text: string): ToRelay | null => read(ToRelay, text)
export const readFromRelay = (text: string): FromRelay | null => read(FromRelay, text)

export const CHANNEL_BYTES = 4

export function frameOf(channel: number, record: Uint8Array): Uint8Array {
  const frame = new Uint8Array(CHANNEL_BYTES + record.byteLength)
  addressFrame(frame, channel)
  frame.set(record, CHANNEL_BYTES)
  return frame
}

export function addressFrame(frame: Uint8Array, channel: number): void {
  new DataView(frame.buffer, frame.byteOffset).setUint32(0, channel)
}

export function channelOf(frame: Uint8Array): number {
  return new DataView(frame.buffer, frame.byteOffset, CHANNEL_BYTES).getUint32(0)
}

function read<Schema extends TSchema>(schema: Schema, text: string): Static<Schema> | null {
  try {
    const message: unknown = JSON.parse(text)
    return Value.Check(schema, message) ? message : null
  } catch {
    return null
  }
}
