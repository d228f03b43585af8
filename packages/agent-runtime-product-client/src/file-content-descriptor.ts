/*
 * Checks the description of an opened file before its content is read. The entry is compared with
 * the request first; then the primary content, the dependencies, the origin, the file tree and the
 * preview are compared with the entry, the request or one another. Every piece of content goes
 * through openedContent, which holds the rules for ids, digests, media types and lengths. A broken
 * rule ends the check through ensure, so later steps can rely on the earlier ones.
 */
import type {
  FileContentDescriptor,
  FileEntry,
  FileQueryTarget,
  FileReference,
  FileTree,
  PresentationPreview,
} from '@quillstead/types/file-reference'
import type { ContentRef } from '@quillstead/types/product-record'
import { hasUuidForm, isRuntimeIdentifier } from '@quillstead/types/uuid'
import { ensure, isSha256, listOf, membersOf, staysInside } from './file-query-rules.ts'
import { validateFileInspection } from './file-query-validation.ts'
import { fileReferenceKey, validateFileReference } from './file-reference.ts'

const MiB = 1024 * 1024
const MAX_DEPENDENCIES = 10_000

/** Refuses a description whose pieces don't belong together, or to the file that was opened. */
export function validateFileContentDescriptor(
  descriptor: unknown,
  target: FileQueryTarget,
  requested: FileReference,
): FileContentDescriptor {
  const members = membersOf<FileContentDescriptor>(descriptor)
  const { resource_ref, artifact_origin, file_tree } = members
  const entry = validateFileInspection(members.entry, target, requested)
  ensure(!entry.is_directory)

  const primary = openedContent(members.primary)
  // The primary joins the list so that the next line finds a dependency that repeats it, as well
  // as two equal dependencies.
  const contents = [primary, ...listOf(members.dependencies, 0, MAX_DEPENDENCIES).map(openedContent)]
  ensure(new Set(contents.map((content) => content.content_id)).size === contents.length)

  if (artifact_origin != null) validateArtifactOrigin(artifact_origin, entry)
  if (resource_ref != null) {
    validateFileReference(resource_ref, target)
    // A resource_ref is accepted only together with the artifact that the resource came from.
    ensure(resource_ref.source.kind === 'resource' && artifact_origin != null)
    // If a resource was requested, it must be this very one. If an artifact was requested, there
    // is nothing to compare it with here.
    ensure(requested.source.kind !== 'resource' || fileReferenceKey(resource_ref) === fileReferenceKey(requested))
  }
  if (file_tree != null) validateFileTree(file_tree, target, requested, primary, artifact_origin != null)
  validateFilePresentationPreview(members.presentation_preview, primary)
  // This is the object that came in, not one put together from the copies that openedContent
  // makes.
  return descriptor as FileContentDescriptor
}

/** Gives the length of a piece of content, which a reader makes room for. */
export function validateFileContentRef(reference: unknown): number {
  return Number(openedContent(reference).byte_length)
}

const PRESENTATION = 'application/vnd.openxmlformats-officedocument.presentationml.presentation'
const MAX_PREVIEW_PAGES = 80
const MAX_PAGE_ID_LENGTH = 256
const MAX_IMAGE_BYTES = 16 * MiB
const MAX_PREVIEW_BYTES = 256 * MiB

/**
 * A missing preview is fine. One that is there must belong to the primary: the primary is a
 * presentation, and the preview was made from content with the same digest.
 */
export function validateFilePresentationPreview(preview: unknown, primary: ContentRef): void {
  if (preview == null) return
  const { source_sha256, renderer_sha256, settings_sha256, pages } = membersOf<PresentationPreview>(preview)
  ensure(primary.media_type === PRESENTATION && source_sha256 === primary.sha256)
  ensure(isSha256(renderer_sha256) && isSha256(settings_sha256))

  const ids = new Set<string>()
  let bytes = 0
  for (const page of listOf(pages, 1, MAX_PREVIEW_PAGES)) {
    const { id, image } = membersOf<PresentationPreview['pages'][number]>(page)
    // The test for a repeated id has to come before the id is added, or each page would collide
    // with itself.
    ensure(typeof id === 'string' && id !== '' && id.length <= MAX_PAGE_ID_LENGTH && !ids.has(id))
    ids.add(id)
    const { media_type, byte_length } = openedContent(image)
    const length = Number(byte_length)
    ensure(media_type === 'image/png' && length >= 1 && length <= MAX_IMAGE_BYTES)
    bytes += length
    // The sum is compared after each page, so the loop stops at the first page that goes beyond
    // the total.
    ensure(bytes <= MAX_PREVIEW_BYTES)
  }
}

