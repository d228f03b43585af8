import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { useLasting } from '../../../shell/support/use-lasting.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { CollaborationServiceClient, ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'
import type { ConnectionLease } from '../hosted/session/project-connection-pool.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import { createFreshnessPoller } from '../stores/freshness-poller.ts'
import { type ConnectionPhase, SharedProjectReconnector } from './shared-project-reconnector.ts'
import { SharedProjectViewState } from './shared-project-view-state.ts'

export interface OpenProjectOptions {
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

/** The one project that a page shows, kept open as long as the calling scope lives. */
export function useOpenProject(options: OpenProjectOptions) {
  const { metadata, prepareConnection, acquire } = options
  const current = shallowRef<OpenProject>()
  const phase = ref<ConnectionPhase>('closed')
  const isMending = useLasting(() => phase.value === 'reconnecting')
  /** Whether there is anything to say. Mostly the connection is back, or known to be over, before one could read that. */
  const isLost = computed(() => (phase.value === 'reconnecting' ? isMending.value : phase.value !== 'ready'))
  /** Outlives connections, so that nothing of what the member does is lost with them. */
  const viewState = shallowRef(new SharedProjectViewState())
  const openingId = ref('')
  const error = ref('')
  const authenticationRequired = ref(false)
  /** Whether there is no project any more to which this member could connect. */
  const hasNoAccess = ref(false)
  let opening = new AbortController()
  let connections = 0

  function tell(failure: unknown): void {
    const status = failure instanceof CollaborationServiceError ? failure.status : 0
    authenticationRequired.value = status === 401
    hasNoAccess.value = status === 403 || status === 404
    error.value = (failure instanceof Error && failure.message) || translate('sharedProject.operationFailed')
  }

  function forgetFailure(): void {
    authenticationRequired.value = false
    hasNoAccess.value = false
    error.value = ''
  }

  const reconnector = new SharedProjectReconnector<SharedProjectConnection>({
    prepare: prepareConnection,
    resolve: (projectId, signal) => metadata.project(projectId, signal),
    acquire,
    ready(project, { port }) {
      current.value = { project, port, connection: ++connections }
      forgetFailure()
    },
    phase(next, failure) {
      phase.value = next
      if (next !== 'ready') options.onInterrupted()
      if (failure !== undefined) tell(failure)
    },
  })

  function reset(): void {
    opening.abort()
    openingId.value = ''
    reconnector.close()
    viewState.value.close()
    viewState.value = new SharedProjectViewState()
    current.value = undefined
  }

  async function openBy(
    projectId: string,
    read: (signal: AbortSignal) => Promise<ProjectDirectoryEntry>,
  ): Promise<void> {
    reset()
    const { signal } = (opening = new AbortController())
    openingId.value = projectId
    forgetFailure()
    try {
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
      if (!signal.aborted) tell(failure)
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

  /** Drafts end with the window, so the engine asks before it closes. */
  function askBeforeClosing(event: BeforeUnloadEvent): void {
    if (viewState.value.hasUnpublishedFiles) event.preventDefault()
  }
  window.addEventListener('beforeunload', askBeforeClosing)
  onScopeDispose(() => {
    window.removeEventListener('beforeunload', askBeforeClosing)
    reset()
  })

  return {
    current,
    phase,
    isLost,
    viewState,
    openingId,
    error,
    authenticationRequired,
    hasNoAccess,
    reset,
    retry: () => reconnector.retry(),

    openRecord: (project: ProjectDirectoryEntry) => openBy(project.id, async () => project),

    async openById(projectId: string): Promise<void> {
      if (projectId === current.value?.project.id || projectId === openingId.value) return
      await openBy(projectId, (signal) => metadata.project(projectId, signal))
    },

    /** Whether the project may be left. Asks before unpublished changes are lost. */
    async mayLeave(): Promise<boolean> {
      if (!viewState.value.hasUnpublishedFiles) return true
      return clientFeedback.confirmAsync({
        title: translate('sharedProject.discardFileDraft'),
        content: translate('sharedProject.leaveFileDraft'),
        okText: translate('sharedProject.discardFileDraft'),
        variant: 'danger',
      })
    },
  }
}
