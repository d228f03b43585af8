import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { HostedResidentState } from '@quillstead/agent-protocol/local_hosted_client'
import {
  CHANNEL_BYTES,
  channelOf,
  frameOf,
  type FromRelay,
  readFromRelay,
  RELAY_REFUSAL,
  type RelayLane,
  type ToRelay,
} from '../../../wire/relay-messages.ts'
import { errorTrace } from '../../error-trace.ts'
import type { DeviceLog } from '../../surroundings.ts'
import { HomeRefusal, type Lane, type LanePurpose } from '../contract.ts'
import type { ProjectMember } from '../project-store.ts'
import type { ProjectServices } from './project-services.ts'
import { createWaitingRecords } from './waiting-records.ts'

/** The one connection by which this device reaches the homes of others, and members reach its own projects. */
export interface RelayConnection {
  /** Null while nobody is signed in. Another one takes the place of the connection that there is. */
  configure(address: RelayAddress | null): void
  state(): HostedResidentState
  /** Nothing is connected unless somebody holds it. Answers how to let go. */
  hold(): () => void
  /** The projects whose home this device is, until it is called again. */
  serve(projectIds: readonly string[]): void
  /** Both settle when the service has it on its disk, and may be repeated. They fail with a `RelayFailure`. */
  register(project: { id: string; name: string; binding: Uint8Array }): Promise<void>
  end(projectId: string): Promise<void>
  /** For whoever holds it. Fails with a `RelayFailure`, at once when the home can't be reached. */
  open(projectId: string, purpose: LanePurpose): Promise<Lane>
  close(): void
}

export interface RelayAddress {
  url: string
  credential: string
  /** By the id of its key. */
  service: string
}

/** What the relay asks of the homes on this device. */
export interface RelayedHomes {
  /** Throws a `HomeRefusal` for whoever may not. */
  open(projectId: string, purpose: LanePurpose, principalId: string): Lane
  setMembers(projectId: string, members: ProjectMember[]): void
  onStateChange?(state: HostedResidentState): void
}

/** By the codes of `RELAY_REFUSAL`, and those that homes add. */
export class RelayFailure extends Error {
  override readonly name = 'RelayFailure'
  readonly code: number

  constructor(code: number) {
    super(`The relay refuses: ${code}`)
    this.code = code
  }
}

const MAX_SENDING_BYTES = 1024 * 1024
const MAX_OPENING_MS = 10_000
const MIN_RETRY_MS = 500
const MAX_RETRY_MS = 30_000
const FULL_PAUSE_MS = 5

