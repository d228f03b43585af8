import type { ContentRef } from '@quillstead/agent-protocol/common'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { ResourceNodeKind, ResourceNodeLifecycle } from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import type { Artifact, ArtifactStore, WorkingCall } from '../artifacts/artifact-store.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { ownConversation } from '../ledger/own-conversation.ts'
import type { OwnFileRow } from '../ledger/tables/artifacts.ts'

/** The files of conversations without a folder. What is in each of them stands in its artifact. */
export interface OwnFiles {
  create(call: WorkingCall, file: { id: string; name: string; content: ContentRef }): void
  /** All that count in a conversation, newest first. */
  ofConversation(conversationId: string): OwnFile[]
  /** Nothing when all that has made it was taken back. */
  find(fileId: string): OwnFile | undefined
  idOf(artifactId: string): string | undefined
}

export interface OwnFile extends Omit<OwnFileRow, 'artifact'> {
  artifact: Artifact
}

export function createOwnFiles({ store }: Ledger, artifacts: ArtifactStore): OwnFiles {
  return {
    create: (call, { id, name, content }) =>
      store.transaction(() => {
        artifacts.create(call, { kind: ArtifactKind.FILE, title: name, content })
        store.run(
          'INSERT INTO own_file (id, conversation, artifact, name) VALUES (?, ?, ?, ?)',
          id,
          call.conversationId,
          call.invocationId,
          name,
        )
      }),

    ofConversation(conversationId) {
      const rows = store.all<OwnFileRow>('SELECT * FROM own_file WHERE conversation = ?', conversationId)
      const byArtifact = new Map(rows.map((row) => [row.artifact, row]))
      return artifacts.ofConversation(conversationId).flatMap((artifact) => {
        const row = byArtifact.get(artifact.id)
        return row ? { ...row, artifact } : []
      })
    },

    find(fileId) {
      const row = store.first<OwnFileRow>('SELECT * FROM own_file WHERE id = ?', fileId)
      const artifact = row && artifacts.find(row.artifact)
      return artifact && { ...row!, artifact }
    },

    idOf: (artifactId) => store.first<OwnFileRow>('SELECT * FROM own_file WHERE artifact = ?', artifactId)?.id,
  }
}

const DEFAULT_PAGE = 100

/** A conversation with a folder has its files there. */
export function ownFileReads(ledger: Ledger, ownFiles: OwnFiles): DeviceHandlers {
  return {
    listResourceChildren({ actor, conversationId, parentNodeId, offset, limit }) {
      const { id, workspace, principal, binding_seq } = ownConversation(ledger, actor, conversationId)
      if (workspace !== null) return { projectId: { value: workspace } }
      // There are no folders in there.
      const files = parentNodeId?.value ? [] : ownFiles.ofConversation(id)
      const changes = files.map(({ artifact }) => artifact.current.committed_seq)
      const end = offset + (limit || DEFAULT_PAGE)
      return {
        conversationScopeId: { value: id },
        // What is taken back changes the list too.
        revision: BigInt(Math.max(binding_seq, ...changes)),
        nextOffset: end < files.length ? end : undefined,
        nodes: files.slice(offset, end).map(({ id: nodeId, name, artifact }) => ({
          nodeId: { value: nodeId },
          isResult: true,
          name,
          kind: ResourceNodeKind.FILE,
          lifecycle: ResourceNodeLifecycle.ACTIVE,
          fileArtifactId: { value: artifact.id },
          actorPrincipalId: { value: principal },
          sourceConversationId: { value: id },
          sourceInvocationId: { value: artifact.id },
          createdAt: timestampFromMs(artifact.created_at),
          updatedAt: timestampFromMs(artifact.current.committed_at),
          revision: BigInt(artifact.current.committed_seq),
        })),
      }
    },
  }
}
