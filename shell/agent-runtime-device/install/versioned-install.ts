/**
 * Installs programs that a package brings, one folder for each version, and a pointer to the one in use. Several
 * processes may try at once. The pointer changes in one step, and only to a folder that is whole and on the disk.
 */
import { randomUUID } from 'node:crypto'
import { chmod, lstat, mkdir, readFile, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { contentOf, replaceFile, syncDirectory, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'

export interface InstallationKind<Artifact extends InstallableArtifact> {
  programName: string
  manifestName: string
  pointer: {
    schemaVersion: string
    /** Those of earlier releases. */
    alsoReads: readonly string[]
    /** Under which the program's digest stands. */
    digestKey: string
  }
  /**
   * Must be 64 lower-case hexadecimal digits: it names the version's folder, and `readPointer`
   * refuses a pointer with anything else.
   */
  digestOf(artifact: Artifact): string
  /** Checks every byte of a folder, anew at each call. */
  verify(folder: string): Promise<Artifact>
  /** Whether a folder couldn't be verified because it isn't there. */
  isMissing(error: unknown): boolean
  /** Whether a failure tells enough by itself. */
  isOwnFailure(error: unknown): boolean
  /**
   * Returns the error and leaves the throwing to the caller.
   */
  failure(fault: InstallationFault, cause?: unknown): Error
}

export interface InstallableArtifact {
  binaryPath: string
  manifestPath: string
}

export type Installed<Artifact> = Readonly<Artifact & { pointerPath: string }>

export type InstallationFault =
  | 'root is relative'
  | 'root is unsafe'
  | 'lock is unsafe'
  | 'busy'
  | 'pointer is unreadable'
  | 'pointer is invalid'
  | 'versions are missing'
  | 'pointer is inconsistent'
  | 'refused'
  | 'not rolled back'
  | 'failed'

/** What the pointer names, or nothing when there is none. */
export async function readInstalled<Artifact extends InstallableArtifact>(
  installRoot: string,
  kind: InstallationKind<Artifact>,
): Promise<Installed<Artifact> | null> {
  const pointerPath = path.join(installRoot, POINTER)
  // An absent root and an absent pointer both mean that nothing is installed; a root that is a
  // link or a file throws.
  const pointer = (await isSafeFolder(installRoot, kind)) ? await readPointer(pointerPath, kind) : null
  if (!pointer) return null
  const versions = path.join(installRoot, VERSIONS)
  // With a pointer present, an absent folder of versions is damage and not an empty installation.
  if (!(await isSafeFolder(versions, kind))) throw kind.failure('versions are missing')
  const artifact = await kind.verify(path.join(versions, pointer.versionDirectory))
  // A folder can agree with its own manifest and still hold another program than the pointer
  // names, for instance when its contents were exchanged as a whole.
  if (kind.digestOf(artifact) !== pointer.sha256) throw kind.failure('pointer is inconsistent')
  return Object.freeze({ ...artifact, pointerPath })
}

/** Publishes what the package brings, unless that is there, and has the pointer name it once `accept` has agreed. */
export async function installVersion<Artifact extends InstallableArtifact>(
  installRoot: string,
  kind: InstallationKind<Artifact>,
  verifyPackage: () => Promise<Artifact>,
  accept: (artifact: Artifact) => Promise<unknown>,
): Promise<Installed<Artifact>> {
  // Stands before the `try`, so a process that didn't get the lock never releases another's.
  const releaseLock = await acquireLock(installRoot, kind)
  try {
    // Kept for comparison after a refusal. An installation that can't be verified ends the attempt
    // here, before anything is published.
    const earlier = await readInstalled(installRoot, kind)
    const packaged = await verifyPackage()
    const versions = path.join(installRoot, VERSIONS)
    await makeSafeFolder(versions, kind)
    const { artifact, isNew } = await publish(versions, packaged, kind)
    try {
      // Gets the published copy and not the package, while the pointer still names the earlier
      // version.
      await accept(artifact)
    } catch (refusal) {
      // A folder that was there before may be the one in use, so only one published by this call
      // is removed.
      if (isNew) await rm(path.join(versions, versionName(kind.digestOf(artifact))), { recursive: true, force: true })
      const current = await readInstalled(installRoot, kind)
      // When nothing was installed before or after, null equals null and the fault is 'refused'.
      // If the digests differ, or one side is null, the earlier version was not preserved.
      const isUnchanged = (current && kind.digestOf(current)) === (earlier && kind.digestOf(earlier))
      throw kind.failure(isUnchanged ? 'refused' : 'not rolled back', refusal)
    }
    await writePointer(path.join(installRoot, POINTER), kind.digestOf(artifact), kind)
    // Reads pointer and folder back from the disk, so the answer has passed the same checks as any
    // later `readInstalled`.
    const installed = await readInstalled(installRoot, kind)
    if (!installed) throw kind.failure('pointer is unreadable')
    return installed
  } catch (error) {
    // The kind's own errors keep their code; others, such as a full disk, become 'failed' with the
    // original as cause.
    throw kind.isOwnFailure(error) ? error : kind.failure('failed', error)
  } finally {
    await releaseLock()
  }
}

const POINTER = 'current.json'
const VERSIONS = 'versions'
const LOCK = '.install-lock'

type Rules = Pick<InstallationKind<InstallableArtifact>, 'pointer' | 'failure'>

async function publish<Artifact extends InstallableArtifact>(
  versions: string,
  packaged: Artifact,
  kind: InstallationKind<Artifact>,
): Promise<{ artifact: Artifact; isNew: boolean }> {
  const sha256 = kind.digestOf(packaged)
  // The name follows from the digest, so publishing the same program again finds the folder of the
  // first time and copies nothing.
  const published = path.join(versions, versionName(sha256))
  try {
    return { artifact: await kind.verify(published), isNew: false }
  } catch (error) {
    if (!kind.isMissing(error)) throw error
  }
  // Lies beside its destination, so that the rename stays within one file system. The random part
  // keeps it apart from what a killed process left behind.
  const staging = path.join(versions, `.install-${sha256}-${process.pid}-${randomUUID()}`)
  await mkdir(staging, { mode: 0o700 })
  try {
    const program = path.join(staging, kind.programName)
    await writeNewFile(program, contentOf(packaged.binaryPath), { mode: 0o755 })
    // The umask can take bits from the mode at creation, 0o755 becoming 0o700 under 0o077; chmod
    // sets them all.
    await chmod(program, 0o755)
    await writeNewFile(path.join(staging, kind.manifestName), contentOf(packaged.manifestPath))
    // Checks the copy, as the package might have changed since it was verified.
    await kind.verify(staging)
    // The order matters in a power cut: the files' names are on the disk before the folder gets
    // its final name, and that name before the pointer can mention it.
    await syncDirectory(staging)
    await rename(staging, published)
    await syncDirectory(versions)
  } finally {
    // After the rename there is nothing left under this name, and `force` lets that pass; after a
    // failure it clears the half-made copy.
    await rm(staging, { recursive: true, force: true })
  }
  return { artifact: await kind.verify(published), isNew: true }
}

async function readPointer(file: string, kind: Rules): Promise<{ sha256: string; versionDirectory: string } | null> {
  const { schemaVersion, alsoReads, digestKey } = kind.pointer
  let pointer: Partial<Record<string, unknown>> | null
  try {
    pointer = JSON.parse(await readFile(file, 'utf8')) as typeof pointer
  } catch (error) {
    // Only an absent file means that there is no pointer. Other read errors and broken JSON are
    // faults.
    if (hasCode(error, 'ENOENT')) return null
    throw kind.failure('pointer is unreadable', error)
  }
  const sha256 = pointer?.[digestKey]
  // Exactly three keys are allowed, and `versionDirectory` must be what the digest yields,
  // `sha256-` and its 64 digits. A pointer therefore can't lead out of the folder of versions.
  // JSON that is just null ends up invalid too.
  const isValid =
    Object.keys(pointer ?? {}).length === 3 &&
    [schemaVersion, ...alsoReads].includes(String(pointer?.schemaVersion)) &&
    typeof sha256 === 'string' &&
    /^[\da-f]{64}$/.test(sha256) &&
    pointer?.versionDirectory === versionName(sha256)
  if (!isValid) throw kind.failure('pointer is invalid')
  return { sha256, versionDirectory: versionName(sha256) }
}

async function writePointer(file: string, sha256: string, { pointer }: Rules): Promise<void> {
  const { schemaVersion, digestKey } = pointer
  // Writes the current schema version only, so a pointer in an older form is replaced by the next
  // installation that succeeds.
  const content = { schemaVersion, [digestKey]: sha256, versionDirectory: versionName(sha256) }
  await replaceFile(file, `${JSON.stringify(content, null, 2)}\n`, { mode: 0o600 })
}

function versionName(sha256: string): string {
  return `sha256-${sha256}`
}

/** Answers how to release it. The folder's creation decides who has the lock. */
async function acquireLock(installRoot: string, kind: Rules): Promise<() => Promise<void>> {
  await makeSafeFolder(installRoot, kind)
  const lock = path.join(installRoot, LOCK)
  const release = () => rm(lock, { recursive: true, force: true })
  // Two turns at most: the first may clear the lock of a process that is gone, the second tries
  // again and gives up as busy if someone else was quicker.
  for (const mayTakeOver of [true, false]) {
    try {
      // Without `recursive` this fails with EEXIST when the folder is there, so only one of
      // several processes can create it.
      await mkdir(lock, { mode: 0o700 })
    } catch (error) {
      if (!hasCode(error, 'EEXIST')) throw error
      // A file or link in the lock's place is left alone and reported.
      if (!(await lstat(lock)).isDirectory()) throw kind.failure('lock is unsafe')
      if (!mayTakeOver || !(await isOwnerGone(lock))) throw kind.failure('busy')
      await release()
      continue
    }
    try {
      // An owner that a power cut has erased would hold the lock for ever.
      await writeNewFile(path.join(lock, 'owner.json'), `${JSON.stringify({ pid: process.pid })}\n`, { mode: 0o600 })
      await syncDirectory(lock)
      return release
    } catch (error) {
      // Left without a readable owner, the lock would count as held, and each later attempt would
      // end as busy.
      await release()
      throw error
    }
  }
  throw kind.failure('busy')
}

/** An owner that can't be named may well be at work. */
async function isOwnerGone(lock: string): Promise<boolean> {
  try {
    const { pid } = JSON.parse(await readFile(path.join(lock, 'owner.json'), 'utf8')) as { pid?: unknown }
    return Boolean(pid) && !isPidAlive(pid)
  } catch {
    return false
  }
}

function isPidAlive(pid: unknown): boolean {
  if (!Number.isSafeInteger(pid) || Number(pid) < 1) return false
  try {
    // Signal 0 is not delivered; the call only tests whether the process exists.
    return process.kill(Number(pid), 0)
  } catch (error) {
    // ESRCH means that there is no such process. A failure like EPERM comes from one that runs
    // under another user, which counts as alive.
    return !hasCode(error, 'ESRCH')
  }
}

async function makeSafeFolder(folder: string, kind: Rules): Promise<void> {
  if (!path.isAbsolute(folder)) throw kind.failure('root is relative')
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((error: unknown) => {
    // A file stands at the path or at one of its parents.
    throw hasCode(error, 'EEXIST', 'ENOTDIR') ? kind.failure('root is unsafe') : error
  })
  // Must come between the two calls: a recursive mkdir is content with a link to a folder, and
  // chmod would follow that link and change the folder behind it.
  await isSafeFolder(folder, kind)
  // The mode given to mkdir has no effect on a folder that already existed.
  await chmod(folder, 0o700)
}

/** False when there is none. A link might lead anywhere. */
async function isSafeFolder(folder: string, kind: Rules): Promise<boolean> {
  if (!path.isAbsolute(folder)) throw kind.failure('root is relative')
  try {
    // lstat looks at the link and not at its destination, so a link to a folder falls through to
    // the failure at the end.
    if ((await lstat(folder)).isDirectory()) return true
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return false
    throw error
  }
  throw kind.failure('root is unsafe')
}
