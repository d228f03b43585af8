/*
 * Keeps all that a panel shows in one snapshot, which each change replaces as a whole. Every
 * replacement passes through one function that works out the flags, so they can't contradict the
 * data they come from. Failures enter through a method of their own that puts them into words.
 * Listeners hear of a change only after the new snapshot is in place.
 */
import { isAbortError } from '../../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../../shell/text/translate.ts'
import { ExtensionMarketError } from '../base/market-error.ts'
import type { ExtensionAuthorizationFlow, ExtensionConnection } from '../service/extension-connection.ts'
import type { ExtensionCatalogueEntry, ExtensionCategory } from '../service/extension-records.ts'
import type { InstalledMarketSkill } from '../service/skill-import-client.ts'
import type { SkillImportOperation } from '../service/skill-import-operation.ts'
import type { NativeComponentRuntime, NativeComponentState } from './native-component.ts'
import { isOnCurrentRelease } from './native-component.ts'

/** All that one panel of the extension market shows. */
export interface ExtensionMarketState {
  readonly query: string
  /** The slug of a category, or empty for all. */
  readonly scene: string
  readonly installedOnly: boolean
  readonly categories: readonly ExtensionCategory[]
  readonly items: readonly ExtensionCatalogueEntry[]
  /** How many there are, loaded or not. */
  readonly total: number
  readonly loading: boolean

  readonly selected?: ExtensionCatalogueEntry
  readonly connection?: ExtensionConnection
  /** How the user's sign-in to the outside service is going. */
  readonly flow?: ExtensionAuthorizationFlow
  /** The permissions that the next sign-in asks for. */
  readonly features: readonly string[]
  /**
   * This and the installed skill are read only for an available skill on its current release, and
   * are undefined otherwise.
   */
  readonly material?: SkillImportOperation
  readonly installedSkill?: InstalledMarketSkill
  readonly nativeState?: NativeComponentState

  /**
   * While this is true no further action begins and no feature can be chosen.
   */
  readonly busy: boolean
  readonly activeAction?: ExtensionActivity
  /**
   * Empty when there is none.
   */
  readonly error: string
  /** Where the error belongs. */
  readonly errorArea: ExtensionErrorArea
  readonly errorSource: 'action' | 'observation'
}

/**
 * Adds what follows from the rest. Only the fields of the plain state can be published, so nobody
 * sets these by hand.
 */
export interface ExtensionMarketSnapshot extends ExtensionMarketState {
  readonly updateAvailable: boolean
  readonly authorizing: boolean
  /** The devices haven't followed yet. */
  readonly withdrawing: boolean
  /** The account has the skill, but its copy for the agent is missing. */
  readonly needsMaterialization: boolean
  /**
   * Also true while the native state isn't known yet.
   */
  readonly nativePending: boolean
  readonly canManageTools: boolean
}

export type ExtensionActivity =
  | 'load'
  | 'install'
  | 'uninstall'
  | 'update'
  | 'authorize'
  | 'cancel'
  | 'disconnect'
  | 'refresh'
  | 'save'
export type ExtensionErrorArea = 'detail' | 'connection' | 'tools'

export interface ExtensionMarketStore {
  state(): ExtensionMarketSnapshot
  /**
   * Fields left out keep their value, and those given as undefined are cleared.
   */
  publish(change: Partial<ExtensionMarketState>): void
  /** Says in words what went wrong, unless somebody just gave up. */
  report(error: unknown, area?: ExtensionErrorArea, source?: 'action' | 'observation'): void
  subscribe(listener: () => void): () => void
  /** From then on nothing is published. */
  close(): void
}

const NOTHING: ExtensionMarketState = {
  query: '',
  scene: '',
  installedOnly: false,
  categories: [],
  items: [],
  total: 0,
  loading: false,
  features: [],
  busy: false,
  error: '',
  errorArea: 'detail',
  errorSource: 'action',
}

export function createExtensionMarketStore(native: () => NativeComponentRuntime | undefined): ExtensionMarketStore {
  const listeners = new Set<() => void>()
  let snapshot = derive(NOTHING, native())
  let isClosed = false

  function publish(change: Partial<ExtensionMarketState>): void {
    if (isClosed) return
    // The old snapshot brings its old flags along, but derive sets each of them anew. The native
    // runtime is asked each time, as it may have been replaced.
    snapshot = derive({ ...snapshot, ...change }, native())
    for (const listener of listeners) listener()
  }

  return {
    state: () => snapshot,
    publish,
    report(error, errorArea = 'detail', errorSource = 'action') {
      if (isAbortError(error)) return
      // Only such an error carries a message meant for the user, and others get the general one.
      const isWorded = error instanceof ExtensionMarketError
      const general = () => translate('desktop.skillMarket.extension.failed', undefined, '操作未完成，请刷新后重试')
      publish({ error: isWorded ? error.message : general(), errorArea, errorSource })
    },
    subscribe(listener) {
      // A function that subscribes twice is called once, and the first of its two unsubscriptions
      // removes it.
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    close() {
      // The last snapshot can still be read, while answers that arrive late change nothing.
      isClosed = true
      listeners.clear()
    },
  }
}

/**
 * Works only from its arguments, so the flags are right after any change, in whatever order the
 * parts of the state arrive.
 */
function derive(state: ExtensionMarketState, native: NativeComponentRuntime | undefined): ExtensionMarketSnapshot {
  const { selected, flow, installedSkill, nativeState } = state
  const isSkill = selected?.kind === 'skill'
  // With nothing selected these are false, 0 and 0, and no flag about an installation is raised. A
  // skill that isn't installed, with revision 3 and runtime revision 2, counts as withdrawing
  // until the second number reaches 3.
  const { installed = false, revision = 0, runtime_revision: runtimeRevision = 0 } = selected?.installation ?? {}
  const isCurrent = selected !== undefined && isOnCurrentRelease(selected)
  // A component that is ready but still waits for its activation doesn't count as ready.
  const isNativeReady = Boolean(nativeState?.ready && !nativeState.activationPending)
  // Frozen at the top level only, so the lists inside have to be replaced and not changed in
  // place.
  return Object.freeze({
    ...state,
    updateAvailable: Boolean(selected?.available && installed && !isCurrent),
    authorizing: flow?.status === 'pending' || flow?.status === 'exchanging',
    withdrawing: isSkill && !installed && revision > runtimeRevision,
    needsMaterialization: Boolean(isSkill && selected.available && isCurrent && !installedSkill?.available),
    nativePending: Boolean(selected?.release.component_id && installed && !isNativeReady),
    canManageTools: Boolean(nativeState?.canManageTools && native?.setToolEnabled),
  })
}
