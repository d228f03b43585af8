/*
 * Decodes replies about artifacts into product records, and refuses those whose parts contradict
 * one another. Each decoder parses bytes with the schema of its reply and hands the message to a
 * projection, which is exported too, for callers that already hold a message. Both replies go
 * through the same summary of an artifact, and the summary and the list of versions share one
 * projection of a version. Fields are checked on the way up, so the comparisons between an
 * artifact and its versions work on converted values.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import type * as protocol from '@quillstead/agent-protocol/runtime'
import {
  ArtifactLifecycle,
  ArtifactOrigin,
  GetArtifactResponseSchema,
  ListConversationArtifactsResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import type {
  ArtifactImportProvenance,
  ProductArtifact,
  ProductArtifactDetail,
  ProductArtifactPage,
  ProductArtifactVersion,
} from '@quillstead/types/artifacts'
import { enumWords, ifSet, withoutAbsent } from './product-record.ts'
import {
  contentRef,
  digest,
  invalid,
  nonEmpty,
  optionalUuid,
  positive,
  PRODUCT_SCHEMA,
  required,
  timestamp,
  uuid,
} from './scalars.ts'

export function decodeArtifact(bytes: Uint8Array): ProductArtifactDetail {
  return productArtifact(decodeReply(GetArtifactResponseSchema, bytes))
}

/**
 * The summary is made before the versions are read, so a fault in the artifact is reported ahead
 * of one in the list.
 */
export function productArtifact(reply: protocol.GetArtifactResponse): ProductArtifactDetail {
  const artifact = artifactSummary(required(reply.artifact, 'artifact'))
  const versions = reply.versions.map(artifactVersion)
  const { artifact_id, current_version_view } = artifact
  // Both conditions are needed. `every` holds for an empty list, which `some` then refuses, and
  // `some` alone would let a version of another artifact through beside the current one. Versions
  // are matched by id and not by number.
  if (
    !versions.every((version) => version.artifact_id === artifact_id) ||
    !versions.some((version) => version.artifact_version_id === current_version_view.artifact_version_id)
  ) {
    invalid('artifact version authority')
  }
  return { schema_version: PRODUCT_SCHEMA, artifact, versions }
}

export function decodeArtifactPage(bytes: Uint8Array): ProductArtifactPage {
  return productArtifactPage(decodeReply(ListConversationArtifactsResponseSchema, bytes))
}

export function productArtifactPage(reply: protocol.ListConversationArtifactsResponse): ProductArtifactPage {
  const next_before_artifact_id = optionalUuid(reply.nextBeforeArtifactId, 'artifact page next_before_artifact_id')
  // The flag and the position must agree: more pages need a place to go on from, and a last page
  // must not name one. This stands before the artifacts are mapped, so a contradictory page is
  // refused without reading them.
  if (reply.hasMore !== (next_before_artifact_id !== undefined)) invalid('artifact page continuation')
  return withoutAbsent<ProductArtifactPage>({
    schema_version: PRODUCT_SCHEMA,
    artifacts: reply.artifacts.map(artifactSummary),
    next_before_artifact_id,
    has_more: reply.hasMore,
  })
}

/**
 * Each function gives the word for an enum value and refuses a value without one. The checks below
 * compare these words, such as 'product' or 'file', and not the enum numbers.
 */
export const artifactKind = enumWords(ArtifactKind, 'artifact kind')
export const artifactLifecycle = enumWords(ArtifactLifecycle, 'artifact lifecycle')
export const artifactOrigin = enumWords(ArtifactOrigin, 'artifact origin')

/**
 * The order of the steps decides which error is seen: first the current version, then origin and
 * provenance, then the owner, and the remaining fields last.
 */
