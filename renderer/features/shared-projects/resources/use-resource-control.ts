/*
 * Polls the status of one grant and sends the member's take-over and resume through the same run
 * function, so only one request is under way at a time. Each finished request sets the timer for
 * the next look. Another source or grant, or the end of the scope, stops the chain.
 */
import type { LocalDeviceInteractionStatus } from '@quillstead/agent-protocol/local_device_resource'
import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { MessageKey } from '../../../shell/text/translate.ts'
import type { LocalDeviceResources } from '../hosted/lending/local-device-resources.ts'

export type ControlSource = Pick<
  LocalDeviceResources,
  'interactionStatus' | 'takeOverInteraction' | 'resumeInteraction'
>

/**
 * Counted from the end of a request, so slow answers don't pile up.
 */
const LOOK_MS = 2000

/** Who uses a browser or desktop that is lent, with a way to take it back for a while. */
export function useResourceControl(inputs: { readonly source: ControlSource; readonly grantId: string }) {
  const status = shallowRef<LocalDeviceInteractionStatus>()
  const isBusy = ref(false)
  const error = ref<MessageKey>()
  let current = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDisposed = false

  function forget(): void {
    current += 1
    clearTimeout(timer)
    isBusy.value = false
    status.value = undefined
  }

  async function run(failure: MessageKey, ask: () => Promise<LocalDeviceInteractionStatus>): Promise<void> {
    if (isBusy.value || isDisposed) return
    // Any request replaces the look that was due; otherwise a second chain of timers would start.
    clearTimeout(timer)
    const own = ++current
    isBusy.value = true
    error.value = undefined
    let answer: LocalDeviceInteractionStatus | undefined
    try {
      answer = await ask()
    } catch {
      if (own === current) error.value = failure
    }
    // After forget a late answer is neither shown nor followed by another look.
    if (own !== current) return
    // A failure leaves answer undefined, so the old status disappears, but looking goes on.
    status.value = answer
    isBusy.value = false
    timer = setTimeout(() => void look(), LOOK_MS)
  }

  function look(): Promise<void> {
    const { source, grantId } = inputs
    return run('sharedProject.resourceControlUnavailable', () => source.interactionStatus(grantId))
  }

  watch(
    [() => inputs.source, () => inputs.grantId],
    () => {
      // Must come first: it resets isBusy, without which the new look would be turned away.
      forget()
      void look()
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    isDisposed = true
    forget()
  })

  return {
    status,
    isBusy,
    error,
    look,
    takeOver() {
      const { source, grantId } = inputs
      return run('sharedProject.resourceControlUnknown', () => source.takeOverInteraction(grantId))
    },
    /** Ends the pause that the member sees, and no later one. */
    resume() {
      const { source, grantId } = inputs
      // Taken from the status shown at the time of the call; without one it is 0n.
      const revision = status.value?.pauseRevision ?? 0n
      return run('sharedProject.resourceControlUnknown', () => source.resumeInteraction(grantId, revision))
    },
  }
}
