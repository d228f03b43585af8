/*
 * Checks the decoding of artifacts and of pages of them from encoded replies, so the codec and the
 * projection are tested together. One valid artifact and one valid version are written twice, as
 * message parts and as the records expected of them. The tests override single fields of the
 * message and compare the result with the record, or the refusal with a field name. Because the
 * artifact, its embedded view and the listed version have to agree, an override in one place is
 * often enough for a refusal.
 */
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import {
  ArtifactLifecycle,
  ArtifactOrigin,
  GetArtifactResponseSchema,
  ListConversationArtifactsResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { decodeArtifact, decodeArtifactPage } from './artifacts.ts'
import {
  content,
  contentRecord,
  DIGEST,
  DIGEST_TEXT,
  encode,
  id,
  refusedField,
  TIME,
  TIME_TEXT,
  uuid,
} from './messages.fixture.ts'

/**
 * The artifact id and the version number must equal those of `artifact` below, which embeds this
 * object as its current view.
 */
const version = {
  artifactVersionId: id(1),
  artifactId: id(2),
  version: 3n,
  contentRef: content(4),
  contentHash: DIGEST,
  committedBy: id(5),
  committedAt: TIME,
}
/**
 * It belongs to a conversation and not to a workspace. Tests that set a workspace must therefore
 * clear `conversationId`, unless they mean to have both.
 */
const artifact = {
  artifactId: id(2),
  conversationId: id(6),
  origin: ArtifactOrigin.RUNTIME,
  kind: ArtifactKind.NOTE,
  lifecycle: ArtifactLifecycle.DRAFT,
  currentVersion: 3n,
  title: 'Plan',
  createdAt: TIME,
  updatedAt: TIME,
  currentVersionView: version,
}
const provenance = {
  legacyArtifactId: 'a1',
  legacyStatus: 'done',
  legacySourceKind: 'run',
  legacySourceId: 's1',
  sourcePayloadHash: DIGEST,
}

/**
 * The version number becomes text, and the dependencies appear as an empty list although the
 * message sets none. Optional ids that are not set have no key.
 */
const versionRecord = {
  artifact_version_id: uuid(1),
  artifact_id: uuid(2),
  version: '3',
  content_ref: contentRecord(4),
  dependency_refs: [],
  content_hash: DIGEST_TEXT,
  committed_by: uuid(5),
  committed_at: TIME_TEXT,
}
const artifactRecord = {
  artifact_id: uuid(2),
  conversation_id: uuid(6),
  origin: 'runtime',
  kind: 'note',
  lifecycle: 'draft',
  current_version: '3',
  title: 'Plan',
  created_at: TIME_TEXT,
  updated_at: TIME_TEXT,
  current_version_view: versionRecord,
}

/**
 * The default list holds the current version, which a valid reply has to include. `part` overrides
 * the artifact alone and leaves the list as it is.
 */
const decode = (part: object, versions: object[] = [version]) =>
  decodeArtifact(encode(GetArtifactResponseSchema, { artifact: { ...artifact, ...part }, versions }))
/**
 * This changes only the view inside the artifact. The listed version stays valid, so a refusal
 * comes from the view, which is read before the list.
 */
const withView = (part: object) => decode({ currentVersionView: { ...version, ...part } })

describe('an artifact', () => {
  it('comes with its versions', () => {
    const older = { ...version, artifactVersionId: id(7), version: 2n }
    // The versions keep the order of the reply, and the current one may stand anywhere in it.
    expect(decode({}, [older, version])).toStrictEqual({
      schema_version: 'quillstead.product.agent.v1',
      artifact: artifactRecord,
      versions: [{ ...versionRecord, artifact_version_id: uuid(7), version: '2' }, versionRecord],
    })
  })

  it('may belong to a workspace, or come from an earlier release', () => {
    const ofWorkspace = { workspaceId: id(8), conversationId: undefined }
    const file = { ...ofWorkspace, origin: ArtifactOrigin.PRODUCT, kind: ArtifactKind.FILE }
    expect(decode(file).artifact).toMatchObject({ workspace_id: uuid(8), origin: 'product', kind: 'file' })
    const imported = { origin: ArtifactOrigin.GOVERNED_IMPORT, importProvenance: provenance }
    expect(decode(imported).artifact.import_provenance).toStrictEqual({
      legacy_artifact_id: 'a1',
      legacy_status: 'done',
      legacy_source_kind: 'run',
      legacy_source_id: 's1',
      source_payload_hash: DIGEST_TEXT,
    })
  })

  // Rows with two mistakes pin the order of the checks. A foreign artifact id wins over origin 0,
  // because the view is compared first. With an empty conversation id the artifact has no owner,
  // and that is refused before kind 0 is read. For a workspace file the kind is part of the owner
  // check, so kind 8 is reported there as an unknown kind.
  test.each([
    [{ currentVersion: 2n }, 'artifact current version authority'],
    [{ artifactId: id(9), origin: 0 }, 'artifact current version authority'],
    [{ origin: ArtifactOrigin.GOVERNED_IMPORT }, 'artifact origin provenance'],
    [{ importProvenance: provenance }, 'artifact origin provenance'],
    [{ importProvenance: { ...provenance, legacyStatus: '' } }, 'artifact import legacy_status'],
    [{ workspaceId: id(8) }, 'artifact source authority'],
    [{ conversationId: { value: '' }, kind: 0 }, 'artifact source authority'],
    [{ conversationId: undefined, workspaceId: id(8), origin: ArtifactOrigin.PRODUCT }, 'artifact source authority'],
    [{ conversationId: undefined, workspaceId: id(8), origin: ArtifactOrigin.PRODUCT, kind: 8 }, 'artifact kind'],
    [{ title: '' }, 'artifact title'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => decode(part))).toBe(field)
  })

  // The rows stand for no author, two authors, and a principal together with a tool invocation. In
  // the last one the invocation id is empty and still counts as present.
  test.each([
    { committedBy: undefined },
    { committedByPrincipalId: id(9) },
    { committedBy: undefined, committedByPrincipalId: id(9), sourceInvocationId: { value: '' } },
  ])('whose version names the authors %o is refused', (authors) => {
    expect(refusedField(() => withView(authors))).toBe('artifact version author authority')
  })

  // In the second row the version number is still 3 but the id differs, so the current version is
  // looked up by its id. In the third the current version is present, and one foreign version
  // beside it is enough for a refusal.
  test.each([
    ['no version', []],
    ['no current version', [{ ...version, artifactVersionId: id(7) }]],
    ["another artifact's version", [version, { ...version, artifactId: id(9) }]],
  ])('that comes with %s is refused', (_, versions) => {
    expect(refusedField(() => decode({}, versions))).toBe('artifact version authority')
  })
})

describe('a page of artifacts', () => {
  const decodePage = (page: object) => decodeArtifactPage(encode(ListConversationArtifactsResponseSchema, page))

  it('says where the next one begins', () => {
    const head = { schema_version: 'quillstead.product.agent.v1' }
    expect(decodePage({ artifacts: [artifact], nextBeforeArtifactId: id(2), hasMore: true })).toStrictEqual({
      ...head,
      artifacts: [artifactRecord],
      next_before_artifact_id: uuid(2),
      has_more: true,
    })
    // An empty last page keeps `artifacts` and `has_more`, but has no key for the next position.
    expect(decodePage({})).toStrictEqual({ ...head, artifacts: [], has_more: false })
  })

  // The empty artifact would be refused for its own missing id. That the continuation is reported
  // instead shows that the page is checked before its contents are read.
  test.each([{ hasMore: true }, { nextBeforeArtifactId: id(2) }])('with %o is refused before its artifacts', (page) => {
    expect(refusedField(() => decodePage({ artifacts: [{}], ...page }))).toBe('artifact page continuation')
  })
})
