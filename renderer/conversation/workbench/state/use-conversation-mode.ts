import { computed, shallowRef, watch } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { readStoredRecord, writeStoredRecord } from '../../../shell/state/stored-record.ts'
import {
  type ConversationModeId,
  type ConversationModeState,
  isConversationModeId,
  isConversationModePhase,
  participantModes,
} from '../../domain/conversation-modes.ts'

export interface ConversationModeInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: () => string
  /** Who carries out the next turn. Unknown for a moment whenever another conversation opens. */
  participant: () => Parameters<typeof participantModes>[0]
  /** While the agent works, nobody changes how it is to work. */
  isAtWork: () => boolean
  storage: Pick<Storage, 'getItem' | 'setItem'>
  /** Has the agent rest from the goal of the conversation. Without it there is no goal mode. */
  pauseGoal?: () => Promise<void>
}

const STORAGE_KEY = 'quillstead.conversation-modes'

/** In which mode the agent takes the messages of each conversation, until the user leaves the mode. */
export function useConversationMode(inputs: ConversationModeInputs) {
  const { conversationId, storage, pauseGoal } = inputs
  const activeMode = shallowRef<ConversationModeState>()

  const availableModeIds = computed(() => {
    const modes = participantModes(inputs.participant()).filter((id) => id !== 'goal' || pauseGoal !== undefined)
    return inputs.isAtWork() ? modes.filter((id) => id === activeMode.value?.id) : modes
  })

  watch(
    conversationId,
    (id) => {
      // What was chosen for a new conversation comes along by `bindConversation` only.
      activeMode.value = id ? readModes(storage).get(id) : undefined
    },
    { immediate: true, flush: 'sync' },
  )
  watch([inputs.participant, availableModeIds], ([participant, available]) => {
    if (participant && activeMode.value && !available.includes(activeMode.value.id)) set(undefined)
  })

  function set(mode: ConversationModeState | undefined): void {
    activeMode.value = mode
    if (conversationId()) store(conversationId(), mode)
  }

  function store(id: string, mode: ConversationModeState | undefined): void {
    const modes = readModes(storage)
    modes.delete(id)
    if (mode) modes.set(id, mode)
    try {
      writeStoredRecord(storage, STORAGE_KEY, Object.fromEntries(modes))
    } catch (error) {
      // It holds for as long as the conversation is on the screen.
      getLogger('ConversationMode').warn('The mode of a conversation could not be stored', error)
    }
  }

  async function deactivate(): Promise<void> {
    if (!activeMode.value) return
    if (activeMode.value.id === 'goal') await pauseGoal?.()
    set(undefined)
  }

  async function activate(id: ConversationModeId): Promise<void> {
    if (activeMode.value?.id === id || !availableModeIds.value.includes(id)) return
    await deactivate()
    set({ id, activatedAt: Date.now(), phase: 'selected' })
  }

  return {
    activeMode,
    availableModeIds,
    activate,
    deactivate,
    /** A first message in the mode is on its way. The user may look at another conversation by now. */
    acknowledgeSubmit(id: ConversationModeId, submittedTo: string): void {
      const mode = readModes(storage).get(submittedTo)
      if (mode?.id !== id || mode.phase === 'active') return
      const acknowledged = { ...mode, phase: 'active' as const }
      store(submittedTo, acknowledged)
      if (submittedTo === conversationId()) activeMode.value = acknowledged
    },
    /** What the mode was for is done. One that was chosen for what comes next stays. */
    complete(id: ConversationModeId): void {
      if (activeMode.value?.id === id && activeMode.value.phase === 'active') set(undefined)
    },
    /** The new conversation begins in the mode that was chosen for it. */
    bindConversation(id: string): void {
      if (activeMode.value) store(id, activeMode.value)
    },
  }
}

/** By the ids of their conversations. */
function readModes(storage: ConversationModeInputs['storage']): Map<string, ConversationModeState> {
  const stored = Object.entries(readStoredRecord(storage, STORAGE_KEY) ?? {})
  return new Map(stored.filter((entry): entry is [string, ConversationModeState] => isModeState(entry[1])))
}

function isModeState(value: unknown): value is ConversationModeState {
  const { id, phase, activatedAt } = (value ?? {}) as Partial<Record<keyof ConversationModeState, unknown>>
  return isConversationModeId(id) && isConversationModePhase(phase) && typeof activatedAt === 'number'
}
