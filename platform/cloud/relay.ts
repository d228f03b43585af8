/*
 * Carries binary frames between a member's device and the home device of a shared project, each of
 * them connected by one WebSocket. An upgrade is checked first, then the socket joins the shared
 * map of devices. Its text messages register, serve, open or answer, while its binary frames
 * follow a channel that both devices hold under numbers of their own. A home has to serve a
 * project before a lane to it can be opened, and to accept the lane before frames flow. A review
 * measures devices, member lists and lanes against the stored rights again.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import {
  addressFrame,
  CHANNEL_BYTES,
  channelOf,
  type FromRelay,
  readToRelay,
  RELAY_PATH,
  RELAY_REFUSAL,
  type RelayMember,
  type ToRelay,
} from '@quillstead/agent-device/wire/relay-messages'
import { readHomeBinding } from '@quillstead/project-codec/home-binding'
import { MAX_LANE_RECORD_BYTES } from '@quillstead/types/shared-project-limits'
import { type RawData, type WebSocket, WebSocketServer } from 'ws'
import type { Projects } from './collaboration/projects.ts'
import { bearerOf, isOwnHost } from './guard.ts'
import type { RelayCredentials, RelayPass } from './relay-credentials.ts'

/** Brings members of shared projects together with the devices that are their homes. It keeps nothing of what passes. */
export interface Relay {
  /** For every request that wants to become a WebSocket, whoever sends it. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void
  /** Ends at once what sign-ins, memberships and projects don't allow any more. Called after whatever may change them. */
  review(): void
  close(): void
}

export interface RelayDependencies {
  projects: Projects
  credentials: RelayCredentials
  log: Pick<Console, 'error'>
}

interface Device extends RelayPass {
  socket: WebSocket
  /** The projects whose home it is at the moment, with the members that it was told of. */
  serves: Map<string, string>
  /**
   * Keyed by this device's own number for the lane. The same Channel object also lies in the other
   * device's map, under another number.
   */
  channels: Map<number, Channel>
}

/** A lane, between the device of a member and the home. */
interface Channel {
  project: string
  member: End
  home: End
  /** Of the membership when the lane was opened. */
  revision: number
  /**
   * False until the home accepts. Frames that come sooner are dropped without an answer.
   */
  isOpen: boolean
}

interface End {
  device: Device
  number: number
  /** What the device hasn't taken yet. */
  waitingBytes: number
}

/**
 * For one direction of one lane: 8 MiB. Beyond that the lane ends, so a slow reader can't make the
 * relay hold more and more.
 */
const MAX_WAITING_BYTES = 8 * 1024 * 1024
/** On all channels of a device, with what the relay itself has to tell. */
const MAX_UNREAD_BYTES = 64 * 1024 * 1024
const MAX_CHANNELS = 1000
const HEARTBEAT_MS = 30_000
const POLICY_VIOLATION = 1008
const FAULT = 1011

