/*
 * Keeps the goals of the open conversation and picks the current one from them. They are listed
 * anew when the conversation changes, at a limited pace when its cursor moves, and at intervals
 * while the current goal is in a working phase. The user's changes run one at a time through
 * `change`, which puts the result straight into the list. An end is told from two places: the
 * first listing of a conversation, and the watcher of the current goal for ends seen later.
 */
import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { isUnfinishedGoal, type StandingGoal } from '../../../agent-runtime/goals/standing-goal.ts'
import type { StandingGoalOperations } from '../../../agent-runtime/goals/standing-goal-client.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'

export interface StandingGoalOptions {
  conversationId: Readonly<Ref<string>>
  /** Changes with everything that happens in the conversation. */
  conversationCursor: Readonly<Ref<number>>
  errorMessage: Ref<string>
  client: Pick<
    StandingGoalOperations,
    'standingGoalList' | 'standingGoalReplace' | 'standingGoalChangeStatus' | 'standingGoalDelete'
  >
  retryEvaluation?: (request: EvaluationRetry) => Promise<void>
  /** The goal that the agent had is reached, given up or gone, maybe while the user was elsewhere. */
  onEnd?: () => void
}

export interface EvaluationRetry {
  runId: string
  expectedAttempt: number
}

export type GoalMutation = 'edit' | 'pause' | 'resume' | 'cancel' | 'delete' | 'retry'
export type GoalTexts = Pick<StandingGoal, 'title' | 'objective'>

const POLL_MILLISECONDS = 5000
/** A conversation changes many times a second while the agent answers. */
const MIN_LISTING_PAUSE_MILLISECONDS = 1000
const WORKING_PHASES = ['continuing', 'executing', 'evaluating']

/** What the agent pursues in the conversation on the screen, and what the user does with it. */
export function useStandingGoalState(options: StandingGoalOptions) {
  const { conversationId, conversationCursor, errorMessage, client, retryEvaluation, onEnd } = options
  const goals = shallowRef<readonly StandingGoal[]>([])
  const loading = ref(false)
  const mutation = ref<GoalMutation>()
  const current = computed(() => currentGoal(goals.value))
  let generation = 0
  /** The conversation whose goals have been seen since it was opened. */
  let seenId = ''

  async function refresh(): Promise<void> {
    const id = conversationId.value.trim()
    // Counted up before the check for an empty id, so that leaving a conversation also outdates a
    // listing that is still under way.
    const own = ++generation
    if (!id) {
      seenId = ''
      goals.value = []
      loading.value = false
      return
    }
    loading.value = true
    try {
      const listed = await client.standingGoalList(id)
      // The id is compared too, because it can change before its watcher has started the next
      // refresh.
      if (own !== generation || conversationId.value.trim() !== id) return
      goals.value = listed
      // Only the first listing since the conversation was opened speaks here. An empty list tells
      // of no end, as there was no goal.
      if (seenId !== id && listed.length > 0 && !listed.some(isUnfinishedGoal)) onEnd?.()
      seenId = id
    } catch (error) {
      if (own === generation) errorMessage.value = textOf(error)
    } finally {
      // An older listing that ends late must not clear the flag of the one that followed it.
      if (own === generation) loading.value = false
    }
  }

  const listing = usePacedListing(refresh, () => loading.value)
  watch(
    conversationId,
    () => {
      // Emptied at once, so that the former conversation's goals don't stand under the new id
      // while the listing runs.
      goals.value = []
      listing.now()
    },
    { immediate: true },
  )
  watch(conversationCursor, listing.soon)

  watch(current, (_, before) => {
    // Emptying the list on a change of conversation also changes the current goal, but that is no
    // end.
    if (before?.conversationId !== conversationId.value || !isAlive(before)) return
    // Looks for the same goal, not for the current one: when a paused goal gives way to an active
    // one, it is still alive and nothing has ended.
    const goal = goals.value.find(({ id }) => id === before.id)
    if (!goal || !isAlive(goal)) onEnd?.()
  })

  let poll: ReturnType<typeof setInterval> | undefined
  // Watches a boolean, so the interval starts and stops with the work and isn't reset by each new
  // listing.
  watch(
    () => WORKING_PHASES.includes(current.value?.progress.phase ?? ''),
    (isWorking) => {
      clearInterval(poll)
      poll = isWorking ? setInterval(pollOnce, POLL_MILLISECONDS) : undefined
    },
    { immediate: true },
  )
  onScopeDispose(() => clearInterval(poll))

  function pollOnce() {
    if (!loading.value && !document.hidden) void refresh()
  }

  /** One at a time. What comes of the goal takes its place, and nothing removes it. */
  async function change(
    name: GoalMutation,
    step: (goal: StandingGoal) => Promise<StandingGoal | undefined>,
  ): Promise<void> {
    const goal = current.value
    if (!goal || mutation.value) return
    mutation.value = name
    errorMessage.value = ''
    try {
      const changed = await step(goal)
      // Replaces the goal in the list as it is now, which a refresh may have renewed during the
      // wait. Undefined becomes an empty array, which flatMap drops.
      goals.value = goals.value.flatMap((each) => (each.id === goal.id ? (changed ?? []) : each))
    } catch (error) {
      errorMessage.value = textOf(error)
      // The text is set by now; the rejection lets direct callers stop, and `told` swallows it for
      // buttons.
      throw error
    } finally {
      mutation.value = undefined
    }
  }

  const edit = (texts: GoalTexts) => change('edit', (goal) => client.standingGoalReplace(goal, texts))
  const pause = () => change('pause', (goal) => client.standingGoalChangeStatus(goal, 'paused'))
  const cancel = () => change('cancel', (goal) => client.standingGoalChangeStatus(goal, 'cancelled'))
  const resume = () =>
    change('resume', async (goal) => {
      if (!isResumable(goal)) {
        throw new Error('Only a paused or waiting Goal can resume without admitting a new source Run')
      }
      return client.standingGoalChangeStatus(goal, 'active')
    })
  const remove = () =>
    change('delete', async (goal) => {
      // A living goal is cancelled first, and the goal that this answers is the one deleted. When
      // cancelling fails, nothing is deleted.
      await client.standingGoalDelete(isAlive(goal) ? await client.standingGoalChangeStatus(goal, 'cancelled') : goal)
      return undefined
    })

  async function retry(request: EvaluationRetry): Promise<void> {
    // `change` would also return quietly here, but the refresh below would still run.
    if (mutation.value) return
    await change('retry', async (goal) => {
      if (!retryEvaluation) throw new Error('Evaluation recovery is unavailable')
      await retryEvaluation(request)
      // The same goal leaves the list as it was; the refresh then brings what the retry has led
      // to.
      return goal
    })
    await refresh()
  }

  return {
    goals,
    current,
    loading,
    mutation,
    refresh,
    edit,
    pause,
    resume,
    cancel,
    remove,
    /** The user takes the agent away from its goal. */
    async deactivateMode(): Promise<void> {
      if (current.value?.status === 'active') await pause()
    },
    /** One that never began would keep a new one from beginning. */
    async deleteDraft(): Promise<void> {
      if (current.value?.status === 'draft') await remove()
    },
    /** The same for buttons, whose failures show as a text. */
    actions: {
      edit: told(edit),
      pause: told(pause),
      resume: told(resume),
      cancel: told(cancel),
      remove: told(remove),
      retryEvaluation: told(retry),
    },
  }
}

