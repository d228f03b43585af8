/*
 * Looks up what the active panel needs in the conversation's snapshot and entries, going by the
 * panel's kind and resource id. Two watchers act back on the panel: one closes it when its
 * activity has gone, the other gives a waiting diff its payload once the entry is there. The
 * functions returned for opening go through openSurface and thus reach the address, whereas
 * updates of a panel already open go straight to the runtime.
 */
import { computed, type Ref, watch } from 'vue'
import type { ConversationEntry } from '../../conversation/domain/entry.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { projectActivityDetail } from '../../conversation/projections/activity-detail.ts'
import { projectMissionGraph } from '../../conversation/projections/mission-graph.ts'
import {
  missionGraphFromSummary,
  type MissionGraphSummary,
  summarizeMissionGraph,
} from '../../conversation/projections/mission-summary.ts'
import { isToolEntry, toToolCallView } from '../tool-results/call-view.ts'
import { findOrvandelResult } from '../tool-results/families/orvandel.ts'
import { latestSkillPackagePreviews } from '../tool-results/families/skill-packages.ts'
import { createSurfaceResourceObserver, RESOURCE_BOUND_SURFACE_KINDS } from './surface-resource-observer.ts'
import type { ConversationPreviewImage, SurfacePayload } from './surface-types.ts'
import type { useConversationSurfaces } from './use-conversation-surfaces.ts'

export interface SurfaceContentInputs {
  surfaces: Pick<
    ReturnType<typeof useConversationSurfaces>,
    'runtime' | 'active' | 'width' | 'openSurface' | 'clearSurfaceRoute'
  >
  conversationId: Readonly<Ref<string>>
  /** Nothing while it is loading, and in previews. */
  conversation: Readonly<Ref<ConversationSnapshot | undefined>>
  entries: Readonly<Ref<readonly ConversationEntry[]>>
  /** The one that the address names, if it names one. */
  activityId: Readonly<Ref<string>>
  previewGraph: Readonly<Ref<MissionGraphSummary | undefined>>
}

/** A graph that changes needs room. */
const MIN_RUNNING_GRAPH_WIDTH = 545