export function artifactSummary(artifact: protocol.Artifact): ProductArtifact {
  const artifact_id = uuid(artifact.artifactId, 'artifact_id')
  const current_version = positive(artifact.currentVersion, 'artifact current_version')
  const current_version_view = artifactVersion(required(artifact.currentVersionView, 'artifact current_version_view'))
  // Both numbers have been through `positive` and are decimal text by now, so '3' is compared with
  // '3'. The embedded view must belong to this artifact and be the version that the artifact calls
  // current.
  if (current_version_view.artifact_id !== artifact_id || current_version_view.version !== current_version) {
    invalid('artifact current version authority')
  }
  const origin = artifactOrigin(artifact.origin)
  const import_provenance = ifSet(artifact.importProvenance, artifactImportProvenance)
  // Provenance comes with a governed import and with no other origin; either one without the other
  // is refused. Its own fields have been read by then, so an empty legacy status is reported
  // first.
  if ((origin === 'governed_import') !== (import_provenance !== undefined)) invalid('artifact origin provenance')

  const conversation_id = optionalUuid(artifact.conversationId, 'artifact conversation_id')
  const workspace_id = optionalUuid(artifact.workspaceId, 'artifact workspace_id')
  // The two tests are equal when both ids are absent and when both are set, so exactly one owner
  // passes.
  if ((conversation_id === undefined) === (workspace_id === undefined)) invalid('artifact source authority')
  // A workspace can own only product files, while a conversation sets no limit on origin or kind
  // here. The kind is converted inside this condition, so a number without a word is refused under
  // the name of the kind and not of the owner.
  if (workspace_id !== undefined && (origin !== 'product' || artifactKind(artifact.kind) !== 'file')) {
    invalid('artifact source authority')
  }
  return withoutAbsent<ProductArtifact>({
    artifact_id,
    conversation_id,
    workspace_id,
    activity_id: optionalUuid(artifact.activityId, 'artifact activity_id'),
    created_by_run_id: optionalUuid(artifact.createdByRunId, 'artifact created_by_run_id'),
    origin,
    import_provenance,
    kind: artifactKind(artifact.kind),
    lifecycle: artifactLifecycle(artifact.lifecycle),
    current_version,
    title: nonEmpty(artifact.title, 'artifact title'),
    created_at: timestamp(artifact.createdAt, 'artifact created_at'),
    updated_at: timestamp(artifact.updatedAt, 'artifact updated_at'),
    current_version_view,
  })
}

/**
 * Serves for the embedded current view as well as for the listed versions, so both obey the same
 * rules about authors.
 */
export function artifactVersion(version: protocol.ArtifactVersion): ProductArtifactVersion {
  const committed_by = optionalUuid(version.committedBy, 'artifact version committed_by')
  const committed_by_principal_id = optionalUuid(
    version.committedByPrincipalId,
    'artifact version committed_by_principal_id',
  )
  // Exactly one of the two author fields must be set. With neither or with both, the two tests are
  // equal and the version is refused.
  const hasOneAuthor = (committed_by === undefined) !== (committed_by_principal_id === undefined)
  // No invocation of a tool works for a principal, so even an empty identifier of one is wrong here.
  const namesForeignSource = committed_by_principal_id !== undefined && version.sourceInvocationId !== undefined
  // A source invocation is accepted beside `committed_by`, and refused only beside a principal.
  if (!hasOneAuthor || namesForeignSource) invalid('artifact version author authority')
  // The list of dependencies is mapped and not optional, so a version without any gets an empty
  // list instead of a missing key.
  return withoutAbsent<ProductArtifactVersion>({
    artifact_version_id: uuid(version.artifactVersionId, 'artifact_version_id'),
    artifact_id: uuid(version.artifactId, 'artifact version artifact_id'),
    version: positive(version.version, 'artifact version'),
    content_ref: contentRef(required(version.contentRef, 'artifact version content_ref')),
    dependency_refs: version.dependencyRefs.map(contentRef),
    content_hash: digest(version.contentHash?.value, 'artifact version content_hash'),
    source_invocation_id: optionalUuid(version.sourceInvocationId, 'artifact version source_invocation_id'),
    committed_by,
    committed_by_principal_id,
    committed_at: timestamp(version.committedAt, 'artifact version committed_at'),
  })
}

/**
 * The legacy ids are plain text and are checked only for being non-empty, not as UUIDs. The run id
 * is the one that may be missing: an empty string becomes undefined, and its key is then dropped.
 */
export function artifactImportProvenance(provenance: protocol.ArtifactImportProvenance): ArtifactImportProvenance {
  return withoutAbsent<ArtifactImportProvenance>({
    legacy_artifact_id: nonEmpty(provenance.legacyArtifactId, 'artifact import legacy_artifact_id'),
    legacy_created_by_run_id: provenance.legacyCreatedByRunId || undefined,
    legacy_status: nonEmpty(provenance.legacyStatus, 'artifact import legacy_status'),
    legacy_source_kind: nonEmpty(provenance.legacySourceKind, 'artifact import legacy_source_kind'),
    legacy_source_id: nonEmpty(provenance.legacySourceId, 'artifact import legacy_source_id'),
    source_payload_hash: digest(provenance.sourcePayloadHash?.value, 'artifact import source_payload_hash'),
  })
}
