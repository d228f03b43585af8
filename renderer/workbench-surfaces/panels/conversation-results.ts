import type { ArtifactResolver } from '../../workspace-files/file-preview.ts'
import type { OutputArtifact } from '../../workspace-files/output-file-tree.ts'

/** What a conversation has produced, for the panels that show it. */
export interface ConversationResults {
  /** Changes with every change of an artifact. */
  readonly artifactRevision: string
  readonly outputArtifacts: readonly OutputArtifact[]
  readonly resolveArtifactPreview: ArtifactResolver
}