/** What the panel beside a conversation shows of it, and how its things are opened there. */
export function useSurfaceContent(inputs: SurfaceContentInputs) {
  const { surfaces, conversationId, conversation, entries, activityId, previewGraph } = inputs
  const { runtime, active, openSurface } = surfaces
  const resourceId = computed(() => active.value?.input.resourceId ?? '')

  // The kind isn't checked: whichever panel has an artifact's id as its resource finds that
  // artifact.
  const artifact = computed(() => {
    const id = resourceId.value
    return id ? entries.value.flatMap(({ artifacts }) => artifacts).find((one) => one.id === id) : undefined
  })
  const toolResult = computed(() => {
    // During a change of conversation the panel, the snapshot and the current id may disagree for
    // a while. Nothing is looked up until all three name the same one.
    const ids = [active.value?.conversationId, conversation.value?.id]
    if (active.value?.kind !== 'tool-result' || ids.some((id) => id !== conversationId.value)) return undefined
    return findOrvandelResult(entries.value, resourceId.value)
  })
  const skillRevision = computed(() => {
    if (active.value?.kind !== 'skill-package') return undefined
    const drafts = latestSkillPackagePreviews(entries.value).map(({ result }) => result)
    return drafts.find(({ previewId }) => previewId === resourceId.value)?.revision
  })
  const activity = computed(() => {
    // A panel bound to an activity goes by its own resource, even if the address names another.
    // With a diff shown, or no panel, the address decides.
    const isBound = active.value && RESOURCE_BOUND_SURFACE_KINDS.includes(active.value.kind)
    const id = (isBound && resourceId.value) || activityId.value
    return conversation.value && id ? projectActivityDetail(conversation.value, id) : undefined
  })
  // A preview's graph is used only while there is no conversation, and only if its root is the
  // resource of the panel.
  const shownPreviewGraph = computed(() =>
    conversation.value || previewGraph.value?.rootId !== resourceId.value ? undefined : previewGraph.value,
  )
  const graph = computed(() => {
    if (active.value?.kind !== 'mission-graph') return undefined
    return conversation.value ? summarizeMissionGraph(conversation.value, resourceId.value) : shownPreviewGraph.value
  })
  const missionWorkspace = computed(() => {
    if (active.value?.kind !== 'mission-graph') return undefined
    if (conversation.value) return projectMissionGraph(conversation.value, resourceId.value)
    return (
      shownPreviewGraph.value && missionGraphFromSummary(shownPreviewGraph.value, conversationId.value || 'preview')
    )
  })
  // Widens what is displayed without changing the stored width: 420 becomes 545 while the graph
  // runs and is 420 again afterwards, and 600 stays 600.
  const width = computed(() =>
    graph.value?.status === 'running' ? Math.max(surfaces.width.value, MIN_RUNNING_GRAPH_WIDTH) : surfaces.width.value,
  )

  // Closing with the reason "system" doesn't clear the address, so that is done here. Otherwise it
  // would go on naming the lost activity, and a later restore could open its panel again.
  const resourceObserver = createSurfaceResourceObserver(() => {
    const { status } = runtime.close({ discardDirty: true, reason: 'system' })
    if (status === 'closed') void surfaces.clearSurfaceRoute()
  })
  // Runs after rendering, so changes made together are compared once, in their final state.
  // Whether there is a conversation is passed along because an activity missing during loading
  // isn't a lost one.
  watch(
    () => [active.value, activity.value?.id, conversation.value !== undefined] as const,
    (observed) => resourceObserver.observe(...observed),
    { immediate: true, flush: 'post' },
  )

  // A change isn't stored with its panel. After a reload it comes back with its entry.
  watch(
    () => {
      // Turns false once the input has a payload, which keeps the reopening below from repeating
      // itself.
      const isWaiting =
        active.value?.kind === 'diff' && active.value.lifecycle === 'active' && !active.value.input.payload
      return isWaiting ? diffPayload(entries.value, resourceId.value) : undefined
    },
    (payload) => {
      // An empty diff isn't handed over, so the panel goes on waiting until the entry has one. The
      // mode is passed on so that reopening doesn't change how the panel is laid out.
      if (payload?.diff && active.value) runtime.open({ ...active.value.input, payload }, { mode: active.value.mode })
    },
    { immediate: true },
  )

  return {
    artifact,
    toolResult,
    activity,
    graph,
    missionWorkspace,
    skillRevision,
    width,

    async openBrowserUrl(url: string): Promise<void> {
      const requestedUrl = url.trim()
      // A fresh id for each request tells a second wish for the same address from the first.
      const browserNavigationRequestId = crypto.randomUUID()
      if (requestedUrl) await openSurface('browser', undefined, { requestedUrl, browserNavigationRequestId })
    },

    async openImageSurface(images: readonly ConversationPreviewImage[], selectedId?: string): Promise<void> {
      // An unknown or absent selection falls back to the first image, and an empty list opens
      // nothing.
      const selected = images.find(({ id }) => id === selectedId) ?? images[0]
      if (selected) await openSurface('image', selected.id, imageInput(images))
    },

    /** The images of the conversation have changed. */
    syncImageSurfaceImages(images: readonly ConversationPreviewImage[]): void {
      const shown = active.value
      if (shown?.kind !== 'image' || images.length === 0) return
      const { selectedId } = shown.viewState
      // Keeps the selected image if it is still there, then tries the one the panel was opened
      // with, then takes the first. With "b" selected and "a" opened, the list a, c gives "a" and
      // the list c, d gives "c".
      const target = [selectedId, shown.input.resourceId].find((id) => images.some((image) => image.id === id))
      const targetId = target ?? images[0]!.id
      if (selectedId === targetId && imageListSignature(shown.input.payload?.images) === imageListSignature(images))
        return
      const { payload } = imageInput(images)
      runtime.open(
        {
          ...shown.input,
          ...imageInput(images),
          resourceId: targetId,
          payload: { ...shown.input.payload, ...payload },
        },
        { mode: shown.mode },
      )
      // Read again after opening, as the selection may already be right by then.
      if (active.value?.viewState.selectedId !== targetId) runtime.updateViewState({ selectedId: targetId })
    },

    async openDiff({ id }: Pick<ConversationEntry, 'id'>): Promise<void> {
      // Without an entry there is no payload, and the panel opens empty; the watcher above fills
      // it when the entry arrives.
      const payload = diffPayload(entries.value, id)
      await openSurface('diff', id, payload && { payload })
    },
  }
}

/** The change that an entry tells of. Of calls it is what they have changed, not their name. */
function diffPayload(entries: readonly ConversationEntry[], entryId: string): SurfacePayload | undefined {
  const entry = findEntry(entries, entryId)
  if (!entry) return undefined
  // The title comes from the first entry of the same run that has artifacts, which needn't be this
  // one. If "e2" of run "r1" has the artifact "plan.md", a diff of "e1" in "r1" is titled
  // "plan.md".
  const ofRun = entry.runId && entries.find(({ runId, artifacts }) => runId === entry.runId && artifacts.length > 0)
  const title = ofRun ? ofRun.artifacts[0]?.name : undefined
  return { diff: isToolEntry(entry) ? (toToolCallView(entry).inlineDiff ?? '') : entry.text, ...(title && { title }) }
}

function findEntry(entries: readonly ConversationEntry[], entryId: string): ConversationEntry | undefined {
  for (const entry of entries) {
    // A row that was joined from several may have the id of its first one.
    const found = findEntry(entry.blocks ?? [], entryId) ?? (entry.id === entryId ? entry : undefined)
    if (found) return found
  }
  return undefined
}

function imageInput(images: readonly ConversationPreviewImage[]) {
  return { imageIds: images.map(({ id }) => id), payload: { images } }
}

/** Whether two lists show the same. Sources can be whole pictures. */
function imageListSignature(images: readonly ConversationPreviewImage[] = []): string {
  // Only the length of src goes in, so a picture of 200000 characters adds six digits. The order
  // of the images counts; a change of title or alt alone doesn't.
  const texts = images.map(({ id, source, src, localPath, mimeType }) =>
    [id, source, src.length, localPath, mimeType].join(':'),
  )
  return texts.join('|')
}
