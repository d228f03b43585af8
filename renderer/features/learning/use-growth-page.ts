/*
 * Keeps the state behind the growth page and follows dreams until they end. A load puts one view
 * into a shallow ref, and later results from polls, older history, requests and a changed profile
 * are merged into that view and assigned to the same ref. Loads and polls each remember their
 * running promise, so neither runs twice at once, and both plan the next poll when they end. The
 * timer is set only while the page is mounted and visible and has a view.
 */
import type { GrowthProfile, ManualDreamRequest } from '@quillstead/growth/growth-profile'
import { onBeforeUnmount, onMounted, ref, shallowRef } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { type DreamEntry, isWaiting, mergeEntries } from './dream-entries.ts'
import type { ExperienceCard } from './experience-cards.ts'
import { createExperienceDecisions, type ExperienceDecision } from './experience-decisions.ts'
import type { GrowthPort } from './growth-port.ts'
import { growthText } from './growth-texts.ts'
import {
  addManualDreamRequest,
  applyDreamStatus,
  applyGrowthProfile,
  type GrowthView,
  loadDreamStatus,
  loadGrowthView,
  loadMoreDreamHistory,
} from './growth-view.ts'

/** What the user comes for. */
export type GrowthDestination = 'overview' | 'pending' | 'dreams'
export type GrowthTab = 'overview' | 'learned' | 'dreams' | 'settings'
export type ExperienceFilter = 'all' | ExperienceCard['status']
export type GrowthPageState = ReturnType<typeof useGrowthPage>

/**
 * Applies as soon as one dream is being worked on. The longer delay below is for dreams that
 * merely wait.
 */
export const DREAM_POLL_ACTIVE_DELAY_MS = 5000
export const DREAM_POLL_WAITING_DELAY_MS = 60_000
/**
 * A dream just asked for is looked at sooner than the two delays above would allow.
 */
const REQUESTED_DREAM_DELAY_MS = 1000

const NOTICES = { adopt: 'notice.adopted', reject: 'notice.rejected', stop: 'notice.stopped' } as const

