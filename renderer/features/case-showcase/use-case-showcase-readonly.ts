/*
 * Loads the case named by the route and holds what its page shows: the record, its timeline, the
 * opened artifact, and the loading and error state. A load begins at once and again when the id in
 * the route changes. Loads may overlap, so each takes a token, and only the holder of the latest
 * one may publish its result or its error. After a success the timeline is scrolled to its end
 * over several frames.
 */
import { computed, nextTick, onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import type { ConversationEntry, ConversationEntryArtifact } from '../../conversation/domain/entry.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { translate } from '../../shell/text/translate.ts'
import { casePreviewWorkspace, createCaseArtifactRepository, openedCaseArtifact } from './case-artifacts.ts'
import { caseTimelineEntries } from './case-entries.ts'
import { sanitizeCaseError } from './case-error.ts'
import { readCase, type CaseShowcase } from './case-record.ts'
import { loadPublicCase } from './public-cases.ts'

const SCROLL_FRAMES = 8

/** The case that the address names, and the file of it that the user has opened. */
export function useCaseShowcaseReadonly(timelineRef: Readonly<Ref<HTMLElement | null>>) {
  const route = useRoute()
  const router = useRouter()
  const loading = shallowRef(false)
  const errorText = shallowRef('')
  const activeCase = shallowRef<CaseShowcase>()
  const timelineEntries = shallowRef<readonly ConversationEntry[]>([])
  const activeArtifact = shallowRef<ConversationEntryArtifact>()
  /** Of the last load. What an earlier one brings doesn't count any more. */
  let latestLoad: object | undefined
  let frame = 0

  onScopeDispose(() => {
    // No load holds the token now, so one that is still waiting changes no state and shows no
    // toast after the page is gone.
    latestLoad = undefined
    cancelAnimationFrame(frame)
  })

  async function loadCase({ forceRefresh }: { forceRefresh?: boolean } = {}): Promise<void> {
    const { caseId } = route.params
    // A new object equals no earlier one. It is set before the id is tested, so an address without
    // an id also outdates the load before it.
    const load = (latestLoad = {})
    // The open artifact belongs to the case that is about to be replaced.
    closeDetailPanel()
    if (typeof caseId !== 'string' || !caseId) {
      activeCase.value = undefined
      errorText.value = translate('desktop.chat.caseReadonly.notFound')
      return
    }
    loading.value = true
    errorText.value = ''
    try {
      // A query value can also be null or a list; such a value is left out, and the cache is then
      // read without an expected time.
      const { updated_at: expectedUpdatedAt } = route.query
      const record = readCase(
        await loadPublicCase(caseId, {
          forceRefresh,
          ...(typeof expectedUpdatedAt === 'string' && { expectedUpdatedAt }),
        }),
      )
      const entries = caseTimelineEntries(record)
      // Stands after the only await and before the first write, so an outdated answer can't
      // replace a newer case.
      if (load !== latestLoad) return
      // A case without entries takes the same way as a failed load: no active case, an error text
      // and a toast.
      if (entries.length === 0) throw new Error(translate('desktop.chat.caseReadonly.emptyDescription'))
      timelineEntries.value = entries
      activeCase.value = record
      void scrollToEnd()
    } catch (error) {
      if (load !== latestLoad) return
      activeCase.value = undefined
      errorText.value = sanitizeCaseError(error, translate('desktop.chat.caseReadonly.loadFailed'))
      clientFeedback.toast({ level: 'error', content: errorText.value, source: 'CaseShowcasePage' })
    } finally {
      if (load === latestLoad) loading.value = false
    }
  }

  /** The timeline learns the height of its rows while it draws them, so the end moves for some frames. */
  async function scrollToEnd(): Promise<void> {
    await nextTick()
    // Ends a scroll that is still running, so two of them don't share `frame`.
    cancelAnimationFrame(frame)
    let left = SCROLL_FRAMES
    const step = () => {
      // Read anew in each frame, because the element may be replaced or missing while the scroll
      // runs.
      const timeline = timelineRef.value
      const owner = timeline?.querySelector('[data-scroll-owner="conversation-timeline"]') ?? timeline
      owner?.scrollTo({ top: owner.scrollHeight })
      // Counts down before it tests, so `step` runs 8 times: the eighth leaves 0 and asks for no
      // further frame.
      if (--left > 0) frame = requestAnimationFrame(step)
    }
    frame = requestAnimationFrame(step)
  }

  function openArtifactPanel(artifact: ConversationEntryArtifact): void {
    activeArtifact.value = artifact
  }

  function closeDetailPanel(): void {
    activeArtifact.value = undefined
  }

  void loadCase()
  // Watches the id alone: a change of `updated_at` in the query doesn't load again by itself. The
  // watcher doesn't run at first, hence the call above.
  watch(
    () => route.params.caseId,
    // Without one the user has left for another screen.
    (caseId) => caseId !== undefined && loadCase(),
  )

  return {
    activeArtifact,
    activeArtifactEntry: computed(() => {
      // Undefined until there is both a case and an opened artifact.
      const [record, artifact] = [activeCase.value, activeArtifact.value]
      return record && artifact && openedCaseArtifact(record, artifact)
    }),
    activeCase,
    caseArtifactRepository: createCaseArtifactRepository(() => activeCase.value),
    casePreviewWorkspace: computed(() => activeCase.value && casePreviewWorkspace(activeCase.value)),
    closeDetailPanel,
    timelineEntries,
    errorText,
    loadCase,
    loading,
    openArtifactPanel,
    returnHome: () => router.push('/workbench/new'),
  }
}
