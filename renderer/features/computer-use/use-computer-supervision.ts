/*
 * Asks for the system permissions, lists the displays and windows, picks one and then fetches a
 * preview of it again and again. One state ref steers it all: load leads into capture, and the
 * timer starts another capture only from "ready". Pausing and stopping can happen during any
 * await, so results that come late check for them before they set the state. It has to be called
 * during a component's setup, since it hooks into mounting and disposal.
 */
import type {
  ComputerUseDisplayTarget,
  ComputerUsePermissionsStatus,
  ComputerUseWindowTarget,
} from '@quillstead/types/computer-use'
import { computed, onMounted, onScopeDispose, ref, shallowRef } from 'vue'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../shell/text/translate.ts'
import type { SurfaceInstance, SurfaceRuntime } from '../../workbench-surfaces/surfaces/surface-types.ts'
import {
  computerUseFrameDataUrl,
  fetchComputerUseFrame,
  getComputerUsePermissionsStatus,
  listComputerUseTargets,
  missingComputerUsePermissions,
  openComputerUsePermissionSettings,
  requestComputerUsePermissions,
} from './computer-use-client.ts'

/** "capturing" and "ready" take turns while the user watches. */
export type SupervisionState = 'loading' | 'permission' | 'failed' | 'ready' | 'capturing' | 'paused' | 'stopping'

export type SupervisionTarget = ComputerUseDisplayTarget | ComputerUseWindowTarget

export interface SupervisionInputs {
  instance: SurfaceInstance
  runtime: Pick<SurfaceRuntime, 'updateViewState'>
  /** Ends the agent's run. */
  stop(): void
}

/**
 * The beat of the timer, not the gap between frames. A capture that starts on a beat and takes 5 s
 * misses the one at 4 s, so the next starts at 8 s.
 */
const FRAME_MS = 4000
/** After that the run can't be expected to end by itself any more. */
const MAX_STOP_MS = 10_000

