/*
 * Fetches the missing files of one opened version from its home and puts them among the kept
 * contents, which go by SHA-256. The entries are first reduced to one file for each digest and
 * then divided by size. Files of up to 8 MiB are fetched several at a time into memory, checked
 * and written to disk as one file for each batch; larger ones follow one by one, piece by piece,
 * through a receiver. A failure ends the whole download, but batches and large files handed over
 * before it are not undone.
 */
import { createHash } from 'node:crypto'
import { open, rm } from 'node:fs/promises'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { HomeRefusal, REFUSAL } from '../contract.ts'
import { type KeptContents, keyOf, type WrittenContent } from '../kept-contents.ts'
import type { OpenedVersion } from './home-files.ts'

/** What the disk writes in one go. Smaller contents lie behind one another in one file. */
const BATCH_BYTES = 8 * 1024 * 1024
/**
 * The byte limit alone would let a batch of tiny or empty files grow without end.
 */
const MAX_BATCH_FILES = 1000
/** On a slow road most of the time passes with waiting. */
const AT_ONCE = 8

/**
 * Fetches contents that are missing. What has arrived stays, so whoever is interrupted goes on from there.
 * `onProgress` hears how many bytes have come.
 */
export async function downloadContents(
  version: OpenedVersion,
  missing: readonly WorkspaceTreeEntry[],
  contents: KeptContents,
  onProgress: (bytes: number) => void,
): Promise<void> {
  const files = distinctFiles(missing)
  const large = files.filter(({ byteLength }) => byteLength > BATCH_BYTES)
  for (const batch of batchesOf(files.filter(({ byteLength }) => byteLength <= BATCH_BYTES))) {
    await downloadBatch(version, batch, contents)
    onProgress(batch.reduce((sum, { byteLength }) => sum + byteLength, 0))
  }
  for (const { path, sha256, byteLength } of large) {
    const receiver = await contents.receive(sha256, byteLength)
    try {
      for await (const piece of version.pieces(path, byteLength)) {
        // Each piece goes to the offset that the receiver has reached, so one write has to end
        // before the next begins.
        await receiver.write(receiver.written, piece)
        onProgress(piece.length)
      }
      await receiver.finish()
    } finally {
      await receiver.discard()
    }
  }
}

interface MissingFile {
  path: string
  sha256: Uint8Array
  byteLength: number
}

function distinctFiles(entries: readonly WorkspaceTreeEntry[]): MissingFile[] {
  const files = new Map<string, MissingFile>()
  for (const { relativePath: path, node } of entries) {
    if (node.case !== 'file') continue
    const sha256 = node.value.contentDigest!.value
    // Two paths with the same content make one entry, and the later path is the one asked for.
    files.set(keyOf(sha256), { path, sha256, byteLength: Number(node.value.byteLength) })
  }
  return [...files.values()]
}

function* batchesOf(files: readonly MissingFile[]): Generator<MissingFile[]> {
  let batch: MissingFile[] = []
  let bytes = 0
  for (const file of files) {
    // Files of 5, 2 and 4 MiB give two batches: 5 + 2 = 7 fits, 7 + 4 = 11 doesn't, so the third
    // file opens the next batch.
    if (batch.length === MAX_BATCH_FILES || bytes + file.byteLength > BATCH_BYTES) {
      if (batch.length > 0) yield batch
      batch = []
      bytes = 0
    }
    batch.push(file)
    bytes += file.byteLength
  }
  if (batch.length > 0) yield batch
}

async function downloadBatch(version: OpenedVersion, batch: MissingFile[], contents: KeptContents): Promise<void> {
  const arrived: { file: MissingFile; content: Uint8Array }[] = []
  // One iterator for all the fetchers: each takes the next file from it, so no file is fetched
  // twice.
  const waiting = batch.values()

  async function fetchSome(): Promise<void> {
    for (const file of waiting) {
      const content = Buffer.concat(await Array.fromAsync(version.pieces(file.path, file.byteLength)))
      const isSame =
        content.length === file.byteLength && createHash('sha256').update(content).digest().equals(file.sha256)
      if (!isSame) throw new HomeRefusal(REFUSAL.invalid)
      arrived.push({ file, content })
    }
  }
  // If one file fails or has the wrong digest, this rejects before anything is written, and none
  // of the batch is kept.
  await Promise.all(Array.from({ length: AT_ONCE }, fetchSome))

  const name = await contents.newFile()
  try {
    const output = await open(name, 'wx', 0o600)
    const written: WrittenContent[] = []
    let start = 0
    try {
      for (const { file, content } of arrived) {
        await output.writeFile(content)
        // Offsets follow the order of arrival, not that of the batch: contents of 10 and 5 bytes
        // start at 0 and 10.
        written.push({ sha256: file.sha256, byteLength: content.length, start })
        start += content.length
      }
      // The bytes have to be on the disk before the kept contents take the file over.
      await output.sync()
    } finally {
      await output.close()
    }
    await contents.adopt(name, written)
  } catch (error) {
    await rm(name, { force: true })
    throw error
  }
}
