import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import {
  HostedDeviceResourcePeerReplySchema,
  type HostedDeviceResourcePeerRequest,
  HostedDeviceResourcePeerRequestSchema,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { HomeRefusal, type Lane, REFUSAL } from '../contract.ts'
import type { Fields } from '../member/local-project.ts'
import { sendRecord } from '../relay/lane-questions.ts'

/** Connects this device with the homes of all projects that it lends something to, so that they can ask for it. */
export interface LendingLanes {
  /** Called when something more or less is lent. */
  look(): void
  /** Somebody else uses the device. */
  restart(): void
}

export interface LendingLaneDependencies {
  /** Those that something is lent to now. */
  projects(): ReadonlySet<string>
  openLane(projectId: string): Promise<Lane>
  /** Refuses by a `HomeRefusal`. */
  answer(projectId: string, operation: PeerOperation): Promise<PeerResult>
}

export type PeerOperation = HostedDeviceResourcePeerRequest['operation']
export type PeerResult = NonNullable<Fields<typeof HostedDeviceResourcePeerReplySchema>['result']>

interface Lending {
  lane?: Lane
  isWanted: boolean
}

/** How soon a home is looked for again that was not there. */
const LOOK_MS = 15_000

export function createLendingLanes({ projects, openLane, answer }: LendingLaneDependencies): LendingLanes {
  const lendings = new Map<string, Lending>()
  /** The user isn't part of them any more. */
  const lost = new Set<string>()
  let timer: NodeJS.Timeout | undefined

  /** The home asks one thing after the other. */
  async function serve(projectId: string, lane: Lane): Promise<never> {
    for (;;) {
      const { operation } = fromBinary(HostedDeviceResourcePeerRequestSchema, await lane.receive())
      const result = await answer(projectId, operation).catch((error: unknown) => {
        const code = error instanceof HomeRefusal ? error.code : REFUSAL.notAvailable
        return { case: 'failure', value: { code } } as const
      })
      const reply = create(HostedDeviceResourcePeerReplySchema, { result })
      await sendRecord(lane, toBinary(HostedDeviceResourcePeerReplySchema, reply))
    }
  }

  async function lend(projectId: string): Promise<void> {
    const lending: Lending = { isWanted: true }
    lendings.set(projectId, lending)
    try {
      lending.lane = await openLane(projectId)
      if (lending.isWanted) await serve(projectId, lending.lane)
    } catch (error) {
      // Any other home is only away at the moment.
      if ((error as { code?: unknown }).code === REFUSAL.notAllowed) lost.add(projectId)
    } finally {
      lending.lane?.close()
      if (lendings.get(projectId) === lending) lendings.delete(projectId)
    }
  }

  function end(projectId: string): void {
    const lending = lendings.get(projectId)!
    lendings.delete(projectId)
    lending.isWanted = false
    lending.lane?.close()
  }

  function bringInLine(): void {
    clearTimeout(timer)
    const wanted = projects()
    for (const projectId of lendings.keys()) if (!wanted.has(projectId)) end(projectId)
    for (const projectId of wanted) if (!lendings.has(projectId) && !lost.has(projectId)) void lend(projectId)
    if (wanted.size > 0) timer = setTimeout(bringInLine, LOOK_MS).unref()
  }

  function look(): void {
    lost.clear()
    bringInLine()
  }

  return {
    look,
    restart() {
      for (const projectId of lendings.keys()) end(projectId)
      look()
    },
  }
}
