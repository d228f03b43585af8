/**
 * Keeps what users attach and what computer use captures, each content once, in a folder named by its SHA-256. The
 * folder gets that name only when everything in it is whole and flushed.
 */
import { lstatSync, readFileSync } from 'node:fs'
import { lstat, mkdir, readdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type {
  ClearedAttachments,
  LocalAttachment,
  LocalAttachmentListing,
  LocalAttachmentType,
} from '@quillstead/types/workspace-files'
import {
  isTemporaryName,
  syncDirectory,
  temporarySibling,
  writeNewFile,
} from '@quillstead/desktop-host-storage/durable-files'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { nowIso, text } from '../environment/shared-helpers.ts'
import { bytesInPieces, fileInPieces, hashed, normalizeBytes, openAttachable } from './attachment-content.ts'
import {
  type AttachmentLabels,
  type AttachmentMetadata,
  assertAttachmentId,
  classifyLocalAttachment,
  isAttachmentId,
  normalizeMimeType,
  parseMetadata,
  sanitizeFileName,
  summarizeAttachments,
  toAttachment,
} from './attachment-record.ts'
import { AttachmentError } from './attachment-error.ts'

export { classifyLocalAttachment }

export function getLocalAttachmentRoot(userDataDir: string): string {
  return path.join(userDataDir, 'attachments')
}

export async function storeLocalAttachment(
  userDataDir: string,
  { bytes, fileName, mimeType }: AttachmentLabels & { bytes?: unknown },
): Promise<LocalAttachment> {
  // Missing bytes become an empty array here, and the store then refuses them as empty content.
  return store(getLocalAttachmentRoot(userDataDir), bytesInPieces(normalizeBytes(bytes)), { fileName, mimeType })
}

export async function storeLocalAttachmentFromPath(
  userDataDir: string,
  filePath: string,
  { fileName, mimeType }: AttachmentLabels = {},
): Promise<LocalAttachment> {
  const sourcePath = path.resolve(filePath)
  const labels = { fileName: text(fileName) || path.basename(sourcePath), mimeType, sourcePath }
  const root = getLocalAttachmentRoot(userDataDir)
  // Comes before the store is opened, so a folder or a pipe is refused before anything is created.
  // The handle closes when this function ends, however it ends.
  await using file = await openAttachable(sourcePath)
  await openStore(root)
  // The await matters: without it the handle would be closed while its content is still being
  // read.
  return await store(root, fileInPieces(file), labels)
}

export async function getLocalAttachment(userDataDir: string, id: string): Promise<LocalAttachment> {
  // The check comes before the join, so an id can't lead out of the root. Capitals are accepted
  // and lowered.
  return readAttachment(path.join(getLocalAttachmentRoot(userDataDir), assertAttachmentId(id)))
}

/** Newest first. Damaged attachments are left out. */
export async function listLocalAttachments(userDataDir: string): Promise<LocalAttachmentListing> {
  const rootPath = getLocalAttachmentRoot(userDataDir)
  const found: { item: LocalAttachment; time: number }[] = []
  for (const id of await openStore(rootPath)) {
    try {
      const item = readAttachment(path.join(rootPath, id))
      found.push({ item, time: timeOf(item) })
    } catch {
      // Nothing that could be shown, or cleared by its kind.
    }
    // Each attachment is read synchronously, so without this pause a long list would block
    // everything else.
    await yieldToEventLoop()
  }
  const items = found.sort((a, b) => b.time - a.time).map(({ item }) => item)
  return { items, summary: summarizeAttachments(items), rootPath }
}

export async function clearLocalAttachments(
  userDataDir: string,
  options: { category?: string | undefined } = {},
): Promise<ClearedAttachments> {
  const category = (options.category || 'all').trim()
  const types = CATEGORIES.get(category)
  if (!types) throw new Error('Invalid local attachment clear category')
  const { items, rootPath } = await listLocalAttachments(userDataDir)
  const selected = items.filter(({ type }) => type && types.includes(type))
  // One after the other; if one fails, those before it are already gone and the error reaches the
  // caller.
  for (const { id } of selected) await removeWhole(path.join(rootPath, id))
  return {
    deletedCount: selected.length,
    deletedBytes: summarizeAttachments(selected).totalBytes,
    category,
    remainingSummary: (await listLocalAttachments(userDataDir)).summary,
  }
}

const CATEGORIES: ReadonlyMap<string, readonly LocalAttachmentType[]> = new Map([
  ['all', ['image', 'computer_use_frame', 'other']],
  ['images', ['image']],
  ['computer_use_frames', ['computer_use_frame']],
  ['other', ['other']],
])

const CONTENT = 'blob'
const METADATA = 'meta.json'
const DAY_MS = 24 * 60 * 60 * 1000

/**
 * Writes content and metadata into a temporary folder, then moves that to its final name. The id
 * is the hash of the content, so it is known only after the last piece is on disk, and the final
 * folder can't be chosen earlier.
 */
async function store(
  root: string,
  content: AsyncIterable<Uint8Array>,
  { fileName, mimeType, sourcePath }: AttachmentLabels & { sourcePath?: string },
): Promise<LocalAttachment> {
  const incoming = temporarySibling(path.join(root, 'incoming'))
  await mkdir(incoming, { recursive: true, mode: 0o700 })
  try {
    const { pieces, result } = hashed(content)
    await writeNewFile(path.join(incoming, CONTENT), pieces, { mode: 0o600 })
    // Must follow the complete write, and be called once: the hash can't be finished twice.
    const { sha256: id, size } = result()
    // The size is counted from the pieces themselves, so an empty file or stream is noticed only
    // here; the finally block removes its folder.
    if (size === 0) throw new AttachmentError('ATTACHMENT_EMPTY')

    const folder = path.join(root, id)
    // Lets a store without labels keep the earlier ones, and keeps the first creation time.
    // Content stored on Monday as "a.png" and on Friday without a name stays "a.png", created on
    // Monday and updated on Friday.
    const known = readKnownMetadata(folder)
    const now = nowIso()
    const metadata = {
      version: 1,
      id,
      fileName: sanitizeFileName(text(fileName) || known?.fileName),
      mimeType: normalizeMimeType(text(mimeType) || known?.mimeType),
      size,
      sha256: id,
      createdAt: known?.createdAt || now,
      updatedAt: now,
      sourcePath,
    }
    await writeNewFile(path.join(incoming, METADATA), `${JSON.stringify(metadata, null, 2)}\n`, { mode: 0o600 })
    // The folder's entries are flushed before it gets its final name, so that after a crash the
    // name doesn't stand for missing files.
    await syncDirectory(incoming)
    await putInPlace(incoming, folder, size)
    return toAttachment({ id, size, localPath: path.join(folder, CONTENT) }, metadata)
  } finally {
    // After a plain rename there is nothing left here, which force allows. Otherwise this removes
    // what failed, or what wasn't needed because the content was already there.
    await rm(incoming, { recursive: true, force: true })
  }
}

async function putInPlace(incoming: string, folder: string, size: number): Promise<void> {
  try {
    // Enough for new content: the folder appears under its name with both files at once.
    await rename(incoming, folder)
  } catch (error) {
    // A folder that holds anything is never replaced.
    if (!(await isFolder(folder))) throw error
    const content = path.join(folder, CONTENT)
    // The folder is named by the hash, so a file of the right size is taken as the right content
    // and kept. With 2 of 5 bytes, or with no file (size -1), the new one replaces it. This comes
    // before the metadata, without which the attachment isn't listed.
    if ((await sizeOf(content)) !== size) await rename(path.join(incoming, CONTENT), content)
    await rename(path.join(incoming, METADATA), path.join(folder, METADATA))
    await syncDirectory(folder)
  }
  // Needed on both paths, since the rename changed the root and not the attachment's own folder.
  await syncDirectory(path.dirname(folder))
}

/**
 * Reads two small files at once: through the system's threads a list would take ten times as long. Whoever reads many
 * gives way in between.
 */
function readAttachment(folder: string): LocalAttachment {
  const localPath = path.join(folder, CONTENT)
  const status = lstatSync(localPath)
  const metadata = parseMetadata(readFileSync(path.join(folder, METADATA), 'utf8'))
  if (!status.isFile()) throw new Error('Attachment blob is not a file')
  // Id and size come from the folder's name and the file itself, not from the metadata, which may
  // be older or wrong.
  const attachment = toAttachment({ id: path.basename(folder), size: status.size, localPath }, metadata)
  return {
    ...attachment,
    updatedAt: attachment.updatedAt || status.mtime.toISOString(),
    type: classifyLocalAttachment(attachment),
  }
}

/**
 * Missing and unreadable metadata count alike as unknown, so damage doesn't stop the next store
 * from writing it anew.
 */
function readKnownMetadata(folder: string): AttachmentMetadata | undefined {
  try {
    return parseMetadata(readFileSync(path.join(folder, METADATA), 'utf8'))
  } catch {
    return undefined
  }
}

/** Answers the ids of what is stored, after removing what killed processes have left. */
async function openStore(root: string): Promise<Set<string>> {
  await mkdir(root, { recursive: true, mode: 0o700 })
  const entries = await readdir(root, { withFileTypes: true })
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
  for (const name of folders.filter(isTemporaryName)) {
    const leftover = path.join(root, name)
    // Another process may remove the folder between the listing and this call; it is then skipped.
    const status = await stat(leftover).catch(() => undefined)
    // A younger one may still be in use.
    if (status && status.mtimeMs < Date.now() - DAY_MS) await rm(leftover, { recursive: true, force: true })
  }
  // Temporary folders are among the names too, but aren't 64 hexadecimal digits and so drop out
  // here.
  return new Set(folders.map((name) => name.toLowerCase()).filter(isAttachmentId))
}

/** At once for everybody else: half an attachment could be neither listed nor cleared. */
async function removeWhole(folder: string): Promise<void> {
  // If the process dies during the removal, the rest has a temporary name, and a later openStore
  // removes it once it is over a day old.
  const removed = temporarySibling(folder)
  try {
    await rename(folder, removed)
  } catch (error) {
    // Somebody else has already removed it, which is the wanted outcome.
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return
    throw error
  }
  await rm(removed, { recursive: true, force: true })
}

/**
 * A link to a folder counts as none, because lstat looks at the link itself.
 */
async function isFolder(folder: string): Promise<boolean> {
  return lstat(folder).then(
    (status) => status.isDirectory(),
    () => false,
  )
}

/**
 * Answers -1 for anything but a regular file; no real size equals it, so the caller replaces what
 * is there.
 */
async function sizeOf(filePath: string): Promise<number> {
  return lstat(filePath).then(
    (status) => (status.isFile() ? status.size : -1),
    () => -1,
  )
}

function timeOf({ updatedAt, createdAt }: LocalAttachment): number {
  // An unreadable date gives NaN, which would upset the sorting; as 0 it puts the attachment last.
  return Date.parse(updatedAt || createdAt) || 0
}
