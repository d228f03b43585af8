/*
 * Keeps the sharing state of one workspace in step with the device, and runs the owner's steps on
 * it. Both refresh and act hand the device's answer to apply, which decides whether the list in
 * hand still holds. Every step that act runs is followed by a refresh, and each refresh ends in
 * watch, which sets a timer while something is still moving. The choices are plain refs that
 * makeList reads when it asks for a new list.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { isNetworkError } from '../../../shell/diagnostics/network-failure.ts'
import { translate } from '../../../shell/text/translate.ts'
import { ensureHostedResidentEnabled } from './hosted-resident.ts'
import { ProjectSharingClient, type SharingReview, type SharingStatus } from './project-sharing-client.ts'
import type { SharingDevice } from './sharing-device.ts'
import { sharingErrorMessage, unreadablePathsOf } from './sharing-error-message.ts'
import { useConversationChoices } from './use-conversation-choices.ts'

const WATCH_MS = 2000
/**
 * The pause doubles with each failed look: 4, 8 and 16 seconds, then 30, since 32 would be over
 * the limit. A successful look sets it back to 2.
 */
const MAX_WATCH_MS = 30_000
/** The device goes on with the step although it has refused to wait, or this one. */
const STILL_WORKING = new Set(['BACKPRESSURE', 'DEADLINE_EXCEEDED'])

/** Somebody will start it again. */
const DEVICE_AWAY = 'UNAVAILABLE'