/** Watches a screen or window on which the agent works. Ends with the calling component. */
export function useComputerSupervision({ instance, runtime, stop }: SupervisionInputs) {
  const state = ref<SupervisionState>('loading')
  const error = ref('')
  const permissions = shallowRef<ComputerUsePermissionsStatus>()
  const targets = shallowRef<readonly SupervisionTarget[]>([])
  // An empty id counts as none: a resourceId of '' with a selectedId of 'w2' gives 'w2'.
  const currentId = ref(instance.input.resourceId || instance.viewState.selectedId || '')
  // The choice not yet confirmed. It may differ from currentId until switchTarget takes it over.
  const chosenId = ref(currentId.value)
  const frame = ref('')
  const current = computed(() => targets.value.find(({ targetId }) => targetId === currentId.value))
  let isCapturing = false
  let stopping: ReturnType<typeof setTimeout> | undefined

  /** The user's own wish, which nothing that ends later may undo. */
  const isHeld = () => state.value === 'paused' || isStopping()
  const isStopping = () => state.value === 'stopping'

  // The error text is set even while the user holds the view; only the change of state is left out
  // then.
  function fail(failure: unknown, text: 'unavailable' | 'frameFailed' | 'permissionFailed', next: SupervisionState) {
    error.value = messageOf(failure) || translate(`desktop.vnext.surface.computer.${text}`)
    if (!isHeld()) state.value = next
  }

  function select(id: string) {
    currentId.value = id
    chosenId.value = id
    runtime.updateViewState({ selectedId: id })
  }

  async function load() {
    state.value = 'loading'
    error.value = ''
    try {
      permissions.value = await getComputerUsePermissionsStatus()
      if (missingComputerUsePermissions(permissions.value).length > 0) {
        if (!isStopping()) state.value = 'permission'
        return
      }
      const { displays, windows } = await listComputerUseTargets()
      targets.value = [...displays, ...windows]
      const usual = displays.find(({ isPrimary }) => isPrimary) ?? targets.value[0]
      // A target that is still listed stays selected. One that is gone gives way to the primary
      // display, then to the first entry, then to an empty id.
      select((current.value ?? usual)?.targetId ?? '')
    } catch (failure) {
      return fail(failure, 'unavailable', 'failed')
    }
    await capture()
  }

  async function authorize() {
    state.value = 'loading'
    error.value = ''
    try {
      // Only the missing kinds are asked for; without a known status the list is empty. The load
      // that follows checks afresh.
      const kinds = permissions.value ? missingComputerUsePermissions(permissions.value) : []
      permissions.value = (await requestComputerUsePermissions({ kinds, openSettings: true })).status
    } catch (failure) {
      return fail(failure, 'permissionFailed', 'permission')
    }
    await load()
  }

  async function capture() {
    if (isCapturing || isHeld()) return
    const target = current.value
    if (!target) {
      state.value = 'ready'
      return
    }
    isCapturing = true
    state.value = 'capturing'
    // Compares ids, not objects, because load replaces the whole list with new objects.
    const isStill = () => current.value?.targetId === target.targetId
    try {
      const scope =
        target.kind === 'window'
          ? ({ scopeType: 'window', windowId: target.windowId } as const)
          : ({ scopeType: 'display', displayId: target.displayId } as const)
      const captured = await fetchComputerUseFrame({ ...scope, preview: true })
      // A picture of a target that the user has left is dropped, or it would stand under the new
      // one's name.
      if (isStill()) frame.value = computerUseFrameDataUrl(captured) || captured.frameUrl || ''
      if (!isHeld()) state.value = 'ready'
    } catch (failure) {
      if (isStill()) fail(failure, 'frameFailed', 'failed')
    }
    // Has to be cleared before the call below, which would otherwise return at its first guard.
    isCapturing = false
    // The user has gone on to another one meanwhile.
    if (!isStill()) await capture()
  }

  function setPaused(isPaused: boolean) {
    state.value = isPaused ? 'paused' : 'ready'
    runtime.updateViewState({ payload: { ...instance.viewState.payload, observationPaused: isPaused } })
  }

  // The pause is lifted first, since capture does nothing while it lasts.
  function resume() {
    setPaused(false)
    void capture()
  }

  function emergencyStop() {
    if (isStopping()) return
    state.value = 'stopping'
    stop()
    stopping = setTimeout(() => {
      if (isStopping()) state.value = 'paused'
    }, MAX_STOP_MS)
  }

  // Coming back into focus doesn't undo this pause; the user has to resume.
  const pauseUnseen = () => {
    if (state.value === 'ready' || state.value === 'capturing') setPaused(true)
  }
  /** The user may come back from the system's settings. */
  const loadPermitted = () => {
    if (state.value === 'permission') void load()
  }
  let timer: ReturnType<typeof setInterval> | undefined
  onMounted(() => {
    window.addEventListener('blur', pauseUnseen)
    window.addEventListener('focus', loadPermitted)
    timer = setInterval(() => {
      if (state.value === 'ready') void capture()
    }, FRAME_MS)
    void load()
  })
  // The window and the timers outlive the component, so its listeners and both timers are removed
  // here.
  onScopeDispose(() => {
    window.removeEventListener('blur', pauseUnseen)
    window.removeEventListener('focus', loadPermitted)
    clearInterval(timer)
    clearTimeout(stopping)
  })

  return {
    state,
    error,
    targets,
    current,
    chosenId,
    frame,
    missing: computed(() => (permissions.value ? missingComputerUsePermissions(permissions.value) : [])),
    /** Not every system has settings for them. */
    hasSettings: computed(() => permissions.value?.screenRecording.canPrompt === true),
    load,
    authorize,
    /** Where it fails there are none. */
    openSettings: () => void openComputerUsePermissionSettings('all').catch(() => {}),
    // Selecting comes before resuming, so that a new capture sees the new target. One that still
    // runs notices the change at its end and starts again.
    switchTarget() {
      select(chosenId.value)
      frame.value = ''
      resume()
    },
    pause: () => setPaused(true),
    resume,
    emergencyStop,
  }
}
