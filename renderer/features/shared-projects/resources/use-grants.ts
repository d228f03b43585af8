import { onScopeDispose, ref, shallowRef } from 'vue'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'

export interface GrantSource<Grant> {
  history(after?: string): Promise<GrantPage<Grant>>
  revoke(id: string): Promise<unknown>
}

export interface GrantPage<Grant> {
  readonly entries: readonly Grant[]
  readonly nextAfter?: string
}

/** What the member reads when something went wrong. Whatever may have happened shows in the history. */
export interface GrantFailures {
  history: MessageKey
  review: MessageKey
  confirmation: MessageKey
  revocation: MessageKey
}

/**
 * What a member allows on their device, in two steps: the device prepares a review, which they read and confirm. One
 * thing at a time.
 */
export function useGrants<Review, Grant>(source: () => GrantSource<Grant>, failures: GrantFailures) {
  const isBusy = ref(false)
  const error = ref('')
  const review = shallowRef<Review>()
  const page = shallowRef<GrantPage<Grant>>({ entries: [] })
  /** Changes when a review that is on its way isn't wanted any more. */
  let wanted = 0
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
    discardReview()
  })

  function discardReview(): void {
    wanted += 1
    review.value = undefined
  }

  async function attempt(failure: MessageKey, work: () => Promise<void>): Promise<void> {
    try {
      await work()
    } catch {
      // What went wrong first says more.
      if (!isDisposed) error.value ||= translate(failure)
    }
  }

  async function alone(work: () => Promise<void>): Promise<void> {
    if (isBusy.value || isDisposed) return
    isBusy.value = true
    error.value = ''
    await work()
    isBusy.value = false
  }

  const read = (after?: string) =>
    attempt(failures.history, async () => {
      const read = await source().history(after)
      if (!isDisposed) page.value = read
    })

  return {
    isBusy,
    error,
    review,
    page,
    discardReview,
    load: (after?: string) => alone(() => read(after)),

    prepare(ask: () => Promise<Review>): Promise<void> {
      return alone(() => {
        discardReview()
        const current = wanted
        return attempt(failures.review, async () => {
          const prepared = await ask()
          if (current === wanted) review.value = prepared
        })
      })
    },

    confirm(grant: (review: Review) => Promise<unknown>): Promise<void> {
      return alone(async () => {
        const confirmed = review.value
        if (!confirmed) return
        discardReview()
        await attempt(failures.confirmation, async () => void (await grant(confirmed)))
        await read()
      })
    },

    revoke(id: string): Promise<void> {
      return alone(async () => {
        await attempt(failures.revocation, async () => void (await source().revoke(id)))
        await read()
      })
    },
  }
}
