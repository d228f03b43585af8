/*
 * Turns the bytes of a presentation manifest into a typed record, or throws. Size, version record
 * and digest are checked first; only then is the text decoded, parsed and read field by field.
 * While reading, one register gathers contents by content_id and another holds assets by their own
 * id, so assets have to be read before the pages and claims that point to them. At the end the
 * gathered contents must equal the dependencies that the runtime recorded.
 */
import { sha256Hex } from '@quillstead/types/digests'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { parseBoundedJson, refuseJson } from './bounded-json.ts'
import { sameContentRef } from './content-ref.ts'
import {
  boundedText,
  closedObject,
  INVALID_NATIVE_MANIFEST,
  refuseField,
  requireContentRef,
  requireIdentifier,
  requireList,
  requireSha256,
  requireU64,
  requireUuid,
  requireWord,
} from './manifest-fields.ts'
import { NATIVE_MANIFEST_MEDIA_TYPE, PPTX_MEDIA_TYPE } from './media-types.ts'

const NATIVE_MANIFEST_VERSION = 'presentation-artifact/4'

/** The pieces of a presentation that the office engine has made, and what is known about its .pptx. */
export interface PresentationArtifactManifest {
  schemaVersion: typeof NATIVE_MANIFEST_VERSION
  artifactId: string
  /**
   * A decimal string of at least 1, since a 64-bit value can exceed what a number holds exactly.
   */
  artifactVersion: string
  title: string
  kernel: OfficeKernelRecord
  bundle: ContentRef
  assets: PresentationAsset[]
  modelAssetId: string
  pptxAssetId: string
  qualityAssetId: string
  /** What the three ids name. */
  document: ContentRef
  /**
   * The .pptx itself. Its sha256 is what every claim has to name as its subject.
   */
  presentation: ContentRef
  quality: ContentRef
  /**
   * The key is left out, not undefined, when the manifest names no source.
   */
  sourcePptx?: ContentRef
  pages: PresentationPage[]
  /** One of each kind. */
  claims: PresentationClaim[]
  /** Every content that is named here, in the order of their ids. */
  dependencies: ContentRef[]
}

/** By which document and engine the presentation was made. */
export interface OfficeKernelRecord {
  documentId: string
  revision: string
  semanticDigest: string
  requestSha256: string
  settingsSha256: string
  rendererProfile: string
  rendererSha256: string
}

export interface PresentationAsset {
  id: string
  role: (typeof ASSET_ROLES)[number]
  content: ContentRef
}

export interface PresentationPage {
  id: string
  /**
   * Names an asset of role `preview`. No two pages share one.
   */
  imageAssetId: string
  image: ContentRef
  width: number
  height: number
  sample: { mode: 'editor' }
}

/** What was tested about the .pptx, and with which outcome. */
export interface PresentationClaim {
  kind: (typeof CLAIM_KINDS)[number]
  status: (typeof CLAIM_STATUSES)[number]
  /**
   * Equal to the sha256 of `presentation`, so a claim cannot be carried over to another .pptx.
   */
  subjectSha256: string
  basis: (typeof CLAIM_BASES)[number]
  profileId: string
  /**
   * Ids of `quality-report` assets, none twice. Empty only while the status is `not_proven` or
   * `not_applicable`.
   */
  evidenceAssetIds: string[]
  /**
   * Required for `not_proven` and `not_applicable`, optional for `passed` and `failed`.
   */
  reason?: string
}

/** What the runtime records of the version whose content the manifest is. */
export interface ManifestVersionRecord {
  artifact_id: string
  version: string
  /**
   * Points to the manifest's own bytes; its sha256 must equal `content_hash`.
   */
  content_ref: ContentRef
  content_hash: string
  /**
   * Leaves out the manifest itself, and has to be in the order of content_id to match what the
   * decoder gathers.
   */
  dependency_refs: readonly ContentRef[]
  /**
   * At most one of this and `source_invocation_id` may be set. Neither is also accepted.
   */
  committed_by_principal_id?: string
  source_invocation_id?: string
}

/**
 * Only the first four roles are looked up while reading. Assets of the others are checked for form
 * and size, then passed on.
 */
const ASSET_ROLES = [
  'editable-document',
  'pptx',
  'preview',
  'quality-report',
  'image',
  'font',
  'audio',
  'video',
  'model3d',
  'embedded',
  'source',
  'other',
] as const
/**
 * The length of this list is also the exact number of claims a manifest must have, so a kind added
 * here makes manifests with five claims fail.
 */
