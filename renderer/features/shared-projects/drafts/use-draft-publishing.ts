import { WorkspacePublicationOutcome } from '@quillstead/agent-protocol/hosted_workspace_publication'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { OriginalFilePublisher } from './original-file-publisher.ts'
import type { PublicationRecord } from './shared-command-records.ts'
import type { DraftSources } from './use-draft-sources.ts'

/** Publishes the draft, and knows what has become of earlier publications. */
export function useDraftPublishing(
  publisher: () => Promise<OriginalFilePublisher>,
  sources: DraftSources,
  onPublished: () => void,
) {
  /** Nobody knows whether they have arrived. */
  const pending = shallowRef<readonly PublicationRecord[]>([])
  const conflicts = shallowRef<readonly PublicationRecord[]>([])
  const progress = ref('')
  const { signal } = sources
  onScopeDispose(() => show([], []))

  function show(nextPending: readonly PublicationRecord[], nextConflicts: readonly PublicationRecord[]): void {
    for (const { requestDigest } of [...pending.value, ...conflicts.value]) requestDigest.fill(0)
    pending.value = nextPending
    conflicts.value = nextConflicts
  }

  async function refresh(): Promise<void> {
    const records = await (await publisher()).records()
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
        progress: (done, total) => {
          progress.value = translate('sharedProject.fileProgress', { done, total })
        },
      })
      if (signal.aborted) return
      if (receipt.outcome === WorkspacePublicationOutcome.CONFLICT) {
        sources.notice.value = translate('sharedProject.fileRecoveredConflict')
        await sources.reviewLatest()
        return
      }
      await sources.begin(receipt.current)
      sources.notice.value = translate('sharedProject.filePublished', { revision: receipt.current?.headRevision })
      onPublished()
    } finally {
      progress.value = ''
      if (!signal.aborted) await refresh()
    }
  }

  return {
    pending,
    conflicts,
    progress,
    refresh,
    publish,
    resolve: (record: PublicationRecord) => sources.resolve(record).finally(refresh),
    async forgetConflict(record: PublicationRecord): Promise<void> {
      await (await publisher()).forgetConflict(record)
      await refresh()
    },
  }
}
