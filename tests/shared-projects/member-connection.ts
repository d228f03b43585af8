/*
 * Connects a member to a home inside one process: lanes are opened directly on the home, wrapped
 * as the record pipes the renderer expects, and handed to the renderer's own connection code.
 * `roadTo` builds the port for one principal, and `connectMember` takes that port with a binding
 * and returns a connection that closes when the test finishes. The road is a mutable object which
 * the port keeps reading, so a test can withdraw authority or watch the lane count while a
 * connection lives.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { LocalHostedLanePurpose } from '@quillstead/agent-protocol/local_hosted_client'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { onTestFinished } from 'vitest'
import type { Home } from '../../platform/agent-device/src/projects/contract.ts'
import { connectSharedProject } from '../../renderer/features/shared-projects/hosted/session/connect-shared-project.ts'
import type { RecordPipe, RelayLanePurpose } from '../../renderer/features/shared-projects/hosted/ports.ts'
import type {
  LocalProjectPort,
  SharedProjectConnection,
} from '../../renderer/features/shared-projects/hosted/session/shared-project-connection.ts'

/** A member's way to a home, without the shell and the relay between them. */
export interface MemberRoad {
  port: LocalProjectPort
  /** Whether the member's device still lets this login into the project. */
  hasAuthority: boolean
  /**
   * Falls only on the first close of a pipe, so closing twice counts once.
   */
  openLanes: number
}

const PURPOSES: Record<RelayLanePurpose, LocalHostedLanePurpose> = {
  control: LocalHostedLanePurpose.CONTROL,
  ledger: LocalHostedLanePurpose.LEDGER,
  content: LocalHostedLanePurpose.CONTENT,
}

export function roadTo(home: Home, principalId: string): MemberRoad {
  const lanes: RecordPipe[] = []
  const port: Omit<
    LocalProjectPort,
    `local${'WorkspaceEdits' | 'ReplicaStorage' | 'ExecutorConsent' | 'DeviceResources'}`
  > = {
    async openRelayLane(purpose) {
      const lane = home.open(PURPOSES[purpose], principalId)
      let isOpen = true
      road.openLanes++
      const pipe = {
        // The lane gets a copy, so the sender may reuse its buffer.
        trySendRecord: (record: Uint8Array) => lane.send(record.slice()),
        receiveRecord: () => lane.receive(),
        close() {
          if (isOpen) road.openLanes--
          isOpen = false
          lane.close()
        },
      }
      lanes.push(pipe)
      return pipe
    },
    isAuthorityReady: () => road.hasAuthority,
    localReplicas: () => [],
    close() {
      // These are the wrapping pipes, not the bare lanes, so closing the port also brings
      // `openLanes` down.
      for (const lane of lanes) lane.close()
    },
  }
  const road: MemberRoad = { port: port as LocalProjectPort, hasAuthority: true, openLanes: 0 }
  return road
}

export async function connectMember(
  { port }: MemberRoad,
  binding: Uint8Array,
  signal = new AbortController().signal,
): Promise<SharedProjectConnection> {
  const { scope } = decodeReply(WorkspaceHomeBindingSchema, binding)
  // The connection is asked for by the bytes of the scope alone, so the scope is encoded again
  // outside its binding.
  const wanted = toBinary(ProjectWorkspaceScopeSchema, create(ProjectWorkspaceScopeSchema, scope))
  const connection = await connectSharedProject(port, hostedProjectCodec, wanted, signal)
  onTestFinished(() => connection.close())
  return connection
}