const CLAIM_KINDS = ['structure', 'layout', 'native-editability', 'playback', 'target-application'] as const
const CLAIM_STATUSES = ['passed', 'failed', 'not_proven', 'not_applicable'] as const
const CLAIM_BASES = ['none', 'static-inspection', 'roundtrip', 'application-test'] as const

export const BUNDLE_MEDIA_TYPE = 'application/vnd.quilloffice.bundle+json'
export const MODEL_MEDIA_TYPE = 'application/vnd.quilloffice.presentation+json'
export const QUALITY_MEDIA_TYPE = 'application/vnd.quilloffice.quality+json'

const MIB = 1024 * 1024
export const MAX_OFFICE_MANIFEST_BYTES = 2 * MIB
const MAX_BUNDLE_BYTES = 2 * MIB
const MAX_CONTENT_BYTES = 128 * MIB
const MAX_REPORT_BYTES = 32 * MIB
/**
 * Limits the sum over asset entries. Bundle and source are not counted.
 */
const MAX_ASSETS_BYTES = 512 * MIB
const MAX_ASSETS = 1024
const MAX_PAGES = 256
const MAX_EVIDENCE = 1024
/**
 * Room for 1024 assets plus the bundle and the source .pptx. It has to grow along with MAX_ASSETS.
 */
const MAX_DEPENDENCIES = 1026
const MAX_JSON_DEPTH = 16
const MAX_PAGE_SIDE = 8192

/** Tells this manifest from all others. It may still be malformed. */
export function isRuntimeOfficePresentationManifest(value: unknown): boolean {
  // Looks at nothing but the version, and only at an own property, so an inherited one does not
  // count.
  return isJsonObject(value) && Object.hasOwn(value, 'version') && value.version === NATIVE_MANIFEST_VERSION
}

/** Reads the manifest of one version, and holds it against what the runtime records of that version. */
export async function decodeRuntimeOfficePresentationManifest(
  bytes: Uint8Array<ArrayBuffer>,
  version: ManifestVersionRecord,
): Promise<PresentationArtifactManifest> {
  // Comes before hashing, so oversized input costs no further work.
  if (bytes.length < 1 || bytes.length > MAX_OFFICE_MANIFEST_BYTES) refuse('manifest byte limit exceeded')
  const { artifactId, artifactVersion, contentHash, dependencies } = readVersion(version, bytes.length)
  // Checked before decoding, so that bytes other than the recorded ones never reach the parser.
  if ((await sha256Hex(bytes)) !== contentHash) refuse('manifest SHA-256 mismatch')

  // `fatal` throws on malformed UTF-8 instead of putting in replacement characters. `ignoreBOM:
  // true` keeps a byte order mark in the text, where the JSON parser then refuses it.
  const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  const manifest = parseRuntimeOfficePresentationManifest(parseOfficeJson(text))
  if (manifest.artifactId !== artifactId || manifest.artifactVersion !== artifactVersion) {
    refuse('manifest belongs to another Artifact version')
  }
  // Compares by position: the manifest's side is sorted by content_id, so the version must list
  // its contents likewise. As the lengths are equal, the fallback to `reference` is never taken
  // and only satisfies the type.
  const isSameClosure =
    manifest.dependencies.length === dependencies.length &&
    manifest.dependencies.every((reference, index) => sameContentRef(reference, dependencies[index] ?? reference))
  return isSameClosure ? manifest : refuse('manifest dependencies differ from Runtime version')
}

/** JSON as the office engine writes it: its numbers are whole, not negative, and safe. */
export function parseOfficeJson(text: string): unknown {
  try {
    return parseBoundedJson(text, MAX_JSON_DEPTH, requireManifestInteger)
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error)
    // A message that already begins with the prefix is kept, so the prefix does not stand twice.
    // The caught error stays reachable as `cause`.
    throw new Error(message.startsWith(INVALID_NATIVE_MANIFEST.trim()) ? message : INVALID_NATIVE_MANIFEST + message, {
      cause: error,
    })
  }
}

/**
 * Checks the manifest only against itself. Whether it belongs to a given version is up to
 * decodeRuntimeOfficePresentationManifest.
 */
