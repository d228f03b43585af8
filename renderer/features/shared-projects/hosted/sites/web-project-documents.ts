/*
 * Turns untyped descriptions of a web project into checked values and then proves that they belong
 * together. Each of the three parsers looks only at its own part: document, source tree or site
 * bundle. What spans the parts, such as equal entrypoints and the exact set of dependencies, is
 * checked by verifyWebProjectClosure, which needs the parsed results and so comes last. A broken
 * rule throws at once, so no partial result gets out. File contents aren't read here; only the
 * references to them are compared.
 */
import { sameContentRef } from '@quillstead/artifact-contract/content-ref'
import type { ContentRef } from '@quillstead/types/product-record'
import { canonicalSafePath } from './canonical-safe-path.ts'
import { representationOfPath, sharedMediaPolicy } from './shared-media-policy.ts'
import {
  ensure,
  ifPresent,
  readContentRef,
  readDateTime,
  readHash,
  readObject,
  readReleaseRef,
  readText,
  readWord,
} from './web-project-fields.ts'

/** What stands for a web application that the agent has built: where its sources and its site are. */
export interface WebProjectDocument {
  readonly schemaVersion: string
  readonly subtype: 'web_project'
  readonly sourceTreeRef: ContentRef
  /**
   * Required when the build is ready and refused when it is not_built or building. A failed or
   * cancelled build may have one.
   */
  readonly siteBundleRef?: ContentRef
  readonly diagnosticsRef?: ContentRef
  /**
   * Must equal the hash in the site bundle, which ties a site to the sources it was built from. It
   * is compared, not calculated, here.
   */
  readonly sourceRevisionHash: string
  readonly build: {
    readonly profile: BuildProfile
    readonly status: (typeof STATUSES)[number]
    readonly runtimeReleaseRef?: string
    readonly dependencyLockRef?: ContentRef
    /**
     * Present exactly when the status is ready: checkStatus demands it there and refuses it for
     * the four other states.
     */
    readonly builtAt?: string
  }
  readonly entrypoint: string
  readonly routing: WebProjectRouting
  readonly previewProfile: 'static_safe' | 'interactive_isolated'
}

export interface WebProjectSourceTree {
  readonly schemaVersion: string
  readonly files: readonly {
    readonly path: string
    readonly kind: 'text' | 'binary'
    readonly mediaType: string
    readonly contentRef: ContentRef
    readonly executable: false
  }[]
  readonly entrypoint: string
  readonly buildProfile: BuildProfile
  /**
   * Present exactly when the build profile is esbuild.
   */
  readonly dependencyLockRef?: ContentRef
}

export interface WebProjectSiteBundle {
  readonly schemaVersion: string
  readonly files: readonly {
    readonly path: string
    readonly mediaType: string
    readonly contentRef: ContentRef
    readonly cachePolicy: 'immutable' | 'entry-no-cache'
  }[]
  readonly entrypoint: string
  readonly routing: WebProjectRouting
  readonly sourceRevisionHash: string
  readonly buildReceipt: {
    readonly engine: 'static' | 'esbuild-wasm'
    readonly runtimeReleaseRef: string
    readonly dependencyLockHash?: string
    readonly diagnosticsHash: string
  }
}

export interface WebProjectRouting {
  readonly mode: 'spa' | 'multi_page'
  /** What a single page is served for every other address. */
  readonly fallback?: string
}

/**
 * The parts to compare, each already parsed. The site bundle has to be given exactly when the
 * document refers to one.
 */
export interface WebProjectClosure {
  readonly document: WebProjectDocument
  readonly sourceTree: WebProjectSourceTree
  readonly siteBundle?: WebProjectSiteBundle
  /** The content that holds the document itself. */
  readonly rootContentRef: ContentRef
  /**
   * What the artifact declares. Order doesn't matter, because references are compared by their
   * content_id.
   */
  readonly dependencyRefs: readonly ContentRef[]
}

type BuildProfile = (typeof PROFILES)[number]

const APPLICATION_SCHEMA = 'quillstead.web-application.v1'
const SOURCE_TREE_SCHEMA = 'quillstead.web-source-tree.v1'
const SITE_BUNDLE_SCHEMA = 'quillstead.web-site-bundle.v1'
/**
 * These lists serve twice: the types are derived from them, and readWord checks input against
 * them. A new word therefore needs adding only here to be accepted, but checkStatus and isSiteOf
 * decide by single words and must be looked at too.
 */
const PROFILES = ['static', 'esbuild'] as const
const STATUSES = ['not_built', 'building', 'ready', 'failed', 'cancelled'] as const

/**
 * Checks schema and subtype first, so that a document of another kind is refused for that and not
 * for some missing field.
 */
