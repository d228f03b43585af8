/*
 * Holds one project open on this device: it opens lanes through the page's client, keeps them, and
 * closes them together with the project. The helpers for lending and for consents share its check
 * that the project is still open, so they stop working once the port is closed. Closing is final,
 * as nothing sets the flag back.
 */
import { LocalHostedLanePurpose } from '@quillstead/agent-protocol/local_hosted_client'
import { connectionError } from './connection-error.ts'
import { ProjectDeviceResources } from './local-device-resources.ts'
import { ProjectExecutorConsents } from './local-executor-consents.ts'
import type { LocalReplica, ProjectPort, RelayLanePurpose } from './ports.ts'
import { type LaneClient, RelayLane } from './relay-lane.ts'
import { requireIdentifier } from './require-identifier.ts'

/** What ports need of the page's client. */
export interface ProjectClient extends LaneClient {
  replicas(projectHandle: string): readonly LocalReplica[]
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
  readonly #client: ProjectClient
  readonly #projectHandle: string
  /**
   * The lanes handed out by this port, kept so that `close` can end them.
   */
  readonly #lanes = new Set<RelayLane>()
  #isClosed = false

  constructor(client: ProjectClient, projectHandle: string) {
    this.#client = client
    this.#projectHandle = requireIdentifier(projectHandle)
    // `requireCurrent` looks at the port anew on each call, so the helpers notice a later close.
    const project = { projectHandle, requireCurrent: () => this.#requireOpen() }
    // `execute` is passed on without its client, so it must work without relying on `this`.
    this.localDeviceResources = new ProjectDeviceResources(client.execute, project)
    this.localExecutorConsent = new ProjectExecutorConsents(client.execute, project)
  }

  localReplicas(): readonly LocalReplica[] {
    // Only the port's own flag is checked here, not whether the client still has the project.
    if (this.#isClosed) throw connectionError('closed')
    return this.#client.replicas(this.#projectHandle)
  }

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
    // The port may have been closed while the device opened the lane. `close` could not see this
    // lane in the set, so it has to be closed here or it would stay open.
    if (this.#isClosed) {
      lane.close()
      throw connectionError('closed')
    }
    this.#lanes.add(lane)
    return lane
  }

  close(): void {
    if (this.#isClosed) return
    // Set before the lanes are closed, so that an `openRelayLane` still waiting finds it and a
    // second `close` does nothing.
    this.#isClosed = true
    for (const lane of this.#lanes) lane.close()
    this.#lanes.clear()
    // The device closes it anyway once the client is gone.
    this.#client.execute({ case: 'closeProject', value: this.#projectHandle }).catch(() => {})
  }

  #requireOpen(): void {
    if (this.#isClosed) throw connectionError('closed')
    this.#client.requireProject(this.#projectHandle)
  }
}