export function parseRuntimeOfficePresentationManifest(value: unknown): PresentationArtifactManifest {
  const manifest = closedObject('manifest', value, MANIFEST_KEYS, ['source_pptx'])
  if (manifest.version !== NATIVE_MANIFEST_VERSION) refuseField('version', 'unsupported version')
  const artifactId = requireUuid('artifact_id', manifest.artifact_id)
  const artifactVersion = requireU64('artifact_version', manifest.artifact_version, 1n)
  const title = boundedText('title', manifest.title, 512)
  const kernel = readKernel(manifest.kernel)

  const contents = new ContentRegister()
  // Registering checks form and upper limit; requireContent adds the media type and the lower
  // limit. A length of '0' passes the first and fails the second.
  const bundle = contents.add('bundle', manifest.bundle, MAX_BUNDLE_BYTES)
  requireContent('bundle', bundle, BUNDLE_MEDIA_TYPE, MAX_BUNDLE_BYTES)
  // Asks for the key, not for a truthy value: a `source_pptx` that is present but null is still
  // read as a reference, not taken as absent.
  const sourcePptx =
    'source_pptx' in manifest ? contents.add('source_pptx', manifest.source_pptx, MAX_CONTENT_BYTES) : undefined
  if (sourcePptx) requireContent('source_pptx', sourcePptx, PPTX_MEDIA_TYPE, MAX_CONTENT_BYTES)

  const assets = readAssets(manifest.assets, contents, bundle)
  const modelAssetId = requireIdentifier('model_asset_id', manifest.model_asset_id)
  const pptxAssetId = requireIdentifier('pptx_asset_id', manifest.pptx_asset_id)
  const qualityAssetId = requireIdentifier('quality_asset_id', manifest.quality_asset_id)
  // The three ids can be resolved only now, since they may name assets anywhere in the list.
  const document = assets.require('model_asset_id', modelAssetId, 'editable-document', MODEL_MEDIA_TYPE)
  const presentation = assets.require('pptx_asset_id', pptxAssetId, 'pptx', PPTX_MEDIA_TYPE)
  const quality = assets.require('quality_asset_id', qualityAssetId, 'quality-report', QUALITY_MEDIA_TYPE)
  return {
    schemaVersion: NATIVE_MANIFEST_VERSION,
    artifactId,
    artifactVersion,
    title,
    kernel,
    bundle,
    assets: assets.list,
    modelAssetId,
    pptxAssetId,
    qualityAssetId,
    document,
    presentation,
    quality,
    ...(sourcePptx && { sourcePptx }),
    pages: readPages(manifest.pages, assets),
    claims: readClaims(manifest.claims, assets, presentation.sha256),
    dependencies: contents.sorted(),
  }
}

const MANIFEST_KEYS = [
  'version',
  'artifact_id',
  'artifact_version',
  'title',
  'kernel',
  'bundle',
  'assets',
  'model_asset_id',
  'pptx_asset_id',
  'quality_asset_id',
  'pages',
  'claims',
] as const

function readVersion(version: ManifestVersionRecord, byteCount: number) {
  const root = requireContentRef('version.content_ref', version.content_ref)
  const contentHash = requireSha256('version.content_hash', version.content_hash)
  const artifactId = requireUuid('version.artifact_id', version.artifact_id)
  const artifactVersion = requireU64('version.version', version.version, 1n)
  // The length is compared as text, so it must be written as String writes it, without leading
  // zeros.
  const isRoot =
    root.media_type === NATIVE_MANIFEST_MEDIA_TYPE &&
    root.byte_length === String(byteCount) &&
    root.sha256 === contentHash
  if (!isRoot) refuse('invalid root binding')
  if (version.committed_by_principal_id && version.source_invocation_id) refuse('invalid version author')
  const listed = requireList('version.dependency_refs', version.dependency_refs, 0, MAX_DEPENDENCIES)
  const dependencies = listed.map((reference) => requireContentRef('dependency', reference))
  // The root is counted too, so a repeated dependency and a manifest that depends on itself both
  // leave too few ids. Two dependencies with one id plus the root give 2 ids where 3 are needed.
  const ids = new Set([root, ...dependencies].map(({ content_id }) => content_id))
  if (ids.size !== dependencies.length + 1) refuse('invalid dependency closure')
  return { artifactId, artifactVersion, contentHash, dependencies }
}

/**
 * Checks the form of the values only. They are not compared with the assets or the version.
 */