const MAX_CONTENT_BYTES = 264 * MiB + 12

/**
 * Returns a copy with just these four members, which contentKey and the preview check can then use
 * without testing them again.
 */
function openedContent(reference: unknown): ContentRef {
  const { content_id, media_type, byte_length, sha256 } = membersOf<ContentRef>(reference)
  ensure(isRuntimeIdentifier(content_id) && isSha256(sha256))
  // At most nine digits and no leading zero: each length has one spelling, which contentKey relies
  // on, and the number below is exact.
  ensure(typeof byte_length === 'string' && /^(0|[1-9][0-9]{0,8})$/.test(byte_length))
  ensure(Number(byte_length) <= MAX_CONTENT_BYTES)
  // Exactly one slash and no white space, so text/plain passes, while text/plain; charset=utf-8
  // does not.
  ensure(typeof media_type === 'string' && /^[^\s/]+\/[^\s/]+$/.test(media_type))
  return { content_id, media_type, byte_length, sha256 }
}

function validateArtifactOrigin(origin: unknown, { file_ref }: FileEntry): void {
  const { artifact_id, version } = membersOf<NonNullable<FileContentDescriptor['artifact_origin']>>(origin)
  const { source } = file_ref
  ensure(hasUuidForm(artifact_id) && typeof version === 'string' && /^[1-9][0-9]*$/.test(version))
  // An entry that is an artifact must be the one the origin names. An entry that is a resource has
  // no artifact id compared.
  ensure(source.kind === 'resource' || (source.kind === 'artifact' && source.artifact_id === artifact_id))
}

const MAX_TREE_FILES = 1024
const MAX_TREE_PATH_LENGTH = 2048

/**
 * Accepts two kinds of tree. Usually the files share the scope of the request and the main file is
 * the requested one. In a placed result they are resources that share a scope of their own, and
 * the main file is tied to the request by its content alone.
 */
function validateFileTree(
  tree: unknown,
  target: FileQueryTarget,
  requested: FileReference,
  primary: ContentRef,
  hasArtifactOrigin: boolean,
): void {
  const { revision, entrypoint, files } = membersOf<FileTree>(tree)
  ensure(isSha256(revision))
  const placed = listOf(files, 1, MAX_TREE_FILES).map((file) => treeFile(file, target))
  // Some file systems take paths for the same that differ in the case of letters only.
  ensure(new Set(placed.map((file) => file.path.toLowerCase())).size === placed.length)

  // A result that was opened as an artifact refers to the resources that the project or the work keeps of it.
  const scope = placed[0]?.file_ref.scope
  // The first file decides for the whole tree; the loop then refuses any file that doesn't follow
  // it. listOf has already refused an empty tree.
  const isPlacedResult = requested.source.kind === 'artifact' && hasArtifactOrigin && scope !== 'conversation'
  for (const { file_ref } of placed) {
    ensure(file_ref.scope === (isPlacedResult ? scope : requested.scope))
    ensure(!isPlacedResult || file_ref.source.kind === 'resource')
  }
  const main = placed.find((file) => file.path === entrypoint)
  // The entrypoint must be listed, and all four members of its content must equal those of the
  // primary, not just the id.
  ensure(main !== undefined && contentKey(main.content) === contentKey(primary))
  ensure(isPlacedResult || fileReferenceKey(main.file_ref) === fileReferenceKey(requested))
}

function treeFile(file: unknown, target: FileQueryTarget): FileTree['files'][number] {
  const { path, file_ref, content } = membersOf<FileTree['files'][number]>(file)
  // The limit counts UTF-16 units, not bytes. A path such as ../a is refused by staysInside.
  ensure(typeof path === 'string' && path.length <= MAX_TREE_PATH_LENGTH && staysInside(path))
  validateFileReference(file_ref, target)
  return { path, file_ref, content: openedContent(content) }
}

/**
 * As a JSON list the members keep their order and their borders, so two different contents can't
 * give the same key.
 */
function contentKey({ content_id, media_type, byte_length, sha256 }: ContentRef): string {
  return JSON.stringify([content_id, media_type, byte_length, sha256])
}
