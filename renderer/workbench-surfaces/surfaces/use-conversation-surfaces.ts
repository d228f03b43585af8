/*
 * Keeps the panels of the shown conversation and the page's address in step. An opening goes to
 * the manager first and then, through the queue, to the address, while a change of address,
 * conversation or workspace comes back through restoreFromRoute, which leaves alone what is
 * already shown. Openings and clearings each take a revision from the queue and check it again
 * after waiting, so a late one can't override a newer one. Everything that is displayed derives
 * from the manager's snapshot, which is replaced on each notice.
 */
import { computed, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { hasPanelRoom } from '../../shell/state/panel-room.ts'
import { trackSurfaceFailed, trackSurfaceOpened, trackSurfaceRecovered } from '../../shell/telemetry/telemetry.ts'
import { translate } from '../../shell/text/translate.ts'
import { createWorkbenchSurfaceManager } from './create-surface-manager.ts'
import { SerialOperationQueue } from './serial-operation-queue.ts'
import { createSurfaceActionHandler, type SurfaceCommands } from './surface-actions.ts'
import { hasSurfaceWorkspaceAuthority, surfaceWorkspaceBinding } from './surface-input.ts'
import { isSurfaceKind, surfaceTitleKey } from './surface-kinds.ts'
import { RESOURCE_BOUND_SURFACE_KINDS } from './surface-resource-observer.ts'
import { surfaceRouteQuery } from '../../conversation/domain/surface-route-query.ts'
import type {
  SurfaceInput,
  SurfaceInstance,
  SurfaceKind,
  SurfaceRevealOptions,
  SurfaceWidthKind,
} from './surface-types.ts'

export interface ConversationSurfacesInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: Readonly<Ref<string>>
  controller: Readonly<Ref<SurfaceCommands | undefined>>
  workspace: Readonly<Ref<{ id: string; path: string; runtimeScopeId: string } | undefined>>
  participant: Readonly<Ref<{ executionScopeKey: string; capabilities: readonly string[] } | undefined>>
  /** A preview leaves its address alone. */
  isPreview: Readonly<Ref<boolean>>
  errorMessage: Ref<string>
  /** Whether there is a panel of that kind. */
  canShow: (kind: SurfaceKind) => boolean
}

/** Stands for a conversation that has no id yet. */
export const NEW_CONVERSATION = 'new'
const DEFAULT_WIDTH = 420
/**
 * A kind that isn't listed has no maximum here, and maxWidth is then undefined.
 */
const MAX_WIDTHS: Partial<Record<SurfaceWidthKind, number>> = { 'files-preview': 1440, 'skill-package': 960 }