function readKernel(value: unknown): OfficeKernelRecord {
  const kernel = closedObject('kernel', value, [
    'document_id',
    'revision',
    'semantic_digest',
    'request_sha256',
    'settings_sha256',
    'renderer_profile',
    'renderer_sha256',
  ])
  return {
    documentId: requireIdentifier('kernel.document_id', kernel.document_id),
    revision: requireSha256('kernel.revision', kernel.revision),
    semanticDigest: requireSha256('kernel.semantic_digest', kernel.semantic_digest),
    requestSha256: requireSha256('kernel.request_sha256', kernel.request_sha256),
    settingsSha256: requireSha256('kernel.settings_sha256', kernel.settings_sha256),
    rendererProfile: requireIdentifier('kernel.renderer_profile', kernel.renderer_profile),
    rendererSha256: requireSha256('kernel.renderer_sha256', kernel.renderer_sha256),
  }
}

/** Every content that the manifest names. What has the same id has to be the same content. */
class ContentRegister {
  readonly #contents = new Map<string, ContentRef>()

  add(field: string, value: unknown, maxBytes: number): ContentRef {
    const reference = requireContentRef(field, value)
    // BigInt and number compare exactly here, so a huge length is not rounded before the check.
    if (BigInt(reference.byte_length) > maxBytes) refuseField(field, 'exceeds its byte limit')
    const known = this.#contents.get(reference.content_id)
    // Naming a content again is fine as long as all of the reference agrees.
    if (known && !sameContentRef(known, reference)) refuseField(field, 'conflicts with another ContentRef')
    this.#contents.set(reference.content_id, reference)
    return reference
  }

  sorted(): ContentRef[] {
    // Ids are unique as keys of the map, so the comparison needs no case for equal ones. It goes
    // by code units, not by locale, which gives the same order on every machine.
    return [...this.#contents.values()].sort((left, right) => (left.content_id < right.content_id ? -1 : 1))
  }
}

/**
 * Holds the assets by id. Lookups also ask for a role, so an id that exists but has another role
 * counts as missing.
 */
class Assets {
  readonly #byId = new Map<string, PresentationAsset>()

