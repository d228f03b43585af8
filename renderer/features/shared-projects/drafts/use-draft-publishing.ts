/*
 * Sends the draft through the publisher and sorts the records that are still kept into two lists:
 * those whose outcome is unknown and those that met a conflict. While a publication is under way,
 * its command id stands in `viewState.publication`, which belongs to the caller and can outlast
 * this scope. `publish` fills it, and `tellLast` picks up what an interrupted one has left there.
 * As `tellLast` searches `pending`, `refresh` has to come first.
 */
import { WorkspacePublicationOutcome } from '@quillstead/agent-protocol/hosted_workspace_publication'
import { onScopeDispose, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { SharedProjectViewState } from '../connection/shared-project-view-state.ts'
import type { OriginalFilePublisher } from './original-file-publisher.ts'
import type { PublicationRecord } from './shared-command-records.ts'
import type { DraftSources } from './use-draft-sources.ts'

interface Options {
  /** Whether the home can't be reached any more. */
  isCutOff: () => boolean
  publisher: () => Promise<OriginalFilePublisher>
  sources: DraftSources
  viewState: Pick<SharedProjectViewState, 'publication'>
  onProgress: (done: number, total: number) => void
  onPublished: () => void
}

/** Publishes the draft, and knows what has become of earlier publications. */
export function useDraftPublishing({ isCutOff, publisher, sources, viewState, ...options }: Options) {
  /** Nobody knows whether they have arrived. */
  const pending = shallowRef<readonly PublicationRecord[]>([])
  const conflicts = shallowRef<readonly PublicationRecord[]>([])
  const { signal, notice } = sources
  onScopeDispose(() => show([], []))

  function show(nextPending: readonly PublicationRecord[], nextConflicts: readonly PublicationRecord[]): void {
    // The digests are wiped in place, so whoever needs a record beyond the next `refresh` has to
    // copy its bytes first.
    for (const { requestDigest } of [...pending.value, ...conflicts.value]) requestDigest.fill(0)
    pending.value = nextPending
    conflicts.value = nextConflicts
  }

  async function refresh(): Promise<void> {
    const records = await (await publisher()).records()
    // Once the files are closed the records aren't shown any more, so their digests are wiped here
    // instead of by `show`.
    if (signal.aborted) {
      for (const { requestDigest } of records) requestDigest.fill(0)
      return
    }
    const isConflict = ({ outcome }: PublicationRecord) => outcome === 'conflict'
    show(
      records.filter((record) => !isConflict(record)),
      records.filter(isConflict),
    )
  }

  async function publish(): Promise<void> {
    const draft = sources.draft.value
    if (!draft) return
    try {
      const { receipt } = await (
        await publisher()
      ).publish(draft, {
        signal,
        begun(commandId, contents) {
          viewState.publication = { commandId }
          if (contents > 0) options.onProgress(0, contents)
        },
        progress: options.onProgress,
      })
      const revision = receipt.current?.headRevision
      const isBehind = receipt.outcome === WorkspacePublicationOutcome.CONFLICT
      const outcome = translate(`sharedProject.${isBehind ? 'filePublicationBehind' : 'filePublished'}`, { revision })
      // Noted before the follow-up below, which can fail: a later screen then still has the
      // outcome to tell.
      if (viewState.publication) viewState.publication.outcome = outcome
      // After a conflict the draft stays and the newest version is put beside it. Otherwise a
      // fresh draft begins over the version just made.
      await (isBehind ? sources.reviewLatest() : sources.goOnFrom(receipt.current!))
      tell(outcome)
      if (!isBehind) options.onPublished()
    } catch (failure) {
      // Otherwise the next screen asks the home what has become of it.
      if (!isCutOff()) viewState.publication = undefined
      throw failure
    } finally {
      if (!signal.aborted) await refresh()
    }
  }

  function tell(outcome: string): void {
    // After closing, `viewState.publication` stays as it is, for `tellLast` on the next screen.
    if (signal.aborted) return
    notice.value = outcome
    viewState.publication = undefined
  }

  // `refresh` wipes the digest of the very record passed in, so it waits until `sources.resolve`
  // has settled, also when that fails.
  const resolve = (record: PublicationRecord) => sources.resolve(record).finally(refresh)

  /** Tells what has become of a publication during which the connection was lost. */
  async function tellLast(): Promise<void> {
    const last = viewState.publication
    if (!last) return
    const record = pending.value.find(({ commandId }) => commandId === last.commandId)
    if (record) await resolve(record)
    // A known outcome comes first. Otherwise `resolve` has just put the answer in `notice`, and
    // without a pending record the publication is told as stopped.
    tell(last.outcome ?? (record ? notice.value : translate('sharedProject.filePublicationStopped')))
  }

  return {
    pending,
    conflicts,
    refresh,
    publish,
    resolve,
    tellLast,
    async forgetConflict(record: PublicationRecord): Promise<void> {
      await (await publisher()).forgetConflict(record)
      await refresh()
    },
  }
}
