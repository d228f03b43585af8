/*
 * Answers two requests about artifacts, one for a single artifact with its versions and one for a
 * page of those in a conversation, and shapes them for the conversation view too. Rows come from
 * the artifact store, which leaves out versions that no longer count, and the content store turns
 * the content ids in them into references. Both requests pass the conversation through
 * ownConversation with the actor before they answer.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import {
  ArtifactLifecycle,
  ArtifactOrigin,
  type ArtifactSchema,
  type ArtifactVersionSchema,
  type ProjectedArtifactSchema,
} from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import type { ContentStore } from '../content/content-store.ts'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { ownConversation } from '../ledger/own-conversation.ts'
import type { ArtifactVersionRow } from '../ledger/tables/artifacts.ts'
import type { Artifact, ArtifactStore } from './artifact-store.ts'

/**
 * Taken when the request names no limit or 0. A limit of 500 is cut to the 200 below.
 */
const DEFAULT_PAGE = 100
const MAX_PAGE = 200

/** What pages get to know of artifacts besides what files tell. */
export function artifactReads(ledger: Ledger, contents: ContentStore, artifacts: ArtifactStore): DeviceHandlers {
  function versionOf(version: ArtifactVersionRow): MessageInitShape<typeof ArtifactVersionSchema> {
    // The reference serves twice, as the content and as the source of its hash, so the two can't
    // differ.
    const contentRef = contents.named(version.content)
    return {
      artifactVersionId: { value: version.id },
      artifactId: { value: version.artifact },
      version: BigInt(version.version),
      contentRef,
      dependencyRefs: dependenciesOf(contents, version),
      contentHash: contentRef.sha256,
      sourceInvocationId: version.invocation === null ? undefined : { value: version.invocation },
      committedBy: { value: version.committed_by },
      committedAt: timestampFromMs(version.committed_at),
    }
  }

  function messageOf({ id, conversation, kind, title, created_at, current, versions }: Artifact): ArtifactMessage {
    // The store hands out no artifact without a version that counts, so there is a first one. It
    // is the oldest that still counts: if version 1 was taken back, the run of version 2 stands
    // here.
    const { id: createdByRunId, activity } = ledger.run(versions[0]!.run)!
    return {
      artifactId: { value: id },
      conversationId: { value: conversation },
      activityId: { value: activity },
      createdByRunId: { value: createdByRunId },
      origin: ArtifactOrigin.RUNTIME,
      kind,
      lifecycle: ArtifactLifecycle.PUBLISHED,
      currentVersion: BigInt(current.version),
      title,
      createdAt: timestampFromMs(created_at),
      updatedAt: timestampFromMs(current.committed_at),
      currentVersionView: versionOf(current),
    }
  }

  return {
    getArtifact({ actor, artifactId }) {
      const artifact = artifacts.find(artifactId?.value ?? '')
      if (!artifact) throw new DeviceFailure('ARTIFACT_NOT_FOUND', 'This artifact does not exist')
      // Called for its check alone. It comes after the search because only the artifact tells
      // which conversation it belongs to.
      ownConversation(ledger, actor, { value: artifact.conversation })
      return { artifact: messageOf(artifact), versions: artifact.versions.map(versionOf) }
    },

    listConversationArtifacts({ actor, conversationId, limit, beforeArtifactId }) {
      const { id } = ownConversation(ledger, actor, conversationId)
      const all = artifacts.ofConversation(id)
      const before = beforeArtifactId?.value
      // findIndex answers -1 for an id that isn't there, which the added 1 turns into 0. One found
      // at index 99 gives 100, the first after it, so with an id given 0 can only mean that it is
      // gone.
      const start = before === undefined ? 0 : all.findIndex((artifact) => artifact.id === before) + 1
      // The one that the last page ended with may have been taken back.
      if (before !== undefined && start === 0) return {}
      // Of 250 artifacts without a limit, the pages hold 100, 100 and 50. On the last, 200 + 50 is
      // not below 250, so hasMore is false and no id for a next page is given.
      const page = all.slice(start, start + Math.min(limit || DEFAULT_PAGE, MAX_PAGE))
      const hasMore = start + page.length < all.length
      return {
        artifacts: page.map(messageOf),
        hasMore,
        nextBeforeArtifactId: hasMore ? { value: page.at(-1)!.id } : undefined,
      }
    },
  }
}

/** What the content of a version names. */
export function dependenciesOf(contents: ContentStore, { dependencies }: ArtifactVersionRow): ContentRef[] {
  // The row keeps the ids as a JSON list, and their order stays.
  return (JSON.parse(dependencies) as string[]).map((id) => contents.named(id))
}

/** As conversations show it: in the answer that has changed it last. */
export function projectedArtifact(
  contents: ContentStore,
  { id, kind, title, current, versions }: Artifact,
): MessageInitShape<typeof ProjectedArtifactSchema> {
  // Needs no ledger, unlike messageOf, as the versions themselves name the runs that made the
  // first and the current one.
  return {
    artifactId: { value: id },
    createdByRunId: { value: versions[0]!.run },
    updatedByRunId: { value: current.run },
    kind,
    lifecycle: ArtifactLifecycle.PUBLISHED,
    currentVersion: BigInt(current.version),
    title,
    currentContentRef: contents.named(current.content),
    currentDependencyRefs: dependenciesOf(contents, current),
    updatedAt: timestampFromMs(current.committed_at),
  }
}

type ArtifactMessage = MessageInitShape<typeof ArtifactSchema>