export function parseWebProjectDocument(value: unknown): WebProjectDocument {
  const { schema_version, subtype, ...fields } = readObject(value, 'document')
  ensure(schema_version === APPLICATION_SCHEMA, 'schema_version is not a supported web application schema')
  ensure(subtype === 'web_project', 'subtype must be web_project')
  const sourceTreeRef = readContentRef(fields.source_tree_ref, 'source_tree_ref')
  const siteBundleRef = ifPresent(fields.site_bundle_ref, (ref) => readContentRef(ref, 'site_bundle_ref'))
  const diagnosticsRef = ifPresent(fields.diagnostics_ref, (ref) => readContentRef(ref, 'diagnostics_ref'))
  // Optional members are spread in only when they exist. Spreading undefined adds nothing, so an
  // absent member has no key at all.
  const document: WebProjectDocument = {
    schemaVersion: schema_version,
    subtype,
    sourceTreeRef,
    ...(siteBundleRef && { siteBundleRef }),
    ...(diagnosticsRef && { diagnosticsRef }),
    sourceRevisionHash: readHash(fields.source_revision_hash, 'source_revision_hash'),
    build: readBuild(fields.build),
    entrypoint: canonicalSafePath(fields.entrypoint, 'entrypoint'),
    routing: readRouting(fields.routing),
    previewProfile: readWord(fields.preview_profile, 'preview_profile', ['static_safe', 'interactive_isolated']),
  }
  // Has to wait for the whole document, since the rules for a status involve references outside
  // the build.
  checkStatus(document)
  return document
}

export function parseWebProjectSourceTree(value: unknown): WebProjectSourceTree {
  const fields = readObject(value, 'source tree')
  ensure(fields.schema_version === SOURCE_TREE_SCHEMA, 'source tree schema_version is unsupported')
  const files = readFiles(fields.files, (file, name) => {
    // Compared strictly, so a file that leaves the member out is refused as well.
    ensure(file.executable === false, `${name}.executable must be false`)
    const path = canonicalSafePath(file.path, `${name}.path`)
    const kind = readWord(file.kind, `${name}.kind`, ['text', 'binary'])
    const content = readFileContent(file, name)
    checkSourceFile(path, kind, content.contentRef, name)
    return { path, kind, ...content, executable: false as const }
  })
  const entrypoint = canonicalSafePath(fields.entrypoint, 'entrypoint')
  // The case of letters counts here: 'Index.html' in the list doesn't satisfy the entrypoint
  // 'index.html'. This check also refuses an empty list of files.
  ensure(findFile(files, entrypoint), 'source tree entrypoint is missing')
  const buildProfile = readWord(fields.build_profile, 'build_profile', PROFILES)
  const dependencyLockRef = ifPresent(fields.dependency_lock_ref, (ref) => readContentRef(ref, 'dependency_lock_ref'))
  // Together with the next line this makes lock and profile go hand in hand: static with a lock
  // fails here, esbuild without one fails below.
  ensure(buildProfile === 'esbuild' || !dependencyLockRef, 'static source tree cannot declare a dependency lock')
  ensure(buildProfile === 'static' || dependencyLockRef, 'esbuild source tree requires a dependency lock')
  return {
    schemaVersion: SOURCE_TREE_SCHEMA,
    files,
    entrypoint,
    buildProfile,
    ...(dependencyLockRef && { dependencyLockRef }),
  }
}

export function parseWebProjectSiteBundle(value: unknown): WebProjectSiteBundle {
  const fields = readObject(value, 'site bundle')
  ensure(fields.schema_version === SITE_BUNDLE_SCHEMA, 'site bundle schema_version is unsupported')
  const files = readFiles(fields.files, (file, name) => ({
    path: canonicalSafePath(file.path, `${name}.path`),
    ...readFileContent(file, name),
    cachePolicy: readWord(file.cache_policy, `${name}.cache_policy`, ['immutable', 'entry-no-cache']),
  }))
  const entrypoint = canonicalSafePath(fields.entrypoint, 'entrypoint')
  const entry = findFile(files, entrypoint)
  ensure(entry, 'site bundle entrypoint is missing')
  // The prefix lets parameters through, as in 'text/html; charset=utf-8'. The type is compared as
  // written, so 'Text/HTML' doesn't pass.
  const isFreshPage = entry.mediaType.startsWith('text/html') && entry.cachePolicy === 'entry-no-cache'
  ensure(isFreshPage, 'site bundle entrypoint must be no-cache HTML')
  const routing = readRouting(fields.routing)
  // A fallback is optional in both modes, but one that is named must be among the files, or there
  // would be nothing to serve.
  const hasFallback = routing.fallback === undefined || findFile(files, routing.fallback)
  ensure(hasFallback, 'SPA fallback is missing from the site bundle')
  return {
    schemaVersion: SITE_BUNDLE_SCHEMA,
    files,
    entrypoint,
    routing,
    sourceRevisionHash: readHash(fields.source_revision_hash, 'source_revision_hash'),
    buildReceipt: readReceipt(fields.build_receipt),
  }
}