  get list(): PresentationAsset[] {
    // A Map keeps the order of insertion, so this is the order of the manifest.
    return [...this.#byId.values()]
  }

  has(id: string, role: PresentationAsset['role']): boolean {
    return this.#byId.get(id)?.role === role
  }

  /** False when the id is taken. */
  add(asset: PresentationAsset): boolean {
    const isNew = !this.#byId.has(asset.id)
    if (isNew) this.#byId.set(asset.id, asset)
    return isNew
  }

  require(field: string, id: string, role: PresentationAsset['role'], mediaType: string): ContentRef {
    const asset = this.#byId.get(id)
    if (asset?.role !== role) return refuseField(field, 'missing asset or incorrect role')
    // Registering has already held every asset to 128 MiB; the document and the quality report
    // must also stay within 32 MiB.
    const isReport = role === 'editable-document' || role === 'quality-report'
    requireContent(field, asset.content, mediaType, isReport ? MAX_REPORT_BYTES : MAX_CONTENT_BYTES)
    return asset.content
  }
}

function requireContent(field: string, content: ContentRef, mediaType: string, maxBytes: number): void {
  const bytes = BigInt(content.byte_length)
  const isUsable = content.media_type === mediaType && bytes >= 1n && bytes <= maxBytes
  if (!isUsable) refuseField(field, 'required content has invalid media or length')
}

function readAssets(value: unknown, contents: ContentRegister, bundle: ContentRef): Assets {
  const assets = new Assets()
  let bytes = 0n
  for (const [index, entry] of requireList('assets', value, 1, MAX_ASSETS).entries()) {
    const field = `assets[${index}]`
    const asset = closedObject(field, entry, ['id', 'role', 'content'])
    const id = requireIdentifier(`${field}.id`, asset.id)
    const role = requireWord(`${field}.role`, asset.role, ASSET_ROLES)
    const content = contents.add(`${field}.content`, asset.content, MAX_CONTENT_BYTES)
    // Two assets may share a content, but not an id, and none may have the content of the bundle.
    if (content.content_id === bundle.content_id || !assets.add({ id, role, content })) {
      refuseField(field, 'duplicate asset or bundle used as asset')
    }
    // A content shared by two assets counts twice. Four of 128 MiB reach the limit exactly and
    // pass; one more byte is refused.
    bytes += BigInt(content.byte_length)
    if (bytes > MAX_ASSETS_BYTES) refuseField(field, 'aggregate asset limit exceeded')
  }
  return assets
}

function readPages(value: unknown, assets: Assets): PresentationPage[] {
  // Kept outside the callback, so that each page is compared with all pages before it.
  const seen = { pages: new Set<string>(), images: new Set<string>() }
  return requireList('pages', value, 1, MAX_PAGES).map((entry) => {
    const page = closedObject('page', entry, ['id', 'image_asset_id', 'width', 'height', 'sample'])
    const id = requireIdentifier('page.id', page.id)
    const imageAssetId = requireIdentifier('page.image_asset_id', page.image_asset_id)
    if (seen.pages.has(id) || seen.images.has(imageAssetId)) refuseField('page', 'duplicate page or preview asset')
    seen.pages.add(id)
    seen.images.add(imageAssetId)
    const sample = closedObject('page.sample', page.sample, ['mode'])
    if (sample.mode !== 'editor') refuseField('page.sample', 'unsupported preview sample')
    // Holds the picture to role `preview`, PNG and at least one byte. The width and height below
    // are not compared with the picture.
    const image = assets.require('page.image_asset_id', imageAssetId, 'preview', 'image/png')
    const width = requirePageSide('page.width', page.width)
    const height = requirePageSide('page.height', page.height)
    return { id, imageAssetId, image, width, height, sample: { mode: 'editor' } }
  })
}

function requirePageSide(field: string, value: unknown): number {
  // Checks for whole numbers again, because the exported parse function also takes values that did
  // not come through parseOfficeJson.
  const isSide = typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= MAX_PAGE_SIDE
  return isSide ? value : refuseField(field, 'invalid preview dimension')
}

function readClaims(value: unknown, assets: Assets, pptxSha256: string): PresentationClaim[] {
  const kinds = new Set<string>()
  // As many claims as there are kinds, and below no kind twice: together this means that each kind
  // occurs exactly once.
  return requireList('claims', value, CLAIM_KINDS.length, CLAIM_KINDS.length).map((entry) => {
    const keys = ['kind', 'status', 'subjectSha256', 'basis', 'profileId', 'evidenceAssetIds'] as const
    const claim = closedObject('claim', entry, keys, ['reason'])
    const kind = requireWord('claim.kind', claim.kind, CLAIM_KINDS)
    const status = requireWord('claim.status', claim.status, CLAIM_STATUSES)
    const basis = requireWord('claim.basis', claim.basis, CLAIM_BASES)
    const subjectSha256 = requireSha256('claim.subjectSha256', claim.subjectSha256)
    const profileId = requireIdentifier('claim.profileId', claim.profileId)
    if (kinds.has(kind) || subjectSha256 !== pptxSha256) refuseField('claim', 'duplicate or incorrectly bound claim')
    kinds.add(kind)

    const evidence = requireList('claim.evidenceAssetIds', claim.evidenceAssetIds, 0, MAX_EVIDENCE)
    const evidenceAssetIds = evidence.map((id) => requireIdentifier('evidence asset id', id))
    // An id listed twice makes the set smaller than the list. An empty list passes here and is
    // judged below, once the status counts.
    const isEvidence =
      new Set(evidenceAssetIds).size === evidenceAssetIds.length &&
      evidenceAssetIds.every((id) => assets.has(id, 'quality-report'))
    if (!isEvidence) refuseField('claim', 'invalid claim evidence')

    const isDecided = status === 'passed' || status === 'failed'
    // For a decided claim, null counts as no reason. An undecided one always goes on to
    // boundedText, which refuses a missing reason.
    const reason =
      isDecided && (claim.reason ?? null) === null
        ? undefined
        : boundedText('claim.reason', claim.reason, 4096, isDecided)
    if (isDecided && (evidenceAssetIds.length === 0 || basis === 'none')) {
      refuseField('claim', 'claim requires evidence and basis')
    }
    // Only a pass is this strict. With basis `roundtrip`, `failed` is accepted for this kind and
    // `passed` is refused.
    if (kind === 'target-application' && status === 'passed' && basis !== 'application-test') {
      refuseField('claim', 'target application pass requires an application test')
    }
    return { kind, status, subjectSha256, basis, profileId, evidenceAssetIds, ...(reason !== undefined && { reason }) }
  })
}

function requireManifestInteger(text: string): void {
  // Works on the number as written, so 1.0 and 1e3 are refused although their values are whole, as
  // are leading zeros.
  if (!/^(0|[1-9]\d*)$/.test(text) || !Number.isSafeInteger(Number(text))) refuseJson('invalid manifest integer')
}

function refuse(detail: string): never {
  throw new Error(INVALID_NATIVE_MANIFEST + detail)
}