export function createRelay({ projects, credentials, log }: RelayDependencies): Relay {
  // The HTTP listener lives elsewhere and hands over its upgrades. The map of devices does the
  // tracking that ws would otherwise do, and ws itself closes a connection whose message exceeds
  // the payload limit.
  const server = new WebSocketServer({
    noServer: true,
    clientTracking: false,
    perMessageDeflate: false,
    maxPayload: CHANNEL_BYTES + MAX_LANE_RECORD_BYTES,
  })
  // At most one connection for each device id. A Device object that isn't the entry for its id has
  // been replaced or has left.
  const devices = new Map<string, Device>()
  // Homes get the even numbers 2, 4, 6 and so on, members choose odd ones. So a device that is a
  // member in one lane and the home in another never has both under the same number.
  let lastChannel = 0

  function welcome(socket: WebSocket, pass: RelayPass): void {
    const device: Device = { ...pass, socket, serves: new Map(), channels: new Map() }
    // One that lost its connection comes back before the old one is known to be dead.
    const former = devices.get(pass.deviceId)
    if (former) leave(former)
    devices.set(pass.deviceId, device)

    let isAlive = true
    // Each ping has one interval to be answered: a device pinged after 30 seconds that stays
    // silent is dropped after 60.
    const heartbeat = setInterval(() => {
      if (!isAlive) return leave(device)
      isAlive = false
      socket.ping()
    }, HEARTBEAT_MS)
    socket.on('pong', () => (isAlive = true))
    // What is wrong with a connection ends it, and the device hears of that.
    socket.on('error', () => {})
    socket.on('close', () => {
      clearInterval(heartbeat)
      leave(device)
    })
    socket.on('message', (data: RawData, isBinary) => {
      // A replaced socket may still deliver what it had received. That must not act in the name of
      // the new connection.
      if (devices.get(device.deviceId) !== device) return
      if (isBinary) return passOn(device, data as Buffer)
      const message = readToRelay((data as Buffer).toString())
      if (!message) return socket.close(POLICY_VIOLATION)
      // A failure costs only the device whose message caused it. Its close event then leads to
      // leave, which ends its lanes.
      try {
        hear(device, message)
      } catch (error) {
        log.error('[cloud] the relay has failed', error)
        socket.close(FAULT)
      }
    })
  }

  function leave(device: Device): void {
    // When a socket was replaced, its close event comes here again after the new connection took
    // over the id. Without the comparison it would remove the new entry.
    if (devices.get(device.deviceId) === device) devices.delete(device.deviceId)
    for (const channel of device.channels.values()) end(channel)
    device.socket.terminate()
  }

  function passOn(device: Device, frame: Buffer): void {
    if (frame.byteLength < CHANNEL_BYTES) return device.socket.close(POLICY_VIOLATION)
    const channel = device.channels.get(channelOf(frame))
    // What was under way when it closed.
    if (!channel?.isOpen) return
    // Both devices hold the same channel, so the direction follows from who sent the frame.
    const to = channel.member.device === device ? channel.home : channel.member
    to.waitingBytes += frame.byteLength
    // The first limit is for this lane, the second for all that the receiving socket still has to
    // send. The lane ends rather than go on with a frame missing in the middle.
    const isBehind = to.waitingBytes > MAX_WAITING_BYTES || to.device.socket.bufferedAmount > MAX_UNREAD_BYTES
    if (isBehind) return end(channel)
    // Overwrites the sender's number in the frame with the one that the receiver knows, so the
    // payload needn't be copied.
    addressFrame(frame, to.number)
    to.device.socket.send(frame, () => (to.waitingBytes -= frame.byteLength))
  }

  function hear(device: Device, message: ToRelay): void {
    switch (message.type) {
      case 'register':
        return register(device, message)
      case 'end':
        projects.end(message.project, device.accountId)
        // Sent before the review, so that the device gets its answer ahead of any close that the
        // review causes.
        tell(device, { type: 'done', project: message.project })
        return review()
      case 'serve':
        return serve(device, message.projects)
      case 'open':
        return open(device, message)
      case 'accept':
      case 'refuse':
        return answer(device, message)
      case 'close': {
        const channel = device.channels.get(message.channel)
        // An unknown number is no breach: the other end may have closed the lane while this
        // message was under way.
        if (channel) end(channel, device)
      }
    }
  }

  function register(device: Device, { project, name, binding }: ToRelay & { type: 'register' }): void {
    const { accountId, deviceId } = device
    const workspaceId = workspaceIn(binding, project, device)
    const registered = { id: project, accountId, deviceId, workspaceId: workspaceId ?? '', name, binding }
    // Without a matching binding the && stops here, and nothing is registered.
    const isDone = workspaceId !== null && projects.register(registered)
    tell(device, { type: 'done', project, ...(!isDone && { code: RELAY_REFUSAL.notAllowed }) })
    if (isDone) review()
  }

  function serve(device: Device, served: string[]): void {
    const told = device.serves
    // Replaces the whole list. A project that stays keeps what was told of it, so an unchanged
    // member list isn't sent twice; lanes of a project that is missing now are ended by the
    // review.
    device.serves = new Map(served.map((project) => [project, told.get(project) ?? '']))
    review()
  }

  function isHome({ accountId, deviceId, serves }: Device, projectId: string): boolean {
    const project = serves.has(projectId) ? projects.find(projectId) : undefined
    // Serving is only a claim; the stored project has to name the same account and device. For an
    // unknown project the first comparison fails already, so the later ones never read from
    // undefined.
    return project?.accountId === accountId && project.deviceId === deviceId && project.endedAt === null
  }

  function open(device: Device, { channel: number, project: projectId, lane }: ToRelay & { type: 'open' }): void {
    const refuse = (code: number) => tell(device, { type: 'refused', channel: number, code })
    // An even number or one in use breaks the protocol and costs the connection. Everything below
    // refuses just this lane.
    if (number % 2 === 0 || device.channels.has(number)) return device.socket.close(POLICY_VIOLATION)
    const project = projects.find(projectId)
    const membership = projects.membership(projectId, device.accountId)
    // Comes before the look at the home, so whoever can't read gets the same code whether the
    // project is missing, ended or offline.
    if (!project || project.endedAt !== null || !membership?.canRead) return refuse(RELAY_REFUSAL.notAllowed)
    const home = devices.get(project.deviceId)
    if (!home || !isHome(home, projectId)) return refuse(RELAY_REFUSAL.offline)
    // The fuller side decides: a member with 3 lanes is refused if the home has 1000.
    if (Math.max(device.channels.size, home.channels.size) >= MAX_CHANNELS) return refuse(RELAY_REFUSAL.tooMany)

    lastChannel += 2
    const channel: Channel = {
      project: projectId,
      member: { device, number, waitingBytes: 0 },
      home: { device: home, number: lastChannel, waitingBytes: 0 },
      revision: membership.revision,
      isOpen: false,
    }
    // Both maps have the lane before the home hears of it, because its answer is looked up there.
    device.channels.set(number, channel)
    home.channels.set(lastChannel, channel)
    tell(home, { type: 'incoming', channel: lastChannel, project: projectId, lane, principal: device.accountId })
  }

  function answer(device: Device, message: ToRelay & { type: 'accept' | 'refuse' }): void {
    const channel = device.channels.get(message.channel)
    // Only the home answers, and once.
    if (!channel || channel.isOpen || channel.home.number !== message.channel) return
    const { member } = channel
    if (message.type === 'accept') {
      channel.isOpen = true
      return tell(member.device, { type: 'opened', channel: member.number })
    }
    // Not end, which would also send a close to the home that has just refused.
    forget(channel)
    tell(member.device, { type: 'refused', channel: member.number, code: message.code })
  }

  function forget({ member, home }: Channel): void {
    member.device.channels.delete(member.number)
    home.device.channels.delete(home.number)
  }

  /** Tells both ends, but for the one that wants it. */
  function end(channel: Channel, wisher?: Device): void {
    // Out of both maps first: frames that still arrive under these numbers then find no lane and
    // are dropped.
    forget(channel)
    for (const { device, number } of [channel.member, channel.home]) {
      if (device !== wisher) tell(device, { type: 'close', channel: number })
    }
  }

  function review(): void {
    // Devices whose sign-in is gone leave in this first pass, lanes and all, so the second pass
    // only judges lanes between devices that remain. Deleting from a Map while going through it is
    // allowed.
    for (const device of devices.values()) {
      if (!credentials.holds(device)) {
        leave(device)
        continue
      }
      for (const [project, told] of device.serves) {
        if (!isHome(device, project)) continue
        const list = membersOf(project)
        // Compared as text, so a changed name or right counts, and so does another order of the
        // members.
        const now = JSON.stringify(list)
        if (now === told) continue
        device.serves.set(project, now)
        tell(device, { type: 'members', project, list })
      }
    }
    for (const device of devices.values()) {
      for (const channel of device.channels.values()) if (!isAllowed(channel)) end(channel)
    }
  }

  function isAllowed({ project, member, home, revision }: Channel): boolean {
    const membership = projects.membership(project, member.device.accountId)
    // A lane opened at revision 3 ends once the membership stands at 4, even if reading is still
    // allowed. The member has to open a new one.
    return membership?.revision === revision && isHome(home.device, project)
  }

  function membersOf(project: string): RelayMember[] {
    return projects
      .members(project)
      .filter(({ revokedAt }) => revokedAt === null)
      .map(({ accountId, name, canRead, canEditFiles, canStartRun }) => {
        return { principalId: accountId, name, canRead, canEditFiles, canStartRun }
      })
  }

  return {
    upgrade(request, socket, head) {
      const pass = passOf(request)
      if (typeof pass === 'number') return refuseUpgrade(socket, pass)
      server.handleUpgrade(request, socket, head, (opened) => welcome(opened, pass))
    },
    review,
    close() {
      for (const device of devices.values()) leave(device)
    },
  }

  /** The status of the refusal for whoever has none. Every web page of this machine can knock here, with its origin. */
  function passOf({ url = '', headers }: IncomingMessage): RelayPass | number {
    if (!isOwnHost(headers.host) || headers.origin !== undefined) return 403
    if (url !== RELAY_PATH) return 404
    const credential = bearerOf({ headers })
    // A missing credential and an unknown one both end in 401.
    return (credential !== null && credentials.find(credential)) || 401
  }
}

function tell({ socket }: Device, message: FromRelay): void {
  if (socket.readyState !== socket.OPEN) return
  // Whoever asks and never listens would fill the memory.
  if (socket.bufferedAmount > MAX_UNREAD_BYTES) return socket.terminate()
  socket.send(JSON.stringify(message))
}

/** Null unless the binding names this very project, with the account and device that register it. */
function workspaceIn(binding: string, project: string, { accountId, deviceId }: RelayPass): string | null {
  try {
    const bytes = Buffer.from(binding, 'base64url')
    const { scope } = readHomeBinding(bytes)
    // Node's decoder skips characters that it doesn't know, so several texts can give the same
    // bytes. Encoding again accepts only the one exact spelling.
    const isRight =
      bytes.toString('base64url') === binding &&
      scope?.projectId?.value === project &&
      scope.ownerPrincipalId?.value === accountId &&
      scope.home?.deviceId?.value === deviceId
    return isRight ? (scope.workspaceId?.value ?? null) : null
  } catch {
    return null
  }
}

function refuseUpgrade(socket: Duplex, status: number): void {
  socket.on('error', () => {})
  // Written by hand, since an upgrade comes with a bare socket and no response object.
  socket.end(`HTTP/1.1 ${status} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`)
}
