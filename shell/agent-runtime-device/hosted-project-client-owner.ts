/*
 * Binds pages to the device's client streams, and relays their calls while the stream stays fresh.
 * `open` puts a client into the map and starts `#follow`, which reads the stream in the
 * background: the first state settles `open`, later ones update the held state and `seenAt`. Calls
 * that use the client pass `#requireClient` first, and those that wait for the device check again
 * afterwards, since the client may have ended meanwhile. Endings go through `#end`, which frees
 * the page's place and aborts the stream, so that `#follow` can finish.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { type HostedClientState, type HostedClientView, newerState } from './hosted-client-state.ts'
import { HostedProjectFailure, requirePageId } from './hosted-project-failure.ts'

export interface HostedProjectClientOptions {
  runtimeClient(): RuntimeServiceClient
  controlPlane: Pick<DeviceProductControlPlane, 'openHostedProjectClient'>
  /** Opens a folder in the system, for that page. */
  revealWorkspaceDirectory?(pageId: number, directory: string): Promise<void>
}

/** A page's client, for as long as the device keeps telling of it. */
interface PageClient {
  readonly page: number
  readonly connectionHandle: string
  readonly runtime: RuntimeServiceClient
  /**
   * Aborted by `#end`; its signal is what the device's stream listens to.
   */
  readonly life: AbortController
  /**
   * Null until the first state has come. Replaced as a whole, so code that waited must read it
   * again.
   */
  state: HostedClientState | null
  /**
   * When the stream last told a state, by `performance.now()`. Replies to calls do not move it, so
   * a busy page cannot keep a silent client alive.
   */
  seenAt: number
  /**
   * Settles when `#follow` is through with its clean-up; `close` waits for it.
   */
  followed: Promise<void>
}

/**
 * A client that has passed `#ensureLive`, so its state is there.
 */
type LiveClient = PageClient & { state: HostedClientState }
type Action = NonNullable<Parameters<RuntimeServiceClient['hostedProjectExecute']>[0]['action']>
type Reply = Awaited<ReturnType<RuntimeServiceClient['hostedProjectExecute']>>
type HostedResult = Pick<Reply, 'handle'> & Partial<Omit<Reply, 'handle' | 'state'>>

const MAX_CLIENTS = 4
const OPEN_TIMEOUT_MS = 30_000
const STALE_AFTER_MS = 4000
const EXECUTE_DEADLINE_MS = 35_000
/** The member may be choosing a file. */
const CHOICE_DEADLINE_MS = 95_000
const RECEIVE_DEADLINE_MS = 5000

/**
 * Keeps the clients by which pages reach shared projects, one a page. The device has them; a page holds but a handle made
 * here, and whoever uses a wrong one loses the client. Values of pages are foreign, whatever their type.
 */
export class HostedProjectClientOwner {
  readonly #options: HostedProjectClientOptions
  readonly #clients = new Map<number, PageClient>()

  constructor(options: HostedProjectClientOptions) {
    this.#options = options
  }