/** The panels of the conversation on the screen. The address names the one that is shown, so it outlives a reload. */
export function useConversationSurfaces(inputs: ConversationSurfacesInputs) {
  const { conversationId, controller, workspace, participant, isPreview, errorMessage, canShow } = inputs
  const route = useRoute()
  const router = useRouter()
  const logger = getLogger('ConversationSurfaceDiagnostics')
  const { manager: runtime, dispose } = createWorkbenchSurfaceManager()
  const queue = new SerialOperationQueue()
  // Shallow, so what is computed from it reruns when another snapshot object arrives, not when
  // something inside one is altered.
  const snapshot = shallowRef(runtime.snapshot)
  runtime.subscribe((next) => (snapshot.value = next))
  // A panel closed with the reason "system" leaves the address as it is. Whoever closes one that
  // way has to clear the address too if it shouldn't name the panel any longer.
  runtime.subscribeEvents(({ reason }) => {
    if (reason === 'user') void clearSurfaceRoute()
  })
  // The new revision comes first, so that an opening still waiting in the queue finds itself
  // outdated and doesn't navigate after the scope has ended.
  onScopeDispose(() => {
    queue.begin()
    dispose()
  })

  const sessionId = computed(() => conversationId.value || NEW_CONVERSATION)
  const active = computed(() => snapshot.value.active)
  const widthKind = computed(() => active.value && surfaceWidthKind(active.value))
  const width = computed(() => {
    // The widths are part of the snapshot, from which a change is heard.
    void snapshot.value.widths
    return widthKind.value ? runtime.width(widthKind.value) : DEFAULT_WIDTH
  })
  // Without a participant this is an empty set, since new Set(undefined) has no members.
  // "computer.control" is left out even when the participant has it.
  const capabilities = computed(
    () => new Set(participant.value?.capabilities.filter((name) => name !== 'computer.control')),
  )

  /** Of the conversation that was made beside an open browser, until it is on the screen. */
  let boundId = ''
  // Runs synchronously, so the manager has changed conversations before anyone reads the snapshot
  // under the new id. Being immediate and placed before the route watcher, it also activates the
  // first conversation before restoreFromRoute runs for the first time.
  watch(
    sessionId,
    (id) => {
      // Read and cleared at once, so a binding counts for the next change of id only. If the user
      // goes to another conversation instead, no browser is carried over.
      const isBound = id === boundId
      boundId = ''
      queue.begin()
      // The browser belongs to the conversation "new" by its id and input, so it is closed while
      // that one is still active and opened afresh under the new id. The reason "system" keeps the
      // listener above from clearing the address.
      if (isBound) runtime.close({ discardDirty: true, reason: 'system' })
      runtime.activateConversation(id)
      if (isBound) void openSurface('browser')
    },
    { immediate: true, flush: 'sync' },
  )
  // Only a change counts: whatever else the conversation tells leaves the panels as they are.
  watch(
    [
      () => route.query['surface'],
      () => route.query['resource_id'],
      () => route.query['surface_preview'],
      () => route.params['activityId'],
      sessionId,
      () => JSON.stringify(surfaceWorkspaceBinding(buildSurfaceInput('files'))),
    ],
    restoreFromRoute,
    { immediate: true },
  )

  // Values that are missing are left out instead of being set to undefined. For example, "files"
  // with "src/a.ts" gets requestedPath and no resourceId, while "subagent" with "s1" gets "s1" as
  // both resourceId and activityId.
  function buildSurfaceInput(kind: SurfaceKind, resourceId?: string): SurfaceInput {
    const { id: workspaceId, runtimeScopeId: runtimeWorkspaceId, path: workspacePath } = workspace.value ?? {}
    const runtimeScopeKey = participant.value?.executionScopeKey
    return {
      kind,
      conversationId: sessionId.value,
      ...(resourceId && { [kind === 'files' ? 'requestedPath' : 'resourceId']: resourceId }),
      ...(resourceId && RESOURCE_BOUND_SURFACE_KINDS.includes(kind) && { activityId: resourceId }),
      ...(workspaceId && { workspaceId }),
      ...(runtimeWorkspaceId && { runtimeWorkspaceId }),
      ...(workspacePath && { workspacePath }),
      ...(runtimeScopeKey && { runtimeScopeKey }),
      sessionIds: conversationId.value ? [conversationId.value] : [],
    }
  }

  /** Never rejects: the panel or the user hears what went wrong. */
  async function openSurface(
    kind: SurfaceKind,
    resourceId?: string,
    overrides: Partial<SurfaceInput> = {},
  ): Promise<void> {
    // Taken before anything is awaited, so of several openings in a row only the last is current.
    // The session is noted as well, because the id can change during the wait.
    const revision = queue.begin()
    const session = sessionId.value
    // Has to be read before the manager opens the panel, which may replace the failed one.
    const hadFailed = active.value?.kind === kind && active.value.lifecycle === 'error'
    try {
      const input = { ...buildSurfaceInput(kind, resourceId), ...overrides }
      runtime.open(input, { capabilities: capabilities.value })
    } catch (error) {
      reportFailure('Surface runtime rejected open request', kind, error)
      errorMessage.value = messageOf(error) || translate('desktop.vnext.surface.invalidInput')
      return
    }
    if (failAsAsked(kind)) return
    try {
      // The panel is already open at this point; only the address waits its turn. A preview skips
      // that step but still counts as opened.
      if (!isPreview.value) await queue.enqueue(() => showInRoute(revision, session, kind, resourceId))
    } catch (error) {
      // Something newer has taken over, and the panel now active must not be marked as failed on
      // behalf of this one.
      if (!queue.isCurrent(revision)) return
      if (active.value?.lifecycle !== 'error') runtime.fail(error)
      reportFailure('Surface controller failed to open', kind, error)
      return
    }
    if (!queue.isCurrent(revision)) return
    trackSurfaceOpened(kind, { sessionId: session })
    if (hadFailed) trackSurfaceRecovered(kind, { sessionId: session })
  }

  /** Answers whether a panel has opened. Never rejects, and leaves the address alone. */
  async function revealSurface(
    kind: SurfaceKind,
    resourceId: string | undefined,
    { overrides, ...reveal }: SurfaceRevealOptions & { overrides?: Partial<SurfaceInput> },
  ): Promise<boolean> {
    // Without room, only the kind that is already shown may be revealed, as it takes no further
    // space. With "diff" shown, a reveal of "diff" goes on and one of "activity" answers false.
    if (!canShow(kind) || (!hasPanelRoom.value && active.value?.kind !== kind)) return false
    try {
      const input = { ...buildSurfaceInput(kind, resourceId), ...overrides }
      // No revision is taken, so a reveal doesn't outdate an opening that still waits for the
      // address.
      const opened = runtime.reveal(input, { ...reveal, capabilities: capabilities.value })
      if (opened) trackSurfaceOpened(kind, { sessionId: sessionId.value })
      return opened !== undefined
    } catch (error) {
      reportFailure('Surface runtime rejected auto-reveal', kind, error)
      return false
    }
  }

  /** The user may have gone elsewhere while this waited, and isn't pulled back. */
  async function showInRoute(revision: number, session: string, kind: SurfaceKind, resourceId?: string): Promise<void> {
    if (!queue.isCurrent(revision) || sessionId.value !== session) return
    // Without a controller the address is replaced, not pushed, so opening panels adds no steps to
    // the browser's history.
    if (controller.value) await controller.value.openSurface(kind, resourceId)
    else await router.replace({ path: route.path, query: surfaceRouteQuery(route.query, kind, resourceId) })
  }

  /** Previews show how a panel looks that has failed. */
  function failAsAsked(kind: SurfaceKind): boolean {
    if (route.query['surface_error'] !== '1') return false
    const failure = new Error(translate('desktop.vnext.surface.previewFailure'))
    runtime.fail(failure)
    reportFailure('Surface preview failure injected by route', kind, failure)
    return true
  }

  function restoreFromRoute(): void {
    // While an opening or clearing is under way the address may still name the former panel, and
    // restoring from it would undo what was just asked for.
    if (queue.busy) return
    const { surface, surface_preview, resource_id } = route.query
    const activityId = route.params['activityId']
    // The query goes before the path: on the page of activity "a1", a query with surface "diff"
    // and resource_id "e7" opens the diff of "e7". Only without either surface parameter does the
    // path open "activity" for "a1".
    const kind = surface ?? surface_preview ?? (activityId && 'activity')
    if (!isSurfaceKind(kind) || !canShow(kind)) return
    const resourceId = surface || surface_preview ? resource_id : activityId
    // A parameter given several times arrives as an array and counts as no resource.
    const input = buildSurfaceInput(kind, typeof resourceId === 'string' ? resourceId : undefined)
    // The conversation tells its folder once it is open.
    if (!hasSurfaceWorkspaceAuthority(input) || isShown(input, active.value)) return
    try {
      // Goes straight to the manager: the address already names the panel, so there is nothing to
      // write back, and no opening is counted.
      runtime.open(input, { capabilities: capabilities.value })
      failAsAsked(kind)
    } catch (error) {
      reportFailure('Route Surface restore failed', kind, error)
      errorMessage.value = messageOf(error) || translate('desktop.vnext.surface.invalidInput')
    }
  }

  async function clearSurfaceRoute(): Promise<void> {
    const revision = queue.begin()
    const session = sessionId.value
    try {
      await queue.enqueue(async () => {
        if (!queue.isCurrent(revision) || sessionId.value !== session) return
        // Only the parameters that concern panels are taken out; the rest of the query is kept.
        const { surface, surface_preview, resource_id, surface_error, ...query } = route.query
        const isNamed = [surface, surface_preview, resource_id, surface_error].some((value) => value !== undefined)
        const { activityId } = route.params
        // The path of an activity names a panel by itself, so removing the query isn't enough and
        // the path goes back to the conversation's own. The id is encoded: "c 1" becomes "c%201".
        const path = activityId ? `/workbench/conversations/${encodeURIComponent(session)}` : route.path
        if (isNamed || activityId) await router.replace({ path, query })
      })
    } catch (error) {
      logger.error('Surface route cleanup failed', error, { conversationId: session })
    }
  }

  function reportFailure(what: string, kind: SurfaceKind, error: unknown): void {
    trackSurfaceFailed(kind, error, { sessionId: sessionId.value })
    logger.error(what, error, { kind, conversationId: sessionId.value })
  }

  return {
    runtime,
    active,
    /** The new conversation has got its id. Answers whether the browser stays open beside it. */
    bindConversation(id: string): boolean {
      // Has to be called before conversationId gets the new id. Afterwards sessionId is no longer
      // "new", and the synchronous watcher has already looked at boundId.
      const hasBrowser = sessionId.value === NEW_CONVERSATION && active.value?.kind === 'browser'
      if (hasBrowser) boundId = id
      return hasBrowser
    },
    open: computed(() => active.value !== undefined),
    label: computed(() =>
      translate(active.value ? surfaceTitleKey(active.value.kind) : 'desktop.vnext.surface.workspace'),
    ),
    width,
    widthKind,
    maxWidth: computed(() => widthKind.value && MAX_WIDTHS[widthKind.value]),
    openSurface,
    revealSurface,
    clearSurfaceRoute,
    handleAction: createSurfaceActionHandler(controller, errorMessage, runtime),
  }
}

/** Files are shown wider than their list. */
function surfaceWidthKind({ kind, viewState }: SurfaceInstance): SurfaceWidthKind {
  return kind === 'files' && viewState.payload?.['fileViewMode'] === 'preview' ? 'files-preview' : kind
}

function isShown(wanted: SurfaceInput, shown: SurfaceInstance | undefined): boolean {
  // A panel that is suspended or has failed doesn't count as shown, so the address can bring it
  // back.
  if (!shown || shown.kind !== wanted.kind || shown.lifecycle !== 'active') return false
  const { input } = shown
  // Compares only what the address and workspace determine. A payload isn't among it, so a panel
  // that was opened with one isn't opened again without it once the address has caught up.
  const isSame = input.resourceId === wanted.resourceId && input.requestedPath === wanted.requestedPath
  return isSame && input.workspacePath === wanted.workspacePath && input.workspaceId === wanted.workspaceId
}
