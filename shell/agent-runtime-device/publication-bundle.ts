/*
 * Packs one artifact version and its selected contents into a single hashed file inside a
 * directory of its own, reads parts of such a file, and removes bundles. Header and total size are
 * settled from the references before anything is created on disk; after that, contents are read,
 * checked and appended one by one while the hash runs along. The file gets its final name only
 * once the version is confirmed and the data synced. Old directories are recognised by their name
 * prefix and age.
 */
import { createHash, type Hash } from 'node:crypto'
import { lstat, mkdtemp, open, readdir, rename, rm } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import type { ArtifactPublicationSource, ProductArtifact } from '@quillstead/types/artifacts'
import type { ContentRef } from '@quillstead/types/product-record'
import {
  assertPublication,
  canonicalJson,
  MAX_BUNDLE_BYTES,
  MAX_HEADER_BYTES,
  MIB,
  reference,
} from './publication-records.ts'
import { selectPublicationContents, verifySelectedContent } from './publication-selection.ts'

/** A closed file with everything that the cloud shows of one version. */
export interface PublicationBundle {
  /** Holds the file alone. */
  directory: string
  file: string
  sizeBytes: number
  /**
   * Hex digest over the whole file, prefix and header included, just as sizeBytes counts them.
   */
  sha256: string
}

export interface BundleRequest {
  artifact: ProductArtifact
  source: ArtifactPublicationSource
  temporaryRoot: string
  /** Answers verified bytes, as long as whoever wants the bundle is still there. */
  read(content: ContentRef, maximum: number): Promise<Uint8Array>
  /**
   * Returns nothing, so it can stop a bundle only by throwing.
   */
  assertCurrent(): void
  /** Fails when the artifact has another version by now. */
  confirmVersion(): Promise<void>
}

/**
 * Writes "QSAP1" and a line feed, the length of the header as four bytes, the header, and the contents that it names one
 * after the other. A failure leaves nothing behind.
 */
export async function writePublicationBundle(request: BundleRequest): Promise<PublicationBundle> {
  // The callbacks are called without the request as their receiver, so they must not depend on
  // `this`.
  const { artifact, source, temporaryRoot, read, assertCurrent, confirmVersion } = request
  const rootReference = reference(artifact.current_version_view.content_ref)
  const isPlainNote = artifact.kind === 'note' && !rootReference.media_type.toLowerCase().includes('json')
  const root = await read(rootReference, isPlainNote ? MAX_TEXT_BYTES : MAX_MANIFEST_BYTES)
  const selected = selectPublicationContents(artifact, root)

  // This order is also the order of the bytes in the file, so the byte_length values tell where
  // each content begins.
  const contents = [rootReference, ...selected.map((content) => content.reference)]
  const header = Buffer.from(canonicalJson({ schema_version: SCHEMA_VERSION, source, artifact, contents }))
  assertPublication(header.length <= MAX_HEADER_BYTES, 'ARTIFACT_PUBLICATION_HEADER_TOO_LARGE')
  const prefix = Buffer.from(`${MAGIC}\0\0\0\0`)
  // The length goes right behind the six bytes of the magic, most significant byte first: a header
  // of 300 bytes gives 00 00 01 2c.
  prefix.writeUInt32BE(header.length, MAGIC.length)
  // Adds up as bigint because byte_length is decimal text that may exceed a safe integer. A header
  // of 300 bytes, a root of 1000 and one picture of 5000 make 10 + 300 + 1000 + 5000 = 6310.
  const size = contents.reduce(
    (sum, { byte_length }) => sum + BigInt(byte_length),
    BigInt(prefix.length + header.length),
  )
  assertPublication(size <= MAX_BUNDLE_BYTES, 'ARTIFACT_PUBLICATION_CONTENT_TOO_LARGE')

  const directory = await mkdtemp(path.join(temporaryRoot, DIRECTORY_PREFIX))
  try {
    const unfinished = path.join(directory, 'bundle.tmp')
    const handle = await open(unfinished, 'wx', 0o600)
    const hash = createHash('sha256')
    try {
      for (const part of [prefix, header, root]) await write(handle, hash, part)
      for (const content of selected) {
        const bytes = await read(content.reference, content.maximum)
        verifySelectedContent(content, bytes)
        await write(handle, hash, bytes)
      }
      // Asked after the last content, because the artifact may have moved on while the contents
      // were being read.
      await confirmVersion()
      assertCurrent()
      await handle.sync()
    } finally {
      await handle.close()
    }
    const file = path.join(directory, 'bundle')
    await rename(unfinished, file)
    // Syncing, closing and renaming all took time. A throw here still ends in the catch below,
    // which removes the finished file as well.
    assertCurrent()
    return { directory, file, sizeBytes: Number(size), sha256: hash.digest('hex') }
  } catch (error) {
    await removeBundle(directory)
    throw error
  }
}

/** Exactly that many bytes of the file. */
export async function readBundlePart(file: string, offset: number, length: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(length)
  const handle = await open(file, 'r')
  try {
    // A read may bring fewer bytes than asked for, so it goes on from where the last one ended.
    // Reaching the end of the file early is an error; otherwise the rest of the array would pass
    // as zeros.
    for (let filled = 0; filled < length;) {
      const { bytesRead } = await handle.read(bytes, filled, length - filled, offset + filled)
      assertPublication(bytesRead > 0, 'ARTIFACT_PUBLICATION_READ_FAILED')
      filled += bytesRead
    }
  } finally {
    await handle.close()
  }
  return bytes
}

export async function removeBundle(directory: string): Promise<void> {
  await rm(directory, { recursive: true, force: true })
}

/** What killed processes of this user have left: no bundle is used for that long. */
export async function removeForgottenBundles(temporaryRoot: string, now: number): Promise<void> {
  for (const name of await readdir(temporaryRoot)) {
    if (!name.startsWith(DIRECTORY_PREFIX)) continue
    const directory = path.join(temporaryRoot, name)
    // Doesn't follow links, so a symbolic link with a fitting name is no directory and stays. An
    // entry that has vanished meanwhile gives null and is skipped.
    const status = await lstat(directory).catch(() => null)
    if (!status?.isDirectory() || now - status.mtimeMs <= FORGOTTEN_AFTER_MS) continue
    // Where the platform has no user ids, getuid is undefined and name and age alone decide.
    if (process.getuid === undefined || status.uid === process.getuid()) await removeBundle(directory)
  }
}

const MAGIC = 'QSAP1\n'
const SCHEMA_VERSION = 'quillstead.device-artifact-publication/1'
const DIRECTORY_PREFIX = 'quillstead-artifact-publication-'
const FORGOTTEN_AFTER_MS = 2 * 60 * 60 * 1000
const MAX_TEXT_BYTES = 4 * MIB
const MAX_MANIFEST_BYTES = 2 * MIB

/** In slices, between which others get their turn. */
async function write(handle: FileHandle, hash: Hash, bytes: Uint8Array): Promise<void> {
  for (let start = 0; start < bytes.length;) {
    await yieldToEventLoop()
    const { bytesWritten } = await handle.write(bytes, start, Math.min(MIB, bytes.length - start))
    assertPublication(bytesWritten > 0, 'ARTIFACT_PUBLICATION_WRITE_FAILED')
    // Hashes only what was really written, so a short write keeps digest and file in step. A part
    // of 2.5 MiB takes at least three rounds, an empty one none.
    hash.update(bytes.subarray(start, start + bytesWritten))
    start += bytesWritten
  }
}