function isResumable({ status, pursuit }: StandingGoal): boolean {
  return status === 'paused' || (status === 'active' && pursuit?.status === 'waiting')
}

function isAlive({ status }: StandingGoal): boolean {
  return status === 'active' || status === 'paused'
}

/** What is under way comes first, then what rests. */
function currentGoal(goals: readonly StandingGoal[]): StandingGoal | undefined {
  // A cancelled goal is never current. Of a cancelled, a draft and a paused goal, the paused one
  // is taken; without it, the draft.
  const left = goals.filter(({ status }) => status !== 'cancelled')
  return left.find(({ status }) => status === 'active') ?? left.find(({ status }) => status === 'paused') ?? left[0]
}

/** Lists one at a time, with a pause between them, and once more after the last change. */
function usePacedListing(list: () => Promise<void>, isListing: () => boolean) {
  let pause: ReturnType<typeof setTimeout> | undefined
  let isWanted = false
  let hasEnded = false
  onScopeDispose(() => {
    hasEnded = true
    clearTimeout(pause)
  })

  function now() {
    // Reset before the listing starts, so a change that arrives during it asks for another.
    isWanted = false
    // `now` doesn't wait for a running pause but starts a new one.
    clearTimeout(pause)
    pause = setTimeout(() => {
      pause = undefined
      goOn()
    }, MIN_LISTING_PAUSE_MILLISECONDS)
    // Needs a `list` that handles its own failures, since a rejection would skip `goOn`.
    void list().then(goOn)
  }

  function goOn() {
    // Called at the end of both the pause and the listing, so the later one goes on: a listing of
    // 300 ms is followed after 1000 ms, one of 1800 ms after 1800 ms. A listing may also end after
    // the scope has, and then nothing follows.
    if (isWanted && !hasEnded && pause === undefined && !isListing()) now()
  }

  function soon() {
    isWanted = true
    goOn()
  }

  return { now, soon }
}

function told<Input extends unknown[]>(action: (...input: Input) => Promise<void>) {
  return (...input: Input) => {
    action(...input).catch(() => {})
  }
}

function textOf(error: unknown): string {
  return describeError(error, translate('desktop.vnext.conversation.commandFailed'))
}