/** What the page about the agent's growth does. It follows a dream that is under way for as long as it is seen. */
export function useGrowthPage(port: GrowthPort, destination: GrowthDestination) {
  // 'pending' is a destination but no tab: it opens 'learned' with the filter set to 'pending'.
  // The other destinations open the tab of the same name, unfiltered.
  const tab = ref<GrowthTab>(destination === 'pending' ? 'learned' : destination)
  const filter = ref<ExperienceFilter>(destination === 'pending' ? 'pending' : 'all')
  const view = shallowRef<GrowthView>()
  const loading = ref(true)
  const loadError = ref('')
  const notice = ref('')
  // The id goes with the message so that errorOf can show it on the one card it belongs to.
  const actionError = shallowRef<{ experienceId: string; message: string }>()
  const busyExperienceId = ref('')
  const loadingMoreHistory = ref(false)
  const evidenceExperience = shallowRef<ExperienceCard>()

  const decide = createExperienceDecisions(port)
  // Requests can end after the page is gone. schedulePoll and followDreams look at this, so that a
  // late answer starts no new timer.
  let isMounted = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let loadInFlight: Promise<void> | undefined
  let pollInFlight: Promise<void> | undefined

  /** A silent load shows only what it brings. A forced one begins after this call. */
  async function load({ silent = false, force = false } = {}): Promise<void> {
    // A loop, because several forced calls may wait for the same load. When it ends, the first of
    // them starts the next one, and the others find that one here and wait again. A call that
    // isn't forced is content with the load it joined.
    while (loadInFlight) {
      await loadInFlight
      if (!force) return
    }
    // loadView runs up to its first await before it returns, so the promise is stored before any
    // other call can look for it.
    await (loadInFlight = loadView(silent))
  }

  async function loadView(silent: boolean): Promise<void> {
    if (!silent) loading.value = true
    try {
      view.value = await loadGrowthView(port)
      loadError.value = ''
    } catch {
      // The step that failed has been reported.
      if (!silent) loadError.value = growthText('error')
    } finally {
      if (!silent) loading.value = false
      // Cleared before the promise settles, so that calls waiting in load find it empty or already
      // replaced.
      loadInFlight = undefined
      schedulePoll()
    }
  }

  // The default is worked out at each call from the current view. Without an active dream it is
  // undefined, and the call only clears the old timer. A delay that is passed in skips that
  // question, which poll then asks itself.
  function schedulePoll(delay = pollDelay(view.value?.dreams ?? [])): void {
    clearTimeout(timer)
    if (isMounted && isVisible() && view.value && delay !== undefined) timer = setTimeout(() => void poll(), delay)
  }

  async function poll(): Promise<void> {
    if (pollInFlight) return pollInFlight
    // Asked again when the timer fires, because the page may have been hidden or the view replaced
    // since it was set.
    if (!view.value?.dreams.some(isActive) || !isVisible()) return clearTimeout(timer)
    await (pollInFlight = followDreams(view.value.agentId))
  }

  async function followDreams(agentId: string): Promise<void> {
    try {
      const status = await loadDreamStatus(port, agentId)
      // The view may have changed during the request, so a status for another agent than the one
      // now shown is dropped.
      if (!isMounted || view.value?.agentId !== status.agentId) return
      const { dreams } = view.value
      view.value = applyDreamStatus(view.value, status)
      const stillActive = new Set(status.dreams.filter(isActive).map(({ id }) => id))
      // Compares the dreams from before the status was applied with those it still calls active.
      // If a dream was 'reviewing' and is now finished or absent, it has ended, and a full load
      // fetches what came of it. That load is forced, because one already running may have read
      // the data too early.
      const hasEnded = dreams.some((dream) => isActive(dream) && !stillActive.has(dream.id))
      if (hasEnded) await load({ silent: true, force: true })
    } catch {
      // The next one may succeed.
    } finally {
      pollInFlight = undefined
      schedulePoll()
    }
  }

  async function loadMore(): Promise<void> {
    const before = view.value
    if (!before?.dreamHistoryNextCursor || loadingMoreHistory.value) return
    loadingMoreHistory.value = true
    try {
      const more = await loadMoreDreamHistory(port, before)
      // A poll or load may have replaced the view during the request. Then only the dreams and the
      // cursor are taken from the answer, and everything else stays as it is now.
      const now = view.value ?? before
      // What has changed in the meantime is newer than what was asked for.
      const { dreamHistoryNextCursor } = more
      const dreams = mergeEntries(more.dreams, now.dreams)
      view.value = now === before ? more : { ...now, dreams, dreamHistoryNextCursor }
      loadError.value = ''
    } catch {
      loadError.value = growthText('error')
    } finally {
      loadingMoreHistory.value = false
    }
  }

  /** One at a time. */
  async function decideOn(card: ExperienceCard, decision: ExperienceDecision): Promise<void> {
    // The lock covers all cards, not just this one. It is held until the reload below has ended,
    // so the next decision starts from a fresh view.
    if (busyExperienceId.value) return
    busyExperienceId.value = card.id
    actionError.value = undefined
    notice.value = ''
    try {
      await decide(card, decision)
      // Reached only on success. After a failure the evidence stays open.
      evidenceExperience.value = undefined
      notice.value = growthText(NOTICES[decision])
      // One that is under way may have begun before the decision.
      await load({ force: true })
    } catch (error) {
      const details = { operation: 'growth-experience.mutate', dependency: 'evolution-governance', recoverable: false }
      getLogger('Growth').error('A decision about an experience failed', error, details)
      actionError.value = { experienceId: card.id, message: growthText('actionError') }
    } finally {
      busyExperienceId.value = ''
    }
  }

  function errorOf({ id }: ExperienceCard): string | undefined {
    return actionError.value?.experienceId === id ? actionError.value.message : undefined
  }

  function showRequestedDream(request: ManualDreamRequest): void {
    // The request appears at once, without waiting for a load. The early poll then brings its real
    // state.
    if (view.value) view.value = addManualDreamRequest(view.value, request)
    tab.value = 'dreams'
    schedulePoll(REQUESTED_DREAM_DELAY_MS)
  }

  function showProfile(profile: GrowthProfile): void {
    if (view.value) view.value = applyGrowthProfile(view.value, profile)
  }

  function showFindings(): void {
    tab.value = 'learned'
    filter.value = 'pending'
  }

  function handleVisibility(): void {
    // A poll that fires while the page is hidden sets no new timer, so coming back has to start
    // the chain again, here without delay.
    if (isVisible() && pollDelay(view.value?.dreams ?? []) !== undefined) schedulePoll(0)
  }

  onMounted(() => {
    isMounted = true
    document.addEventListener('visibilitychange', handleVisibility)
    void load()
  })
  onBeforeUnmount(() => {
    isMounted = false
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', handleVisibility)
  })

  return {
    busyExperienceId,
    decideOn,
    errorOf,
    evidenceExperience,
    filter,
    load,
    loadError,
    loadMore,
    loading,
    loadingMoreHistory,
    notice,
    showFindings,
    showProfile,
    showRequestedDream,
    tab,
    view,
  }
}

function isVisible(): boolean {
  return document.visibilityState === 'visible'
}

function isWorking({ result }: DreamEntry): boolean {
  return result === 'reviewing' || result === 'retrying'
}

function isActive(dream: DreamEntry): boolean {
  return isWorking(dream) || isWaiting(dream)
}

/**
 * Work outranks waiting: one dream in review among three that wait gives 5000, three that wait
 * give 60000, and none active gives undefined, which stops the polling.
 */
function pollDelay(dreams: readonly DreamEntry[]): number | undefined {
  if (dreams.some(isWorking)) return DREAM_POLL_ACTIVE_DELAY_MS
  return dreams.some(isActive) ? DREAM_POLL_WAITING_DELAY_MS : undefined
}
