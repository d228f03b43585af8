/*
 * Lists the applications for a delivered file, picks one and opens the file with it. The state
 * lives outside the component, by actions object and file identity, so cards for the same file
 * share one list, choice and error. When a card comes to another state, the watcher loads the list
 * unless it is there or on its way; open and choose then work on that same state.
 */
import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import { computed, type ComputedRef, reactive, watch } from 'vue'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { ConversationEntryArtifact } from '../../domain/entry.ts'
import type { ArtifactOpenActions } from '../definitions/artifact-open-actions.ts'
import { isWebApplication } from '../media/web-application.ts'
import { outsidePathOf } from './outside-path.ts'

export interface OpenMethodsInputs {
  file: () => ConversationEntryArtifact
  actions: () => ArtifactOpenActions | undefined
  workspaceRoot: () => string | undefined
}

/** The applications that can open a delivered file, and the one that was chosen for it. */
export function useOpenMethods({ file, actions, workspaceRoot }: OpenMethodsInputs) {
  const kept = computed(() => {
    const given = actions()
    return given && canOpenWith(file(), given) && !outsidePathOf(file(), workspaceRoot())
      ? keptOf(given, identityOf(file(), workspaceRoot()))
      : undefined
  })
  const selected: ComputedRef<LocalOpenMethod | undefined> = computed(() => {
    const { methods = [], chosenId } = kept.value ?? {}
    // In order of precedence: the user's choice, the marked default, the id 'default', and after
    // these the first in the list. If the chosenId is no longer listed, the marked default wins.
    const isIt = [
      ({ id }: LocalOpenMethod) => id === chosenId,
      ({ isDefault }: LocalOpenMethod) => isDefault,
      ({ id }: LocalOpenMethod) => id === 'default',
    ]
    return isIt.map((test) => methods.find(test)).find(Boolean) ?? methods[0]
  })
  watch(kept, () => void load(), { immediate: true })

  async function load(): Promise<void> {
    // Held through the await, so the answer lands with the file it was asked for, even if the card
    // shows another by then.
    const state = kept.value
    if (!state || state.methods || state.isLoading) return
    state.isLoading = true
    state.error = ''
    try {
      // An empty list counts as loaded and isn't asked for again; after an error methods stays
      // absent, so the next load asks.
      state.methods = (await actions()?.listMethods?.(file().id)) ?? []
    } catch (error) {
      // The next card asks anew: the folder may be found by then.
      state.error = describeError(error, translate('desktop.shared.artifacts.preview.openMethodsFailed'))
    }
    state.isLoading = false
  }

  async function open({ id }: LocalOpenMethod): Promise<void> {
    const state = kept.value
    if (!state || state.isOpening) return
    state.isOpening = true
    state.error = ''
    try {
      await actions()?.openWith?.(file().id, id)
    } catch (error) {
      state.error = describeError(error, translate('desktop.shared.artifacts.preview.openFailed'))
    }
    state.isOpening = false
  }

  return {
    /** Absent for what applications of this computer can't open. */
    state: computed<Readonly<OpenMethodsState> | undefined>(() => kept.value),
    selected,
    open,
    choose(method: LocalOpenMethod): Promise<void> {
      // Set before opening, so the choice stays even when opening fails.
      if (kept.value) kept.value.chosenId = method.id
      return open(method)
    },
    retry(): Promise<void> {
      // While methods is there, load would return at once.
      if (kept.value) delete kept.value.methods
      return load()
    },
  }
}

interface OpenMethodsState {
  methods?: readonly LocalOpenMethod[]
  chosenId?: string
  isLoading: boolean
  isOpening: boolean
  error: string
}

/** Cards come and go with the reading, and don't ask each time. */
const keptStates = new WeakMap<ArtifactOpenActions, Map<string, OpenMethodsState>>()

function keptOf(actions: ArtifactOpenActions, identity: string): OpenMethodsState {
  const states = keptStates.get(actions) ?? new Map<string, OpenMethodsState>()
  keptStates.set(actions, states)
  // Reactive, so that a change made through one card shows in others with the same state.
  const state = states.get(identity) ?? reactive<OpenMethodsState>({ isLoading: false, isOpening: false, error: '' })
  states.set(identity, state)
  return state
}

function canOpenWith(file: ConversationEntryArtifact, { listMethods, openWith }: ArtifactOpenActions): boolean {
  const { availability, source = '', semanticKind, mediaType } = file
  const isHere = availability === 'available' && !/^https?:\/\//i.test(source.trim())
  return Boolean(listMethods && openWith) && isHere && !isWebApplication(semanticKind, mediaType)
}

/** A file that has become another one begins anew. */
function identityOf(file: ConversationEntryArtifact, workspaceRoot = ''): string {
  const { id, source = '', name, mediaType, semanticKind = '', availability } = file
  // A JSON array keeps the fields apart, where plain joining could make two different files equal.
  return JSON.stringify([id, workspaceRoot, source, name, mediaType, semanticKind, availability])
}
