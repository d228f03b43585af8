/*
 * Represents one open project on top of the page's client: it opens relay lanes and holds the
 * helpers for what the device does. Those helpers are built once and get a check that leads back
 * to this port, so they stop working when it closes. The port owns the lanes it hands out and
 * closes them with itself; closing is final.
 */
import { LocalHostedLanePurpose } from '@quillstead/agent-protocol/local_hosted_client'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { connectionError } from '../connection-error.ts'
import { ProjectDeviceResources } from '../lending/local-device-resources.ts'
import { ProjectExecutorConsents } from '../copies/local-executor-consents.ts'
import { LocalReplicaStorage } from '../copies/local-replica-storage.ts'
import { LocalWorkspaceEdits } from '../copies/local-workspace-edits.ts'
import type { LocalReplica, ProjectPort, RelayLanePurpose } from '../ports.ts'
import { type LaneClient, RelayLane } from '../lanes/relay-lane.ts'
import { requireIdentifier } from '../require-identifier.ts'

/** What ports need of the page's client. */
export interface ProjectClient extends LaneClient {
  replicas(projectHandle: string): readonly LocalReplica[]
  revealWorkspaceEdit(projectHandle: string, consentId: string, editId: string): Promise<void>
}

const PURPOSES: Record<RelayLanePurpose, LocalHostedLanePurpose> = {
  control: LocalHostedLanePurpose.CONTROL,
  ledger: LocalHostedLanePurpose.LEDGER,
  content: LocalHostedLanePurpose.CONTENT,
}

/** One shared project, as this device has it open: the lanes to its home, and what the device itself does for it. */
export class LocalHostedProjectPort implements ProjectPort {
  readonly localDeviceResources: ProjectDeviceResources
  readonly localExecutorConsent: ProjectExecutorConsents
  readonly localWorkspaceEdits: LocalWorkspaceEdits
  readonly localReplicaStorage: LocalReplicaStorage
  readonly #client: ProjectClient
  readonly #projectHandle: string
  readonly #lanes = new Set<RelayLane>()
  #isClosed = false

  /** `binding` is the encoded `WorkspaceHomeBinding`. */
  constructor(client: ProjectClient, projectHandle: string, codec: HostedProjectCodec, binding: Uint8Array) {
    this.#client = client
    this.#projectHandle = requireIdentifier(projectHandle)
    // Taken off the client and called without it, so a client's `execute` must not depend on
    // `this`. LocalHostedSession meets that with an arrow function.
    const { execute } = client
    // The check runs anew at each call and so sees a later close, although the helpers keep this
    // same object.
    const project = { projectHandle, binding, requireCurrent: () => this.#requireOpen() }
    this.localDeviceResources = new ProjectDeviceResources(execute, project)
    this.localExecutorConsent = new ProjectExecutorConsents(execute, project)
    const reveal = (consentId: string, editId: string) => client.revealWorkspaceEdit(projectHandle, consentId, editId)
    this.localWorkspaceEdits = new LocalWorkspaceEdits({ execute, project, codec, reveal })
    this.localReplicaStorage = new LocalReplicaStorage(execute, project, codec)
  }

  localReplicas(): readonly LocalReplica[] {
    // Only the port's own state is checked here; LocalHostedSession checks the project itself when
    // asked for replicas.
    if (this.#isClosed) throw connectionError('closed')
    return this.#client.replicas(this.#projectHandle)
  }

  /**
   * Turns the throwing check into an answer. It is not free of effects: if the login has changed,
   * LocalHostedSession closes itself during the check.
   */
  isAuthorityReady(): boolean {
    try {
      this.#requireOpen()
      return true
    } catch {
      return false
    }
  }

  async openRelayLane(purpose: RelayLanePurpose): Promise<RelayLane> {
    this.#requireOpen()
    const value = { projectHandle: this.#projectHandle, purpose: PURPOSES[purpose] }
    const { handle } = await this.#client.execute({ case: 'openLane', value })
    const lane = new RelayLane(this.#client, this.#projectHandle, requireIdentifier(handle))
    // The port may have closed while the device was opening the lane. close() has then already
    // gone through the set and would miss this one, so it is closed here.
    if (this.#isClosed) {
      lane.close()
      throw connectionError('closed')
    }
    this.#lanes.add(lane)
    return lane
  }

  close(): void {
    if (this.#isClosed) return
    // Set before the lanes are closed, so that a repeated call returns at once and no new lane is
    // let in.
    this.#isClosed = true
    for (const lane of this.#lanes) lane.close()
    this.#lanes.clear()
    // The device closes it anyway once the client is gone.
    this.#client.execute({ case: 'closeProject', value: this.#projectHandle }).catch(() => {})
  }

  #requireOpen(): void {
    // The port's own state comes first, so a closed port reports that it is closed whatever the
    // client would say.
    if (this.#isClosed) throw connectionError('closed')
    this.#client.requireProject(this.#projectHandle)
  }
}