  async open(pageId: unknown): Promise<HostedClientView> {
    const page = requirePageId(pageId, 'INVALID_RENDERER_ID')
    // No wait lies between these checks and the entry in the map, so two calls at once cannot both
    // take the page's place or the last free one.
    if (this.#clients.has(page)) throw new HostedProjectFailure('HOSTED_CLIENT_ALREADY_OPEN')
    if (this.#clients.size >= MAX_CLIENTS) throw new HostedProjectFailure('HOSTED_CLIENT_CAPACITY')
    const client: PageClient = {
      page,
      connectionHandle: randomUUID(),
      runtime: this.#options.runtimeClient(),
      life: new AbortController(),
      state: null,
      seenAt: -Infinity,
      followed: Promise.resolve(),
    }
    this.#clients.set(page, client)
    const opened = Promise.withResolvers<HostedClientView>()
    // Not awaited: it runs as long as the client does, while the caller waits just for the first
    // state.
    client.followed = this.#follow(client, opened)
    return opened.promise
  }

  async status(pageId: unknown, connectionHandle: unknown): Promise<HostedClientView> {
    return viewOf(this.#requireClient(pageId, connectionHandle))
  }

  async execute(pageId: unknown, connectionHandle: unknown, request: unknown): Promise<HostedResult> {
    const client = this.#requireClient(pageId, connectionHandle)
    // A missing request becomes an empty object, so the action is undefined instead of the access
    // throwing.
    const { action } = (request ?? {}) as { action?: Action }
    return filledResults(await this.#ask(client, action))
  }

  /** Shows the folder in which a member edits files of the project. Only the device says where it lies. */
  async revealWorkspaceEdit(
    pageId: unknown,
    connectionHandle: unknown,
    projectHandle: unknown,
    consentId: unknown,
    editId: unknown,
  ): Promise<void> {
    const client = this.#requireClient(pageId, connectionHandle)
    const reveal = this.#options.revealWorkspaceDirectory
    ensureEditor(reveal && isCanonicalUuid(projectHandle) && isCanonicalUuid(consentId))
    ensureEditor(isCanonicalUuid(editId) && client.state.currentProjectHandles.includes(projectHandle))

    const operation = { case: 'location', value: { value: editId } } as const
    const value = { projectHandle, consentId: { value: consentId }, operation }
    const { workspaceEditResult } = await this.#ask(client, { case: 'workspaceEdit', value })
    const result = workspaceEditResult?.result
    // Asked a second time because `#ask` may have taken over a newer state in which the project is
    // gone.
    ensureEditor(client.state.currentProjectHandles.includes(projectHandle))
    // The answer must be about the edit that was asked for, or a folder of another edit would
    // open.
    ensureEditor(result?.case === 'location' && result.value.editId?.value === editId)
    const { directory } = result.value
    // A relative path would depend on the shell's working directory, and a NUL character cannot be
    // part of a path.
    ensureEditor(path.isAbsolute(directory) && !directory.includes('\0'))
    await reveal(client.page, directory)
    this.#ensureLive(client)
  }

  /** The next records of a lane, none when none has come for a while. */
  async receive(pageId: unknown, connectionHandle: unknown, laneHandle: unknown): Promise<{ records: Uint8Array[] }> {
    const client = this.#requireClient(pageId, connectionHandle)
    const request = { clientHandle: client.state.clientHandle, laneHandle: laneHandle as string }
    const { record, moreRecords } = await client.runtime.hostedProjectReceive(request, {
      deadlineMs: RECEIVE_DEADLINE_MS,
    })
    // An empty first record stands for no records at all; `moreRecords` then goes unread.
    const records = record.length > 0 ? [record, ...moreRecords] : []
    try {
      this.#ensureLive(client)
    } catch (error) {
      // The page no longer gets these bytes, so they are overwritten before the failure goes on.
      for (const each of records) each.fill(0)
      throw error
    }
    return { records }
  }

  /** Without a handle, whatever the page has. */
  async close(pageId: unknown, connectionHandle?: unknown): Promise<void> {
    const client = this.#clients.get(requirePageId(pageId, 'INVALID_RENDERER_ID'))
    // A handle of an earlier client is ignored here, so a late `close` does not hit the client
    // opened since.
    if (!client || (connectionHandle !== undefined && connectionHandle !== client.connectionHandle)) return
    this.#end(client)
    await client.followed
  }

  async closeAll(): Promise<void> {
    await Promise.all([...this.#clients.keys()].map((page) => this.close(page)))
  }

  /** Never rejects: whoever opens the client hears of the first failure, and later ones show by its absence. */
  async #follow(client: PageClient, opened: PromiseWithResolvers<HostedClientView>): Promise<void> {
    // Runs until the first state arrives. Rejecting before `#end` makes the caller see the timeout
    // and not the abort that follows from it.
    const timeout = setTimeout(() => {
      opened.reject(new HostedProjectFailure('HOSTED_CLIENT_OPEN_TIMEOUT'))
      this.#end(client)
    }, OPEN_TIMEOUT_MS)
    const { runtime: runtimeClient, life } = client
    try {
      const states = this.#options.controlPlane.openHostedProjectClient({ runtimeClient, signal: life.signal })
      for await (const reported of states) {
        // A state may still arrive after the client has ended; it must not revive it.
        if (!this.#isKept(client)) break
        // Throws on a senseless state or another client's, which leads through `catch` and
        // `finally` to the end of this client.
        client.state = newerState(client.state, reported)
        client.seenAt = performance.now()
        clearTimeout(timeout)
        // Has an effect only the first time, as a settled promise ignores further calls; the same
        // holds for the rejection below.
        opened.resolve(viewOf(client as LiveClient))
      }
      // Reached when the stream ends by itself or the loop breaks. Both count as failure, so
      // `open` does not wait forever.
      throw unavailable()
    } catch (error) {
      opened.reject(error)
    } finally {
      clearTimeout(timeout)
      this.#end(client)
    }
  }

  async #ask(client: LiveClient, action: Action | undefined): Promise<Reply> {
    const deadlineMs = letsTheMemberChoose(action) ? CHOICE_DEADLINE_MS : EXECUTE_DEADLINE_MS
    const request = { clientHandle: client.state.clientHandle, action }
    const reply = await client.runtime.hostedProjectExecute(request, { deadlineMs })
    try {
      // Checked before the state is taken over, so that an ended client is not updated. If either
      // step throws, the content of a file chunk is zeroed, as the page will not get it.
      this.#ensureLive(client)
      client.state = newerState(client.state, reply.state)
    } catch (error) {
      const result = reply.workspaceEditResult?.result
      if (result?.case === 'chunk') result.value.content.fill(0)
      throw error
    }
    return reply
  }

  #requireClient(pageId: unknown, connectionHandle: unknown): LiveClient {
    const client = this.#clients.get(requirePageId(pageId, 'INVALID_RENDERER_ID'))
    if (!client) throw unavailable()
    if (client.connectionHandle !== connectionHandle) {
      // Ends the client that the page has now, not the one that the handle once named.
      this.#end(client)
      throw unavailable()
    }
    this.#ensureLive(client)
    return client
  }

  /** An answer that comes late ends only its own client, never the one that the page has opened since. */
  #ensureLive(client: PageClient): asserts client is LiveClient {
    // Before the first state `seenAt` is -Infinity, which makes the age infinite. With a state
    // seen at 1000, a call at 4999 passes and one at 5000 ends the client. No timer watches for
    // silence; it is noticed on use.
    if (this.#isKept(client) && client.state && performance.now() - client.seenAt < STALE_AFTER_MS) return
    this.#end(client)
    throw unavailable()
  }

  #isKept(client: PageClient): boolean {
    // Compares the object and not the page number, since the page may have a newer client in the
    // same place.
    return this.#clients.get(client.page) === client
  }

  #end(client: PageClient): void {
    // Can be called repeatedly: a client that has lost its place deletes nothing, and a second
    // abort has no effect.
    if (this.#isKept(client)) this.#clients.delete(client.page)
    client.life.abort()
  }
}

function viewOf({ connectionHandle, state }: LiveClient): HostedClientView {
  // Picks the members one by one, so `clientHandle` stays out of what pages get.
  const { revision, currentProjectHandles, replicas } = state
  return { connectionHandle, current: true, revision, currentProjectHandles, replicas }
}

/** Only what the device has filled in. */
function filledResults(reply: Reply): HostedResult {
  // The state is left out on purpose of the type, since it holds the device's handle. Spreading a
  // false or undefined value below adds no member, so empty results vanish.
  const { handle, consentResult, workspaceEditResult, deviceResourceResult } = reply
  const { homeActivityAccess, replicaStorageResult } = reply
  return {
    handle,
    ...(consentResult.case && { consentResult }),
    ...(workspaceEditResult?.result.case && { workspaceEditResult }),
    ...(homeActivityAccess && { homeActivityAccess }),
    ...(replicaStorageResult && { replicaStorageResult }),
    ...(deviceResourceResult?.result.case && { deviceResourceResult }),
  }
}

/**
 * Only preparing a device resource gets the long deadline of 95 seconds; other actions, and a
 * missing one, get 35.
 */
function letsTheMemberChoose(action: Action | undefined): boolean {
  return action?.case === 'deviceResource' && action.value?.operation?.case === 'prepare'
}

function ensureEditor(condition: unknown): asserts condition {
  if (!condition) throw new HostedProjectFailure('HOSTED_EDITOR_UNAVAILABLE')
}

function unavailable(): HostedProjectFailure {
  return new HostedProjectFailure('HOSTED_CLIENT_UNAVAILABLE')
}
