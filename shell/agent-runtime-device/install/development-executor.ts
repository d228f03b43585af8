/*
 * Brings a locally built executor into state/hosted-executor under the runtime root. The source's
 * pointer is read first, and its installation digest names the folder on both sides. If that
 * folder isn't there yet, a copy is built beside it and renamed into place in one step. The
 * pointer is written last, so it never names a copy that is still being made. Modes and file names
 * in the source are demanded as they should be, not repaired.
 */
import { randomUUID } from 'node:crypto'
import { chmod, lstat, mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { replaceFile, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'

export interface DevelopmentExecutor {
  environmentDigest: string
  /** The folder in the runtime root that holds it. */
  installation: string
}

/** Copies the executor that a developer has built to where the device looks for it. Nothing is ever overwritten. */
export async function installDevelopmentExecutor({
  sourceRoot,
  runtimeRoot,
}: {
  sourceRoot: string
  runtimeRoot: string
}): Promise<DevelopmentExecutor> {
  if (!path.isAbsolute(sourceRoot) || !path.isAbsolute(runtimeRoot)) throw failure('PATH_INVALID')
  const pointer = parsePointer(await readBounded(path.join(sourceRoot, 'current.json'), 4096))

  const destination = path.join(runtimeRoot, 'state/hosted-executor')
  await mkdir(destination, { recursive: true, mode: 0o700 })
  // An existing folder keeps its mode when mkdir is called on it, so the mode is checked
  // separately.
  await assertPrivate(destination)
  const installation = path.join(destination, pointer.installation)
  // A folder gets this name from copyWhole only when complete, so being there and private is
  // enough to skip the copy. A wrong mode is thrown on, and only a missing folder leads to
  // copying.
  try {
    await assertPrivate(installation)
  } catch (error) {
    if (!hasCode(error, 'ENOENT')) throw error
    await copyWhole(path.join(sourceRoot, pointer.installation), installation)
  }

  // Written even when nothing was copied, because the environment digest can change while the
  // installation stays the same.
  await replaceFile(path.join(destination, 'current.json'), `${JSON.stringify(pointer)}\n`, { mode: 0o400 })
  return { environmentDigest: pointer.environment_digest, installation }
}

interface Pointer {
  schema_version: 1
  installation: string
  environment_digest: string
}

const MEBIBYTE = 1024 * 1024
/**
 * Besides the form, this keeps paths in bounds: 64 hex digits hold no slash or dot, so an
 * installation is always a direct child of its root.
 */
const DIGEST = /^[\da-f]{64}$/
const DESCRIPTIONS = ['installation.json', 'environment.pb', 'image.pb', 'network.pb']
const ARCHITECTURES = ['arm64', 'x86_64']
/**
 * Must stay in alphabetical order, because copyImages compares it with a sorted listing.
 */
const IMAGE_FILES = ['initramfs', 'kernel', 'rootfs']

function parsePointer(bytes: Buffer): Pointer {
  // A file that holds just null becomes an empty object and is refused as POINTER_INVALID, instead
  // of failing on the destructuring below.
  const pointer = (JSON.parse(bytes.toString()) ?? {}) as Record<string, unknown>
  const { schema_version, installation, environment_digest } = pointer
  const isValid =
    Object.keys(pointer).length === 3 &&
    schema_version === 1 &&
    [installation, environment_digest].every((digest) => typeof digest === 'string' && DIGEST.test(digest))
  if (!isValid) throw failure('POINTER_INVALID')
  return pointer as unknown as Pointer
}

async function copyWhole(source: string, installation: string): Promise<void> {
  // A sibling of the target lies on the same file system, which a rename needs. The random part
  // keeps two runs from sharing a folder.
  const temporary = path.join(path.dirname(installation), `.prepare-${randomUUID()}`)
  await mkdir(temporary, { mode: 0o700 })
  try {
    await copyInstallation(source, temporary)
    await rename(temporary, installation)
  } finally {
    // Runs after success too. The folder has been renamed by then, and removeWhole accepts that it
    // is gone.
    await removeWhole(temporary)
  }
}

async function copyInstallation(source: string, copy: string): Promise<void> {
  await assertPrivate(source)
  const entries = await readdir(source)
  // This only finds what is missing. Names that don't belong are refused one by one in the loop.
  if (![...DESCRIPTIONS, 'helper', 'images'].every((name) => entries.includes(name))) throw failure('INCOMPLETE')
  for (const name of entries) {
    if (name === 'images') continue
    const isHelper = name === 'helper'
    // Further descriptions are allowed if named by a digest: 64 hex digits and ".pb" pass, while
    // notes.pb is ENTRY_INVALID.
    const isDescription = DESCRIPTIONS.includes(name) || (name.endsWith('.pb') && DIGEST.test(name.slice(0, -3)))
    if (!isHelper && !isDescription) throw failure('ENTRY_INVALID')
    const content = await readBounded(path.join(source, name), isHelper ? 64 * MEBIBYTE : MEBIBYTE)
    await writeNewFile(path.join(copy, name), content, { mode: isHelper ? 0o500 : 0o400 })
  }
  await copyImages(path.join(source, 'images'), path.join(copy, 'images'))
}

async function copyImages(source: string, copy: string): Promise<void> {
  await assertPrivate(source)
  const architectures = await readdir(source)
  // The length is tested separately because every() is true for an empty list.
  if (architectures.length === 0 || !architectures.every((name) => ARCHITECTURES.includes(name))) {
    throw failure('ARCHITECTURE_INVALID')
  }
  await mkdir(copy, { mode: 0o700 })
  for (const architecture of architectures) {
    const from = path.join(source, architecture)
    const to = path.join(copy, architecture)
    const isClosed = (await folderMode(from)) === 0o500
    // The joined names must be exactly "initramfs,kernel,rootfs", so one file more or less is
    // refused.
    if (!isClosed || (await readdir(from)).toSorted().join() !== IMAGE_FILES.join()) throw failure('IMAGE_INVALID')
    // Open to the owner while it is being filled. It is closed to 0500 only after the last file,
    // since nothing could be created in it after that.
    await mkdir(to, { mode: 0o700 })
    for (const name of IMAGE_FILES) {
      const content = await readBounded(path.join(from, name), 512 * MEBIBYTE)
      await writeNewFile(path.join(to, name), content, { mode: 0o400 })
    }
    await chmod(to, 0o500)
  }
}

async function readBounded(file: string, maxBytes: number): Promise<Buffer> {
  const status = await lstat(file)
  if (!status.isFile() || status.size < 1 || status.size > maxBytes) throw failure('FILE_INVALID')
  const content = await readFile(file)
  // The size limit was checked on the earlier status, so a file that grew or shrank before the
  // read is refused.
  if (content.length !== status.size) throw failure('FILE_CHANGED')
  return content
}

async function assertPrivate(folder: string): Promise<void> {
  if ((await folderMode(folder)) !== 0o700) throw failure('DIRECTORY_INVALID')
}

/** Nothing for anything but a folder, links to one included. */
async function folderMode(folder: string): Promise<number | null> {
  const status = await lstat(folder)
  // The mask drops the bits for the file type, so 0o40700 compares as 0o700.
  return status.isDirectory() ? status.mode & 0o777 : null
}

/** Nothing can be removed from a folder that may not be written. */
async function removeWhole(folder: string): Promise<void> {
  // A copy may fail after one architecture is already closed, so both are made writable before the
  // removal. One that was never copied is passed over.
  for (const architecture of ARCHITECTURES) {
    await chmod(path.join(folder, 'images', architecture), 0o700).catch((error: unknown) => {
      if (!hasCode(error, 'ENOENT')) throw error
    })
  }
  await rm(folder, { recursive: true, force: true })
}

function failure(what: string): Error {
  return new Error(`DEV_EXECUTOR_INSTALLATION_${what}`)
}
