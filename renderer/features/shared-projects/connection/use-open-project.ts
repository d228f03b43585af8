import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { useLasting } from '../../../shell/support/use-lasting.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { CollaborationServiceClient, ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'
import type { ConnectionLease } from '../hosted/session/project-connection-pool.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import type { ProjectDrafts } from '../drafts/project-drafts.ts'
import { createFreshnessPoller } from '../stores/freshness-poller.ts'
import { type ConnectionPhase, SharedProjectReconnector } from './shared-project-reconnector.ts'
import { SharedProjectViewState } from './shared-project-view-state.ts'
import { useTypingPause } from './typing-pause.ts'

export interface OpenProjectOptions {
  /** What members do outlives pages. */
  drafts: Pick<ProjectDrafts, 'open' | 'know'>
  metadata: Pick<CollaborationServiceClient, 'project'>
  prepareConnection(signal: AbortSignal): Promise<void>
  acquire(reference: HostedProjectReference, signal: AbortSignal): Promise<ConnectionLease<SharedProjectConnection>>
  onOpened(projectId: string): void
  /** The connection has gone. What belongs to it has to go too. */
  onInterrupted(): void
}

export interface OpenProject {
  project: ProjectDirectoryEntry
  port: SharedProjectConnection
  /** Another number for each connection. */
  connection: number
}

/** Why a project is out of reach, as far as that is known. */
export type Absence = 'service' | 'owner'

/** The one project that a page shows, kept open as long as the calling scope lives. */
export function useOpenProject(options: OpenProjectOptions) {
  const { metadata, prepareConnection, acquire, drafts } = options
  const current = shallowRef<OpenProject>()
  const phase = ref<ConnectionPhase>('closed')
  const isMending = useLasting(() => phase.value === 'reconnecting')
  /** Whether there is anything to say. Mostly the connection is back, or known to be over, before one could read that. */
  const isLost = computed(() => (phase.value === 'reconnecting' ? isMending.value : phase.value !== 'ready'))
  /** The connection was given up, and there has been no other since. */
  const isAway = ref(false)
  /** Outlives connections and pages, so that nothing of what the member does is lost with them. */
  const viewState = shallowRef(new SharedProjectViewState())
  const openingId = ref('')
  /** The project that didn't open. */
  const failedId = ref('')
  const error = ref('')
  const authenticationRequired = ref(false)
  /** Whether there is no project any more to which this member could connect. */
  const hasNoAccess = ref(false)
  const absence = ref<Absence>()
  const typing = useTypingPause()
  let opening = new AbortController()
  let connections = 0
  /** Another connection is there, and takes over as soon as nobody writes. */
  let isTakingOver = false

  function tell(failure: unknown): void {
    const isService = failure instanceof CollaborationServiceError
    const status = isService ? failure.status : 0
    authenticationRequired.value = status === 401
    hasNoAccess.value = status === 403 || status === 404
    absence.value = isService ? (status === 0 || status >= 500 ? 'service' : undefined) : 'owner'
    error.value = (failure instanceof Error && failure.message) || translate('sharedProject.operationFailed')
    if (hasNoAccess.value) viewState.value.forgetScreen()
  }

  function forgetFailure(): void {
    authenticationRequired.value = false
    hasNoAccess.value = false
    absence.value = undefined
    failedId.value = ''
    error.value = ''
  }

  const reconnector = new SharedProjectReconnector<SharedProjectConnection>({
    prepare: prepareConnection,
    resolve: (projectId, signal) => metadata.project(projectId, signal),
    acquire,
    ready(project, { port }) {
      isTakingOver = current.value !== undefined || failedId.value !== ''
      // The screen is made anew. Whoever writes in it does so without noticing.
      const takeOver = () => {
        current.value = { project, port, connection: ++connections }
        isTakingOver = false
        isAway.value = false
        phase.value = 'ready'
        forgetFailure()
      }
      if (isTakingOver) typing.whenQuiet(takeOver)
      else takeOver()
    },
    phase(next, failure) {
      if (next === 'ready' && isTakingOver) return
      typing.cancel()
      isTakingOver = false
      phase.value = next
      // Whoever writes does so to the end of the line, and goes on in what takes the screen's place.
      if (next === 'paused') typing.whenQuiet(() => (isAway.value = true))
      if (next !== 'ready') options.onInterrupted()
      if (failure !== undefined) tell(failure)
    },
  })

  function reset(): void {
    opening.abort()
    openingId.value = ''
    reconnector.close()
    viewState.value.forgetScreen()
    viewState.value = new SharedProjectViewState()
    current.value = undefined
    isAway.value = false
  }

  async function openBy(
    projectId: string,
    read: (signal: AbortSignal) => Promise<ProjectDirectoryEntry>,
  ): Promise<void> {
    // What its member has left there stays on the screen meanwhile.
    const isTriedAgain = failedId.value === projectId
    if (isTriedAgain) opening.abort()
    else {
      reset()
      forgetFailure()
    }
    const { signal } = (opening = new AbortController())
    openingId.value = projectId
    try {
      if (!isTriedAgain) {
        const state = await drafts.open(projectId)
        signal.throwIfAborted()
        state.forgetScreen()
        viewState.value = state
      }
      await prepareConnection(signal)
      signal.throwIfAborted()
      const project = await read(signal)
      signal.throwIfAborted()
      if (project.status === 'revoked') throw new CollaborationServiceError('ended', { status: 404 })
      if (!project.ref || project.status !== 'active') throw new Error(translate('sharedProject.notReady'))
      const lease = await acquire(project.ref, signal)
      if (signal.aborted) {
        lease.release()
        return
      }
      reconnector.adopt(project, lease)
      options.onOpened(project.id)
    } catch (failure) {
      if (signal.aborted) return
      tell(failure)
      failedId.value = projectId
    } finally {
      if (!signal.aborted) openingId.value = ''
    }
  }

  // Whoever comes back to the window, or gets back their network, needn't ask for the project themselves.
  createFreshnessPoller({
    enabled: () => phase.value === 'paused' && !hasNoAccess.value,
    busy: () => false,
    refresh: () => reconnector.retry(),
  })
  onScopeDispose(reset)

  return {
    current,
    phase,
    isLost,
    isAway,
    viewState,
    openingId,
    failedId,
    error,
    authenticationRequired,
    hasNoAccess,
    absence,
    reset,
    forgetFailure,
    retry: () => reconnector.retry(),

    openRecord: (project: ProjectDirectoryEntry) => openBy(project.id, async () => project),

    /** Whoever chooses a project that was given up wants to know whether it can be reached by now. */
    async openById(projectId: string): Promise<void> {
      if (projectId === openingId.value) return
      if (projectId === current.value?.project.id) reconnector.retry()
      else await openBy(projectId, (signal) => metadata.project(projectId, signal))
    },
  }
}
