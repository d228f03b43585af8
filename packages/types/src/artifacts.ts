import type { ContentRef, ProductRecord } from './product-record.ts'

export type ArtifactKind = 'note' | 'legacy_diagram' | 'presentation' | 'image' | 'video' | 'file' | 'application'

export type ArtifactLifecycle = 'draft' | 'published' | 'archived' | 'failed'

/** A lasting result of the agent's or the user's work. It belongs to either a conversation or a workspace. */
export interface ProductArtifact {
  artifact_id: string
  conversation_id?: string
  workspace_id?: string
  activity_id?: string
  created_by_run_id?: string
  origin: 'runtime' | 'governed_import' | 'product'
  /** Imported artifacts have it, and no others. */
  import_provenance?: ArtifactImportProvenance
  kind: ArtifactKind
  lifecycle: ArtifactLifecycle
  current_version: string
  title: string
  created_at: string
  updated_at: string
  current_version_view: ProductArtifactVersion
}

/** Committed by either a participant of the conversation or a principal. */
export interface ProductArtifactVersion {
  artifact_version_id: string
  artifact_id: string
  version: string
  content_ref: ContentRef
  dependency_refs: ContentRef[]
  content_hash: string
  source_invocation_id?: string
  committed_by?: string
  committed_by_principal_id?: string
  committed_at: string
}

/** Where an artifact of the time before the agent runtime comes from. */
export interface ArtifactImportProvenance {
  legacy_artifact_id: string
  legacy_created_by_run_id?: string
  legacy_status: string
  legacy_source_kind: string
  legacy_source_id: string
  source_payload_hash: string
}

export interface ProductArtifactDetail extends ProductRecord {
  artifact: ProductArtifact
  versions: ProductArtifactVersion[]
}

export interface ProductArtifactPage extends ProductRecord {
  artifacts: ProductArtifact[]
  /** Asks for the next page; there is one exactly when `has_more` is true. */
  next_before_artifact_id?: string
  has_more: boolean
}

/** A file on this computer that holds one version of an artifact. */
export interface ArtifactMaterialization {
  schemaVersion: 'quillstead.desktop.agent-runtime-artifact-materialization.v1'
  artifactId: string
  version: string
  /** Of the version's content, in lower-case hexadecimal digits. */
  sha256: string
  mediaType: string
  size: number
  fileName: string
  /** Absolute. */
  path: string
  /** The application's own copy, or else a file in the user's folder. */
  cache: boolean
  /** Only the user's folder has it: whether the file has changed since. */
  externallyModified?: boolean
  /** Under it pages can show the file for a while. */
  previewUrl?: string
}

/** Which version the cloud gets a public copy of. */
export interface ArtifactPublicationSource {
  device_id: string
  artifact_id: string
  conversation_id: string
  artifact_version_id: string
  artifact_kind: 'note' | 'presentation'
  title: string
  /** Of the version's own content. */
  source_content_hash: string
}

/** A copy that lies ready to be uploaded. */
export interface ArtifactPublicationDescriptor {
  /** Reads the copy until it is released, half an hour at most. */
  handle: string
  source: ArtifactPublicationSource
  bundleSizeBytes: number
  bundleSha256: string
  /** The same for the same copy, so that an upload can be taken up again. */
  idempotencyKey: string
}