/** Fails unless all parts agree, and the artifact depends on exactly what they name. */
export function verifyWebProjectClosure(closure: WebProjectClosure): void {
  const { document, sourceTree, siteBundle, rootContentRef, dependencyRefs } = closure
  const { build, siteBundleRef } = document
  // An esbuild source tree always has a lock, so its document must name the same one. For a static
  // tree, the document must name none.
  const isSameSource =
    document.entrypoint === sourceTree.entrypoint &&
    build.profile === sourceTree.buildProfile &&
    isSameOptional(build.dependencyLockRef, sourceTree.dependencyLockRef)
  ensure(isSameSource, 'document and source tree facts disagree')
  // Negating both sides compares presence only: either both exist or neither does.
  ensure(!siteBundleRef === !siteBundle, 'document site bundle reference and manifest disagree')
  ensure(!siteBundle || isSiteOf(siteBundle, document), 'document and site bundle facts disagree')

  // The lock is taken from the document alone because the source tree's was found equal above.
  // Adding it twice would change nothing.
  const named = [document.sourceTreeRef, siteBundleRef, document.diagnosticsRef, build.dependencyLockRef]
  const files = [...sourceTree.files, ...(siteBundle?.files ?? [])]
  // Content used by several files counts once. With source tree 1, site bundle 2 and page 3 in
  // both lists of files, four references become three expected entries.
  const expected = byContentId([...named.filter((ref) => ref !== undefined), ...files.map((file) => file.contentRef)])
  // The document can't be one of the things it is made of, so its own content must stay out of the
  // set.
  ensure(!expected.has(rootContentRef.content_id), 'root document is included in its dependencies')
  const declared = byContentId(dependencyRefs)
  // Equal sizes and every expected entry found mean equal sets. Without the size, an extra
  // dependency would go unnoticed; without the comparison of references, so would a different hash
  // under the same id.
  const isExact =
    declared.size === expected.size &&
    [...expected].every(([id, ref]) => declared.has(id) && sameContentRef(declared.get(id)!, ref))
  ensure(isExact, 'dependency closure is not exact')
}

/**
 * Checks each member by itself. Whether they suit the status is left to checkStatus, which also
 * sees the site bundle and diagnostics.
 */
function readBuild(value: unknown): WebProjectDocument['build'] {
  const fields = readObject(value, 'build')
  const profile = readWord(fields.profile, 'build.profile', PROFILES)
  const status = readWord(fields.status, 'build.status', STATUSES)
  const runtimeReleaseRef = ifPresent(fields.runtime_release_ref, (ref) =>
    readReleaseRef(ref, 'build.runtime_release_ref'),
  )
  const dependencyLockRef = ifPresent(fields.dependency_lock_ref, (ref) =>
    readContentRef(ref, 'build.dependency_lock_ref'),
  )
  const builtAt = ifPresent(fields.built_at, (time) => readDateTime(time, 'build.built_at'))
  return {
    profile,
    status,
    ...(runtimeReleaseRef && { runtimeReleaseRef }),
    ...(dependencyLockRef && { dependencyLockRef }),
    ...(builtAt && { builtAt }),
  }
}

/**
 * Each line reads as "if the status is this, then that must hold", so lines for other states pass.
 * A building project may already name its runtime release, and a ready one may have diagnostics. A
 * failed one with diagnostics but also a build time is refused.
 */
function checkStatus({ siteBundleRef, diagnosticsRef, build }: WebProjectDocument): void {
  const { status, runtimeReleaseRef, builtAt } = build
  const is = (checked: typeof status) => status === checked
  ensure(!is('not_built') || !(siteBundleRef || runtimeReleaseRef || builtAt), 'not_built has build output fields')
  ensure(!is('building') || !(siteBundleRef || builtAt), 'building has terminal output fields')
  const isBuilt = siteBundleRef && runtimeReleaseRef && builtAt
  ensure(!is('ready') || isBuilt, 'ready requires site bundle, runtime release, and built_at')
  ensure(!is('failed') || (diagnosticsRef && !builtAt), 'failed requires diagnostics and cannot have built_at')
  ensure(!is('cancelled') || !builtAt, 'cancelled cannot have built_at')
}

/**
 * Used for the document and the site bundle. Only the site bundle's parser can check that the
 * fallback exists, as the document has no list of files.
 */
