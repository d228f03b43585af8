/*
 * Derives what the screen shows from three sources: a preview scene, the snapshot of the open
 * conversation, and the options for a new one. The scene wins for entries, mission and sync state;
 * the snapshot wins over the creation options for participant, workspace and model. The results
 * are computed, so they follow whichever source changes, and no input is written to.
 */
import { computed, type Ref } from 'vue'
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { PreviewScene } from './preview/preview-source.ts'
import { useFolderPlaces } from './use-folder-places.ts'
import { currentMissionGraph, isMissionRunning, pendingMissionApproval } from './mission-state.ts'

export interface RouteStateInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: Readonly<Ref<string>>
  controllerSnapshot: Readonly<Ref<ConversationControllerSnapshot | undefined>>
  creation: Readonly<Ref<ConversationCreationOptions | undefined>>
  /** What is shown in place of a conversation. */
  scene: Readonly<Ref<PreviewScene | undefined>>
}

/** What every part of the screen reads, of the conversation or of the new one that is being made. */
export function useConversationWorkbenchRouteState(inputs: RouteStateInputs) {
  const { conversationId, controllerSnapshot, creation, scene } = inputs
  // The snapshot nests twice: its `conversation` holds connection and entries, and the
  // `conversation` within that holds title and missions.
  const session = computed(() => controllerSnapshot.value?.conversation)
  const conversation = computed(() => session.value?.conversation)

  const title = computed(() => {
    const id = conversationId.value
    if (!id) return translate('desktop.vnext.conversation.newTask')
    // An empty title gives way as a missing one does, so the id 'c-7' shows as "Conversation c-7"
    // in English, also while its snapshot is still to come.
    return conversation.value?.title || translate('desktop.vnext.conversation.conversationTitle', { id })
  })
  const participant = computed(
    () =>
      controllerSnapshot.value?.participant ??
      creation.value?.participants.find(({ id }) => id === creation.value?.participantId),
  )
  // Called once during setup; the function it returns is what the computed applies each time.
  const atItsPlace = useFolderPlaces()
  const workspace = computed(() =>
    atItsPlace(
      controllerSnapshot.value?.workspace ??
        creation.value?.workspaces.find(({ id }) => id === creation.value?.workspaceId),
    ),
  )
  const syncState = computed(() => {
    const connection = scene.value?.syncState ?? session.value?.connection ?? 'idle'
    return connection === 'loading' ? 'syncing' : connection
  })

  // The snapshot carries entries at its top and others within its conversation. This list takes
  // the former and the next one the latter, while a scene gives the same entries to both.
  const entries = computed(() => scene.value?.entries ?? controllerSnapshot.value?.entries ?? NONE)
  const activityTimelineEntries = computed(() => scene.value?.entries ?? session.value?.entries ?? NONE)
  const missionApproval = computed(
    () => scene.value?.missionApproval ?? (conversation.value && pendingMissionApproval(conversation.value)),
  )
  const missionGraph = computed(
    () =>
      scene.value?.missionGraph ??
      (conversation.value && currentMissionGraph(conversation.value, activityTimelineEntries.value)),
  )

  // Names fall back when they are empty, too. A mission that waits for approval doesn't count as
  // running, whatever its graph says.
  return {
    title,
    participant,
    participantName: computed(() => participant.value?.name || 'AI Assistant'),
    workspace,
    workspaceName: computed(() => workspace.value?.name || translate('desktop.vnext.conversation.workspacePending')),
    modelLabel: computed(() => controllerSnapshot.value?.model ?? creation.value?.model ?? ''),
    syncState,
    commandError: computed(() => controllerSnapshot.value?.commandError ?? ''),
    entries,
    activityTimelineEntries,
    missionTimelineEntries: activityTimelineEntries,
    missionApproval,
    missionGraph,
    missionRunning: computed(() => !missionApproval.value && isMissionRunning(missionGraph.value)),
  }
}

/** Such as 2026.07.18. */
export function landingDateLabel(now = new Date()): string {
  // Local time, with months counted from 0: 8 July 2026 gives 2026, 7 and 8, which are padded to
  // 2026.07.08.
  const parts = [now.getFullYear(), now.getMonth() + 1, now.getDate()]
  return parts.map((part) => String(part).padStart(2, '0')).join('.')
}

/**
 * One shared array, so that readers get the same value, and no change, while there are no entries.
 */
const NONE: readonly ConversationEntry[] = []