export function createRelayConnection(homes: RelayedHomes, services: ProjectServices, log: DeviceLog): RelayConnection {
  let address: RelayAddress | null = null
  let served: readonly string[] = []
  let holders = 0
  let socket: WebSocket | null = null
  let opened = Promise.withResolvers<void>()
  let retry: NodeJS.Timeout | undefined
  let retryMs = MIN_RETRY_MS
  let lastChannel = -1
  const lanes = new Map<number, RelayedLane>()
  const opening = new Map<number, Waiting<Lane>>()
  const registering = new Map<string, Waiting<void>[]>()

  const isOpen = () => socket?.readyState === WebSocket.OPEN

  function state(): HostedResidentState {
    if (isOpen()) return HostedResidentState.CONNECTED
    return address && holders > 0 ? HostedResidentState.CONNECTING : HostedResidentState.STOPPED
  }

  function connect(): void {
    clearTimeout(retry)
    if (!address || holders === 0 || socket) return
    const connecting = new WebSocket(address.url, { headers: { authorization: `Bearer ${address.credential}` } })
    socket = connecting
    connecting.binaryType = 'arraybuffer'
    const patience = setTimeout(() => lose(connecting), MAX_OPENING_MS)
    connecting.addEventListener('open', () => {
      clearTimeout(patience)
      if (socket !== connecting) return
      retryMs = MIN_RETRY_MS
      tellServed()
      opened.resolve()
      homes.onStateChange?.(state())
    })
    connecting.addEventListener('message', (event) => {
      if (socket !== connecting) return
      const data = event.data as string | ArrayBuffer
      try {
        if (typeof data === 'string') hear(data)
        else take(new Uint8Array(data))
      } catch (error) {
        log.warn('relay_message_failed', errorTrace(error))
        disconnect()
      }
    })
    // The first of both counts: a connection that never was doesn't always close.
    connecting.addEventListener('error', () => lose(connecting))
    connecting.addEventListener('close', () => {
      clearTimeout(patience)
      lose(connecting)
    })
  }

  function lose(lost: WebSocket): void {
    if (socket !== lost) return
    disconnect()
    if (!address || holders === 0) return
    retry = setTimeout(connect, retryMs).unref()
    retryMs = Math.min(2 * retryMs, MAX_RETRY_MS)
  }

  /** Whoever waits for something by it hears that it is gone. */
  function disconnect(): void {
    clearTimeout(retry)
    const former = socket
    socket = null
    former?.close()
    for (const lane of lanes.values()) lane.end()
    lanes.clear()
    const waiting = [...opening.values(), ...[...registering.values()].flat()]
    opening.clear()
    registering.clear()
    opened.promise.catch(() => {})
    opened.reject(new RelayFailure(RELAY_REFUSAL.offline))
    opened = Promise.withResolvers()
    for (const { reject } of waiting) reject(new RelayFailure(RELAY_REFUSAL.offline))
    if (former) homes.onStateChange?.(state())
  }

  function hold(): () => void {
    holders += 1
    connect()
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      holders -= 1
      if (holders === 0) disconnect()
    }
  }

  /** Those of other services are none of this one's business, and neither is what it says of them. */
  const isServedHere = (project: string) =>
    address !== null && served.includes(project) && services.allows(project, address.service)

  function tellServed(): void {
    if (!address || !isOpen()) return
    const projects = served.filter(isServedHere)
    for (const project of projects) services.began(project, address.service)
    tell({ type: 'serve', projects })
  }

  function tell(message: ToRelay): void {
    if (isOpen()) socket!.send(JSON.stringify(message))
  }

  function hear(text: string): void {
    const message = readFromRelay(text)
    // A relay that is newer than this device may say more.
    if (!message) return
    switch (message.type) {
      case 'done': {
        const [first, ...others] = registering.get(message.project) ?? []
        registering.set(message.project, others)
        return message.code === undefined ? first?.resolve() : first?.reject(new RelayFailure(message.code))
      }
      case 'members':
        return isServedHere(message.project) ? homes.setMembers(message.project, message.list) : undefined
      case 'incoming':
        return welcome(message)
      case 'opened':
        return settleOpening(message.channel, ({ resolve }) => resolve(createLane(message.channel)))
      case 'refused':
        return settleOpening(message.channel, ({ reject }) => reject(new RelayFailure(message.code)))
      case 'close':
        settleOpening(message.channel, ({ reject }) => reject(new RelayFailure(RELAY_REFUSAL.offline)))
        lanes.get(message.channel)?.end()
        lanes.delete(message.channel)
    }
  }

  function settleOpening(channel: number, settle: (waiting: Waiting<Lane>) => void): void {
    const waiting = opening.get(channel)
    opening.delete(channel)
    if (waiting) settle(waiting)
  }

  function take(frame: Uint8Array): void {
    const channel = channelOf(frame)
    const lane = lanes.get(channel)
    if (lane && !lane.take(frame.subarray(CHANNEL_BYTES))) closeLane(channel)
  }

  function closeLane(channel: number): void {
    const lane = lanes.get(channel)
    if (!lane) return
    lanes.delete(channel)
    lane.end()
    tell({ type: 'close', channel })
  }

  /** For a page of this device, to the home of somebody else. */
  function createLane(channel: number): Lane {
    const records = createWaitingRecords()
    lanes.set(channel, { take: records.add, end: records.end })
    return {
      send(record) {
        if (!lanes.has(channel)) throw new RelayFailure(RELAY_REFUSAL.offline)
        return sendRecord(channel, record)
      },
      receive: records.next,
      close: () => closeLane(channel),
    }
  }

  /** False while the connection is behind. */
  function sendRecord(channel: number, record: Uint8Array): boolean {
    if (socket!.bufferedAmount > MAX_SENDING_BYTES) return false
    socket!.send(frameOf(channel, record))
    return true
  }

  /** For somebody else's device, to a home on this one. */
  function welcome({ channel, project, lane: purpose, principal }: FromRelay & { type: 'incoming' }): void {
    if (!isServedHere(project)) return tell({ type: 'refuse', channel, code: RELAY_REFUSAL.notAllowed })
    let lane: Lane
    try {
      lane = homes.open(project, purpose, principal)
    } catch (error) {
      if (!(error instanceof HomeRefusal)) log.warn('lane_not_opened', errorTrace(error))
      const code = error instanceof HomeRefusal ? error.code : RELAY_REFUSAL.notAllowed
      return tell({ type: 'refuse', channel, code })
    }
    const arriving = createWaitingRecords()
    lanes.set(channel, {
      take: arriving.add,
      end() {
        arriving.end()
        lane.close()
      },
    })
    tell({ type: 'accept', channel })
    const isThere = () => lanes.has(channel)
    // Both go on until one of them finds the lane closed.
    const inwards = carry(arriving.next, (record) => lane.send(record), isThere)
    const outwards = carry(
      () => lane.receive(),
      (record) => sendRecord(channel, record),
      isThere,
    )
    Promise.race([inwards, outwards]).catch(() => closeLane(channel))
  }

  async function confirmed(project: string, message: ToRelay): Promise<void> {
    const letGo = hold()
    try {
      const service = await connectedFor(project)
      await new Promise<void>((resolve, reject) => {
        registering.set(project, [...(registering.get(project) ?? []), { resolve, reject }])
        tell(message)
      })
      services.began(project, service)
    } finally {
      letGo()
    }
  }

  /** Answers by which service. Fails at once while there is nothing to wait for. */
  async function connectedFor(project: string): Promise<string> {
    connect()
    const service = address?.service ?? ''
    if (!socket || !services.allows(project, service)) throw new RelayFailure(RELAY_REFUSAL.offline)
    await opened.promise
    return service
  }

  return {
    configure(given) {
      if (isDeepStrictEqual(given, address)) return connect()
      disconnect()
      address = given
      retryMs = MIN_RETRY_MS
      connect()
      homes.onStateChange?.(state())
    },
    state,
    hold,
    serve(projectIds) {
      served = projectIds
      tellServed()
    },
    register({ id, name, binding }) {
      const text = Buffer.from(binding).toString('base64url')
      return confirmed(id, { type: 'register', project: id, name, binding: text })
    },
    end: (projectId) => confirmed(projectId, { type: 'end', project: projectId }),
    async open(project, purpose) {
      const service = await connectedFor(project)
      lastChannel += 2
      const channel = lastChannel
      const lane = await new Promise<Lane>((resolve, reject) => {
        opening.set(channel, { resolve, reject })
        tell({ type: 'open', channel, project, lane: purpose as RelayLane })
      })
      services.began(project, service)
      return lane
    },
    close() {
      address = null
      disconnect()
    },
  }
}

interface RelayedLane {
  /** False when nobody takes what arrives. */
  take(record: Uint8Array): boolean
  end(): void
}

interface Waiting<Value> {
  resolve(value: Value): void
  reject(error: Error): void
}

/** Rejects when either side is closed. */
async function carry(
  receive: () => Promise<Uint8Array>,
  send: (record: Uint8Array) => boolean,
  isThere: () => boolean,
): Promise<never> {
  for (;;) {
    const record = await receive()
    while (!isThere() || !send(record)) {
      if (!isThere()) throw new RelayFailure(RELAY_REFUSAL.offline)
      await pause(FULL_PAUSE_MS)
    }
  }
}
