import type { PowerSaveBlocker } from '../host/desktop-host.ts'

export const QUILLSTEAD_KEEP_AWAKE_STATE_KEY = 'desktop.keep-awake'

export interface PowerSaveControllerDependencies {
  blocker: PowerSaveBlocker
  /** Without it the computer may sleep after every start. */
  readPreference?: (key: string, fallback: boolean) => Promise<unknown>
  writePreference?: (key: string, value: boolean) => Promise<unknown>
  /** By default the display may still turn off. */
  blockerType?: string
}

export interface KeepAwakeState {
  enabled: boolean
}

/** Keeps the computer awake while the user wants it, across restarts of the application. */
export interface QuillsteadPowerSaveController {
  /** Restores the user's choice, once. */
  initialize(): Promise<KeepAwakeState>
  get(): Promise<KeepAwakeState>
  set(enabled: boolean): Promise<KeepAwakeState>
  /** Lets the computer sleep again, but keeps the choice for the next start. */
  release(): KeepAwakeState
}

export function createQuillsteadPowerSaveController({
  blocker,
  readPreference = async (_key, fallback) => fallback,
  writePreference = async () => {},
  blockerType = 'prevent-app-suspension',
}: PowerSaveControllerDependencies): QuillsteadPowerSaveController {
  if (typeof blocker?.start !== 'function') {
    throw new Error("Keeping the computer awake requires the platform's power-save blocker")
  }
  let blockerId: number | null = null
  let initialized = false
  let restoring: Promise<void> | undefined

  function state(): KeepAwakeState {
    return { enabled: blockerId !== null && blocker.isStarted(blockerId) }
  }

  function apply(enabled: boolean): KeepAwakeState {
    initialized = true
    if (enabled && !state().enabled) blockerId = blocker.start(blockerType)
    if (!enabled && blockerId !== null) {
      if (state().enabled) blocker.stop(blockerId)
      blockerId = null
    }
    return state()
  }

  async function restore(): Promise<void> {
    const preference = await readPreference(QUILLSTEAD_KEEP_AWAKE_STATE_KEY, false)
    // Whatever was decided while the preference was read is newer.
    if (!initialized) apply(preference === true)
  }

  async function initialize(): Promise<KeepAwakeState> {
    if (!initialized) {
      restoring ??= restore().finally(() => (restoring = undefined))
      await restoring
    }
    return state()
  }

  return {
    initialize,
    get: initialize,
    async set(enabled) {
      const reached = apply(enabled === true)
      await writePreference(QUILLSTEAD_KEEP_AWAKE_STATE_KEY, reached.enabled)
      return reached
    },
    release: () => apply(false),
  }
}