function readRouting(value: unknown): WebProjectRouting {
  const fields = readObject(value, 'routing')
  const mode = readWord(fields.mode, 'routing.mode', ['spa', 'multi_page'])
  const fallback = ifPresent(fields.fallback, (path) => canonicalSafePath(path, 'routing.fallback'))
  return { mode, ...(fallback !== undefined && { fallback }) }
}

/**
 * The engine has its own words, which differ from those of the build profile; isSiteOf translates
 * between them.
 */
function readReceipt(value: unknown): WebProjectSiteBundle['buildReceipt'] {
  const fields = readObject(value, 'build_receipt')
  const engine = readWord(fields.engine, 'build_receipt.engine', ['static', 'esbuild-wasm'])
  const runtimeReleaseRef = readReleaseRef(fields.runtime_release_ref, 'build_receipt.runtime_release_ref')
  const dependencyLockHash = ifPresent(fields.dependency_lock_hash, (hash) =>
    readHash(hash, 'build_receipt.dependency_lock_hash'),
  )
  return {
    engine,
    runtimeReleaseRef,
    ...(dependencyLockHash && { dependencyLockHash }),
    diagnosticsHash: readHash(fields.diagnostics_hash, 'build_receipt.diagnostics_hash'),
  }
}

/**
 * Reads each entry with the given function and passes it a name such as 'files[2]', so that
 * messages point to the entry at fault. Paths are compared after all entries have been read, so a
 * malformed entry is reported before a duplicate.
 */
function readFiles<File extends { path: string }>(
  value: unknown,
  read: (file: Record<string, unknown>, name: string) => File,
): File[] {
  ensure(Array.isArray(value), 'files must be a list')
  const files = value.map((file, index) => read(readObject(file, `files[${index}]`), `files[${index}]`))
  // Previews find files whatever the case of their letters.
  const areDistinct = new Set(files.map(({ path }) => path.toLowerCase())).size === files.length
  ensure(areDistinct, 'files has a path twice')
  return files
}

function readFileContent(file: Record<string, unknown>, name: string): { mediaType: string; contentRef: ContentRef } {
  const mediaType = readText(file.media_type, `${name}.media_type`)
  const contentRef = readContentRef(file.content_ref, `${name}.content_ref`)
  // The type is given both beside the reference and inside it. They must be equal to the letter; a
  // parameter on one side only is enough to fail.
  ensure(mediaType === contentRef.media_type, `${name}.media_type does not match ContentRef`)
  return { mediaType, contentRef }
}

/** Neither what a file is said to be nor its name may contradict its media type, where that is a known one. */
function checkSourceFile(path: string, kind: 'text' | 'binary', contentRef: ContentRef, name: string): void {
  const { representation, maximumBytes, extensions } = sharedMediaPolicy(contentRef.media_type)
  // Unlisted types have no extensions. They skip the next two checks but still have a size limit,
  // 10 MiB.
  const isKnown = extensions.length > 0
  ensure(!isKnown || kind === representation, `${name}.kind does not match ContentRef`)
  // Compares only text against binary. 'logo.png' declared as text/plain fails, while 'page.css'
  // with text/html passes since both are text. An extension that isn't in the table agrees with
  // either kind.
  ensure(!isKnown || (representationOfPath(path) ?? kind) === kind, `${name}.path does not match ContentRef`)
  // The length is a decimal string of up to 19 digits. Rounding in Number starts far above the
  // limits, so it can't change the outcome. A PNG of exactly 20 MiB passes.
  ensure(Number(contentRef.byte_length) <= maximumBytes, `${name}.content_ref is too large`)
}

/**
 * The receipt always names a runtime release, so a document that has a site but no such release
 * never matches.
 */
function isSiteOf({ routing, buildReceipt, ...site }: WebProjectSiteBundle, document: WebProjectDocument): boolean {
  return (
    site.entrypoint === document.entrypoint &&
    routing.mode === document.routing.mode &&
    routing.fallback === document.routing.fallback &&
    site.sourceRevisionHash === document.sourceRevisionHash &&
    buildReceipt.engine === (document.build.profile === 'static' ? 'static' : 'esbuild-wasm') &&
    buildReceipt.runtimeReleaseRef === document.build.runtimeReleaseRef
  )
}

/**
 * When one side is missing, the strict comparison is true only if both are.
 */
function isSameOptional(left: ContentRef | undefined, right: ContentRef | undefined): boolean {
  return left && right ? sameContentRef(left, right) : left === right
}

function findFile<File extends { path: string }>(files: readonly File[], path: string): File | undefined {
  return files.find((file) => file.path === path)
}

/**
 * References with the same content_id share one entry, which makes the size of the map a count of
 * distinct contents.
 */
function byContentId(refs: readonly ContentRef[]): Map<string, ContentRef> {
  return new Map(refs.map((ref) => [ref.content_id, ref]))
}
