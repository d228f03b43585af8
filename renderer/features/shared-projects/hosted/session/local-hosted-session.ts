import { toBinary } from '@bufbuild/protobuf'
import { sameBytes, sameEncoding } from '@quillstead/agent-protocol/codec'
import { type ProjectWorkspaceScope, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import type { HostedProjectExecuteResponse } from '@quillstead/agent-protocol/local_hosted_client'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { throwIfReadAborted } from '../../../../shell/support/abortable-read.ts'
import { readHomeBinding } from '../cloud/home-binding.ts'
import type { HostedProjectReference } from '../cloud/project-reference.ts'
import { connectionError } from '../connection-error.ts'
import { type HostedClientView, readClientView } from './hosted-client-view.ts'
import { LocalDeviceResources } from '../lending/local-device-resources.ts'
import { LocalExecutorConsents } from '../copies/local-executor-consents.ts'
import type { HomeActivityAccess } from './home-activity.ts'
import type { HostedAction, LocalHostedBridge } from './local-hosted-bridge.ts'
import { LocalHostedProjectPort, type ProjectClient } from './local-hosted-project-port.ts'
import type { LocalReplica } from '../ports.ts'
import { type ConnectionLease, type PooledConnection, ProjectConnectionPool } from './project-connection-pool.ts'

/** What comes of a project port and the home behind it. */
export interface HomeConnection extends PooledConnection {
  /** The encoded `WorkspaceHomeBinding`, as the home sent it. */
  readonly binding: Uint8Array
  /** Resolves when the connection has ended. */
  readonly stopped: Promise<void>
}

export interface LocalHostedSessionOptions<Connection> {
  bridge: LocalHostedBridge
  loadCodec(): Promise<HostedProjectCodec>
  /** Names the login as long as somebody is signed in. */
  currentLogin(): string | undefined
  /** Closes the port when it fails, and along with the connection. */
  connect(
    port: LocalHostedProjectPort,
    codec: HostedProjectCodec,
    scope: Uint8Array,
    signal: AbortSignal,
  ): Promise<Connection>
}

const POLL_MS = 1000
const STALE_AFTER_MS = 4000
const PHASES = { 1: 'current', 2: 'synchronizing', 3: 'paused' } as const

/**
 * The page's one way to shared projects, for one login: a client that the device keeps, and the projects that are open on
 * it. It ends with the login, and with the client. Then somebody makes another one.
 */
export class LocalHostedSession<Connection extends HomeConnection> implements ProjectClient {
  readonly #options: LocalHostedSessionOptions<Connection>
  readonly #login: string | undefined
  readonly #life = new AbortController()
  readonly #pool: ProjectConnectionPool<Connection>
  #codec: Promise<HostedProjectCodec> | undefined
  #view: HostedClientView | undefined
  #seenAt = -Infinity
  #pollTimer: ReturnType<typeof setTimeout> | undefined

  constructor(options: LocalHostedSessionOptions<Connection>) {
    this.#options = options
    this.#login = options.currentLogin()
    this.#pool = new ProjectConnectionPool((reference, signal) => this.#openProject(reference, signal))
  }

  get isClosed(): boolean {
    return this.#life.signal.aborted
  }

  async acquire(reference: HostedProjectReference, signal?: AbortSignal): Promise<ConnectionLease<Connection>> {
    this.#requireLogin()
    return this.#pool.acquire(reference, signal)
  }

  /** Ends the connection to that project, so that the next one who wants it gets a new one. */
  reconnect(reference: HostedProjectReference): void {
    this.#requireLogin()
    this.#pool.invalidate(reference)
  }

  /** What the member allows on this device, whatever the project. */
  async localExecutorConsents(): Promise<LocalExecutorConsents> {
    await this.#initialise()
    this.#requireLogin()
    return new LocalExecutorConsents(this.execute)
  }

  async localDeviceResources(): Promise<LocalDeviceResources> {
    await this.#initialise()
    this.#requireLogin()
    return new LocalDeviceResources(this.execute)
  }

  /** What lets one connection ask a home for the activity of several projects. In the order of the references. */
  async homeActivityAccess(
    references: readonly HostedProjectReference[],
    signal?: AbortSignal,
  ): Promise<HomeActivityAccess[]> {
    const check = () => {
      this.#requireLogin()
      throwIfReadAborted(signal)
    }
    check()
    const scopes = references.map((reference) => readHomeBinding(reference).record.scope)
    await this.#initialise()
    check()
    const { homeActivityAccess } = await this.execute({ case: 'homeActivityAccess', value: { scopes } })
    check()
    const projects = homeActivityAccess?.projects
    const isAnswer =
      projects?.length === scopes.length &&
      projects.every(({ scope, accessProof }, index) => accessProof.length > 0 && isSameScope(scope, scopes[index]!))
    if (!isAnswer) throw new Error('Missing Home activity access response')
    return projects.map(({ accessProof }, index) => ({ scope: scopes[index]!, accessProof }))
  }

  readonly execute = async (action: HostedAction): Promise<HostedProjectExecuteResponse> => {
    const result = await this.#options.bridge.execute(this.#requireHandle(), action)
    this.#requireLogin()
    return result
  }

  async receive(laneHandle: string): Promise<Uint8Array[]> {
    const records = await this.#options.bridge.receive(this.#requireHandle(), laneHandle)
    try {
      this.#requireLogin()
      return records
    } catch (error) {
      for (const record of records) record.fill(0)
      throw error
    }
  }

  requireProject(projectHandle: string): void {
    this.#requireLogin()
    const isFresh = performance.now() - this.#seenAt < STALE_AFTER_MS
    if (!isFresh || !this.#view?.currentProjectHandles.includes(projectHandle)) throw connectionError('accessLost')
  }

  replicas(projectHandle: string): readonly LocalReplica[] {
    this.requireProject(projectHandle)
    return this.#view!.replicas.filter((replica) => replica.projectHandle === projectHandle).map(
      ({ consentId, placement, availableRevision, phase }) => ({
        consentId,
        placement,
        availableRevision,
        phase: PHASES[phase],
      }),
    )
  }

  async revealWorkspaceEdit(projectHandle: string, consentId: string, editId: string): Promise<void> {
    this.requireProject(projectHandle)
    await this.#options.bridge.revealWorkspaceEdit(this.#requireHandle(), projectHandle, consentId, editId)
    this.requireProject(projectHandle)
  }

  close(): void {
    if (this.isClosed) return
    this.#life.abort(connectionError('loginOver'))
    clearTimeout(this.#pollTimer)
    this.#pool.close()
    if (this.#view) this.#closeClient(this.#view.connectionHandle)
  }

  #initialise(): Promise<HostedProjectCodec> {
    this.#codec ??= this.#openClient()
    return this.#codec
  }

  async #openClient(): Promise<HostedProjectCodec> {
    try {
      const codec = await this.#options.loadCodec()
      this.#requireLogin()
      const opened = await this.#options.bridge.open(this.#life.signal)
      try {
        this.#adopt(opened)
      } catch (error) {
        const { connectionHandle } = (opened ?? {}) as Partial<HostedClientView>
        if (connectionHandle) this.#closeClient(connectionHandle)
        throw error
      }
      this.#pollLater()
      return codec
    } catch (error) {
      this.close()
      throw error
    }
  }

  async #openProject(reference: HostedProjectReference, signal: AbortSignal): Promise<Connection> {
    if (reference.kind !== 'hosted') throw connectionError('notShared')
    const { record, bytes } = readHomeBinding(reference)
    const codec = await this.#initialise()
    const port = await this.#openPort(record.scope, codec, bytes)
    try {
      await this.#refresh()
      const scope = toBinary(ProjectWorkspaceScopeSchema, record.scope)
      const connection = await this.#options.connect(port, codec, scope, signal)
      if (!sameBytes(connection.binding, bytes)) {
        const changed = connectionError('bindingChanged')
        connection.close(changed)
        throw changed
      }
      void connection.stopped.then(() => {
        // Nobody has closed it: the client is of no use any more.
        if (!signal.aborted) this.close()
      })
      return connection
    } catch (error) {
      port.close()
      throw error
    }
  }

  /** The device opens projects whose home is away too. When it can't, something is wrong with the client itself. */
  async #openPort(
    scope: ProjectWorkspaceScope,
    codec: HostedProjectCodec,
    binding: Uint8Array,
  ): Promise<LocalHostedProjectPort> {
    try {
      const { handle } = await this.execute({ case: 'openProject', value: { scope } })
      return new LocalHostedProjectPort(this, handle, codec, binding)
    } catch (error) {
      this.close()
      throw error
    }
  }

  #pollLater(): void {
    this.#pollTimer = setTimeout(() => void this.#poll(), POLL_MS)
  }

  async #poll(): Promise<void> {
    try {
      await this.#refresh()
      this.#pollLater()
    } catch {
      this.close()
    }
  }

  async #refresh(): Promise<void> {
    this.#adopt(await this.#options.bridge.status(this.#requireHandle()))
  }

  #adopt(answer: unknown): void {
    this.#requireLogin()
    const view = readClientView(answer)
    const held = this.#view
    if (held && held.connectionHandle !== view.connectionHandle) throw connectionError('lost')
    if (!held || view.revision >= held.revision) this.#view = view
    this.#seenAt = performance.now()
  }

  /** Nothing that belongs to one login may reach another. */
  #requireLogin(): void {
    const { currentLogin } = this.#options
    if (!this.isClosed && this.#login !== undefined && currentLogin() === this.#login) return
    this.close()
    throw connectionError('loginChanged')
  }

  #requireHandle(): string {
    this.#requireLogin()
    if (!this.#view) throw connectionError('notReady')
    return this.#view.connectionHandle
  }

  #closeClient(connectionHandle: string): void {
    // The shell closes it anyway once it hears no more of the device, or of this page.
    this.#options.bridge.close(connectionHandle).catch(() => {})
  }
}

function isSameScope(left: ProjectWorkspaceScope | undefined, right: ProjectWorkspaceScope): boolean {
  return left !== undefined && sameEncoding(ProjectWorkspaceScopeSchema, left, right)
}