/** How far the sharing of a workspace has got, and what its owner has chosen so far. */
export function useProjectSharing(workspaceId: string, device: SharingDevice) {
  const client = new ProjectSharingClient(device.send)
  const conversations = useConversationChoices(workspaceId, device)
  const status = shallowRef<SharingStatus>()
  /** The list that the owner reads. It stays as long as the device has the same one. */
  const review = shallowRef<SharingReview>()
  const isRefreshing = ref(false)
  const isActing = ref(false)
  const error = ref('')
  /** What kept the last list from being made. */
  const unreadablePaths = shallowRef<readonly string[]>([])
  const isDegraded = ref(false)

  const chosen = ref<string[]>([])
  const excludedPaths = ref<string[]>([])
  const includedPaths = ref<string[]>([])
  /** The owner is at the choice again, although there is a list. */
  const isChoosing = ref(false)
  /** The list isn't what they want any more. */
  const isListOutdated = ref(false)

  /** Kept until an answer names it, so that a second attempt isn't a second sharing. */
  let newOperationId: string = crypto.randomUUID()
  // Set when a step fails with one of the codes above. It keeps the message on the screen and the
  // timer going until the phase changes or a list arrives.
  let isStillWorking = false
  // Requests under way go on after the scope has ended, so this is looked at again after the waits
  // in refresh.
  let isDisposed = false
  let watchMs = WATCH_MS
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => {
    isDisposed = true
    clearTimeout(timer)
  })

  // True only if the list in hand belongs to the same operation and has the same digest. A missing
  // digest on either side counts as a different list, so it is fetched again or dropped.
  function hasListOf({ operationId, reviewDigest }: SharingStatus): boolean {
    const known = status.value
    if (!review.value || !reviewDigest || !known?.reviewDigest) return false
    return known.operationId === operationId && sameBytes(known.reviewDigest, reviewDigest)
  }

  function apply(next: SharingStatus): void {
    const before = status.value
    if (before?.phase !== next.phase || next.review) isStillWorking = false
    if (next.operationId === newOperationId) newOperationId = crypto.randomUUID()
    if (next.review) {
      review.value = next.review
      // Only the first status fills in the choice. Later lists must not overwrite what the owner
      // is changing.
      if (!before) chooseAsListed(next.review)
    } else if (!hasListOf(next)) review.value = undefined
    // Comes last, because hasListOf and the comparison of phases need the status from before.
    status.value = next
  }

  function chooseAsListed(list: SharingReview): void {
    chosen.value = list.conversations.map(({ id }) => id)
    excludedPaths.value = list.excludedPaths
  }

  function forget(): void {
    status.value = undefined
    review.value = undefined
    chosen.value = []
    excludedPaths.value = []
    includedPaths.value = []
    isChoosing.value = false
    isListOutdated.value = false
    conversations.reset()
  }

  async function refresh(): Promise<void> {
    // A look during a step could bring back a status from before it. act looks by itself once the
    // step is over.
    if (isDisposed || isRefreshing.value || isActing.value) return
    clearTimeout(timer)
    isRefreshing.value = true
    try {
      await device.ready('project_sharing:status')
      if (isDisposed) return
      let next = await client.status(workspaceId)
      // The list is fetched only when the device has one that differs from the list in hand, so
      // repeated looks stay small.
      if (next.phase === 'reviewed' && !hasListOf(next)) next = await client.getReview(workspaceId, next.operationId!)
      if (isDisposed) return
      apply(next)
      // After a step that is still being worked on, the message from act has to outlive successful
      // looks.
      if (!isStillWorking) error.value = ''
      isDegraded.value = false
      watchMs = WATCH_MS
      // The conversations are loaded when they are first needed. Later looks find some there and
      // don't ask again.
      if (isListNeeded() && conversations.choices.value.length === 0) void conversations.loadMore()
    } catch (failure) {
      if (isDisposed) return
      getLogger('ProjectSharing').warn('status', failure)
      isDegraded.value = isNetworkError(failure) || codeOf(failure) === DEVICE_AWAY
      // A lost connection says nothing about the sharing, so everything stays and notice tells of
      // it. Another failure, such as a refusal, means that what is shown may no longer hold.
      if (!isDegraded.value) forget()
      error.value = isDegraded.value ? '' : sharingErrorMessage(failure)
      watchMs = Math.min(watchMs * 2, MAX_WATCH_MS)
    } finally {
      isRefreshing.value = false
      watch()
    }
  }

  function isListNeeded(): boolean {
    return status.value?.phase === 'fenced' || isChoosing.value
  }

  /** Looks again as long as something changes by itself. */
  function watch(): void {
    const { phase, pending } = status.value ?? {}
    // With pending counts of 0 and 2 the device still has work to do, with 0 and 0 it hasn't. A
    // missing status counts as no work.
    const isMoving = phase === 'stopping' || Object.values(pending ?? {}).some((count) => count > 0)
    if (!isDisposed && (isMoving || isDegraded.value || isStillWorking)) {
      timer = setTimeout(() => void refresh(), watchMs)
    }
  }

  /** One step at a time. What has become of one that failed, the device says. */
  async function act(step: () => Promise<SharingStatus>): Promise<void> {
    // A second step is dropped, not queued, while one is running.
    if (isActing.value || isDisposed) return
    clearTimeout(timer)
    isActing.value = true
    error.value = ''
    unreadablePaths.value = []
    let message: string | undefined
    try {
      const next = await step()
      // These marks go only when the step has succeeded. After a failed one the owner is still at
      // the choice, and the list is still outdated.
      isChoosing.value = false
      isListOutdated.value = false
      apply(next)
    } catch (failure) {
      getLogger('ProjectSharing').warn('action', failure)
      isStillWorking = STILL_WORKING.has(codeOf(failure) ?? '')
      message = sharingErrorMessage(failure)
      unreadablePaths.value = unreadablePathsOf(failure)
    } finally {
      isActing.value = false
    }
    // Runs after isActing is false, since refresh would return at once otherwise.
    await refresh()
    // refresh clears the error when it succeeds, so the step's message is put in afterwards. If
    // refresh has a message of its own, that one stays.
    error.value ||= message ?? ''
  }

  // Steps on a sharing need its operation id. Without one there is nothing to act on, and a look
  // at the status takes the place of the step.
  function actOn(step: (operationId: string, known: SharingStatus) => Promise<SharingStatus>): Promise<void> {
    const known = status.value
    return known?.operationId ? act(() => step(known.operationId!, known)) : refresh()
  }

  const makeList = () =>
    actOn((operationId) => {
      // Typed paths are tidied on the way out only, so the owner's lines stay as they were
      // written.
      const paths = { excludedPaths: typedPaths(excludedPaths.value), includedDefaultPaths: includedPaths.value }
      return client.review(workspaceId, operationId, { conversations: chosen.value, ...paths })
    })

  return {
    status,
    review,
    conversations,
    chosen,
    excludedPaths,
    includedPaths,
    isChoosing,
    isListOutdated,
    error,
    unreadablePaths,
    isRefreshing,
    isActing,
    notice: computed(() => (isDegraded.value ? translate('sharedProject.sharingDegraded') : '')),
    refresh,

    prepare: (name: string) =>
      act(async () => {
        // Belongs to the same step, so if it fails no prepare is sent and the message appears as
        // for any failed step.
        await ensureHostedResidentEnabled(device)
        return client.prepare(workspaceId, newOperationId, name)
      }),
    makeList,
    leaveOutUnreadable(): Promise<void> {
      // The paths are joined without duplicates before makeList runs, because act empties
      // unreadablePaths as it starts.
      excludedPaths.value = [...new Set([...excludedPaths.value, ...unreadablePaths.value])]
      return makeList()
    },
    // The list in hand is put into the status, as a status can come without one.
    confirm: () => actOn((_, known) => client.confirm({ ...known, review: review.value })),
    recover: () => actOn((operationId) => client.recover(workspaceId, operationId)),
    cancel: () => actOn((operationId) => client.cancel(workspaceId, operationId)),
    stop: () => actOn((operationId) => client.stop(workspaceId, operationId)),

    chooseAgain(): void {
      isChoosing.value = true
      if (conversations.choices.value.length === 0) void conversations.loadMore()
    },
    leaveOut(path: string): void {
      isListOutdated.value = true
      // A path leaves one list as it enters the other. They are compared as exact text.
      includedPaths.value = includedPaths.value.filter((other) => other !== path)
      excludedPaths.value = [...new Set([...excludedPaths.value, path])]
    },
    shareToo(path: string): void {
      isListOutdated.value = true
      excludedPaths.value = excludedPaths.value.filter((other) => other !== path)
      includedPaths.value = [...new Set([...includedPaths.value, path])]
    },
  }
}

/** As people write them, "./drafts/" is a folder too. */
function typedPaths(lines: readonly string[]): string[] {
  // " ./drafts/ " becomes "drafts" and "a/b//" becomes "a/b". A line with only "./" or "/" ends up
  // empty and is dropped, so it can't stand for the whole workspace.
  return lines.map((line) => line.trim().replace(/^\.\/|\/+$/g, '')).filter((path) => path !== '')
}

export type ProjectSharing = ReturnType<typeof useProjectSharing>
