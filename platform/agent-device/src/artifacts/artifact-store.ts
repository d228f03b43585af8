import { randomUUID } from 'node:crypto'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import type { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import type { EntryOrigin } from '../ledger/entry-place.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { ArtifactRow, ArtifactVersionRow } from '../ledger/tables/artifacts.ts'

/**
 * What stays of the agent's work: notes, published files, and the files of conversations without a folder. Each version
 * belongs to the run that has made it, and goes with it when that is taken back.
 */
export interface ArtifactStore {
  /** With its first version. It bears the name of the call that has made it, unless it has one of its own. */
  create(call: WorkingCall, artifact: NewArtifact): void
  /** Another version that a call has made. */
  renew(call: WorkingCall, artifactId: string, content: NewContent): void
  /** That the next version gets. Numbers of those that were taken back don't come again. */
  nextVersion(artifactId: string): number
  /** The user's own version of one that they have seen. Answers its number. */
  save(origin: EntryOrigin, basis: ArtifactVersionRow, version: { id: string; content: ContentRef }): number
  /** All that count in a conversation, newest first. */
  ofConversation(conversationId: string): Artifact[]
  /** Nothing when none of its versions counts. */
  find(artifactId: string): Artifact | undefined
}

export interface Artifact extends ArtifactRow {
  current: ArtifactVersionRow
  /** Those that count, oldest first. */
  versions: readonly ArtifactVersionRow[]
}

export interface NewArtifact {
  id?: string
  kind: ArtifactKind
  title: string
  content: NewContent
  /** Of the file in the conversation's folder that it is a copy of. */
  path?: string
}

/** Some contents say of which version they are, and name others that belong to it. */
export type NewContent = ContentRef | ((artifactId: string, version: number) => VersionContent)

export interface VersionContent {
  content: ContentRef
  dependencies: readonly ContentRef[]
}

export interface WorkingCall {
  conversationId: string
  runId: string
  invocationId: string
}

export function createArtifactStore(ledger: Ledger): ArtifactStore {
  const { store } = ledger

  function participantOf({ conversationId, runId }: WorkingCall): string {
    return ledger.run(runId)!.participant ?? ledger.conversation(conversationId)!.agent_participant
  }

  function nextVersion(artifactId: string): number {
    const last = 'SELECT max(version) AS number FROM artifact_version WHERE artifact = ?'
    return (store.first<{ number: number | null }>(last, artifactId)!.number ?? 0) + 1
  }

  function addVersion(origin: EntryOrigin, newContent: NewContent, version: NewVersion): number {
    const number = nextVersion(version.artifact)
    const { content, dependencies } =
      typeof newContent === 'function'
        ? newContent(version.artifact, number)
        : { content: newContent, dependencies: [] }
    const { seq, at } = ledger.append(origin, {
      case: 'artifactVersionCommitted',
      value: {
        artifactId: { value: version.artifact },
        version: BigInt(number),
        contentRef: content,
        dependencyRefs: [...dependencies],
        sourceInvocationId: version.invocation === null ? undefined : { value: version.invocation },
      },
    })
    store.run(
      `INSERT INTO artifact_version (id, artifact, version, content, dependencies, run, invocation, committed_by,
        committed_seq, committed_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      version.id,
      version.artifact,
      number,
      content.contentId!.value,
      JSON.stringify(dependencies.map(({ contentId }) => contentId!.value)),
      version.run,
      version.invocation,
      version.committed_by,
      seq,
      at,
    )
    return number
  }

  function madeBy(call: WorkingCall, artifact: string): NewVersion {
    const { runId: run, invocationId: invocation } = call
    return { id: randomUUID(), artifact, run, invocation, committed_by: participantOf(call) }
  }

  function read(conversationId: string, artifactId: string | null): Artifact[] {
    const versions = store.all<ArtifactVersionRow>(
      `SELECT version.* FROM artifact CROSS JOIN artifact_version AS version ON version.artifact = artifact.id
        WHERE artifact.conversation = ?1 AND (?2 IS NULL OR artifact.id = ?2) AND version.run IN
          (SELECT id FROM (${SHOWN_RUNS}))
        ORDER BY artifact.created_seq DESC, version.version`,
      conversationId,
      artifactId,
    )
    return [...Map.groupBy(versions, ({ artifact }) => artifact)].map(([id, ofArtifact]) => ({
      ...store.first<ArtifactRow>('SELECT * FROM artifact WHERE id = ?', id)!,
      current: ofArtifact.at(-1)!,
      versions: ofArtifact,
    }))
  }

  return {
    create: (call, { id = call.invocationId, kind, title, path = null, content }) =>
      store.transaction(() => {
        const { conversationId, runId, invocationId } = call
        const { seq, at } = ledger.append(
          { conversationId, runId },
          {
            case: 'artifactCreated',
            value: { artifactId: { value: id }, kind, title, sourceInvocationId: { value: invocationId } },
          },
        )
        store.run(
          `INSERT INTO artifact (id, conversation, kind, title, path, created_seq, created_at)
            VALUES (?, ?, ?, ?, ?, ?, ?)`,
          id,
          conversationId,
          kind,
          title,
          path,
          seq,
          at,
        )
        addVersion({ conversationId, runId }, content, madeBy(call, id))
      }),

    renew: (call, artifactId, content) =>
      store.transaction(() => {
        const { conversationId, runId } = call
        addVersion({ conversationId, runId }, content, madeBy(call, artifactId))
      }),

    nextVersion,

    save: (origin, { artifact, run }, { id, content }) =>
      store.transaction(() => {
        const committed_by = ledger.conversation(origin.conversationId)!.user_participant
        return addVersion(origin, content, { id, artifact, run, invocation: null, committed_by })
      }),

    ofConversation: (conversationId) => read(conversationId, null),

    find(artifactId) {
      const row = store.first<ArtifactRow>('SELECT * FROM artifact WHERE id = ?', artifactId)
      return row && read(row.conversation, artifactId)[0]
    },
  }
}

type NewVersion = Pick<ArtifactVersionRow, 'id' | 'artifact' | 'run' | 'invocation' | 'committed_by'>
