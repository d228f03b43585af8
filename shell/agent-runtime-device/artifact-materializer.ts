/*
 * Writes one version of an artifact to a file and then previews, opens, reveals or exports that
 * file. A request first has its record and bytes checked; after that a presentation with a
 * destination goes to the workspace, and anything else to a cache path made of id, version and
 * digest. The later calls get the file record back from their caller, so each of them has the path
 * admitted anew before it is used. Delivered workspace paths are remembered in memory only, so a
 * file outside the cache is admitted just by the materializer that delivered it.
 */
import { lstat, mkdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { copyIntoPlace, moveWithoutOverwrite, replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { createTurnsByKey } from '@quillstead/desktop-host-storage/turns'
import type { ArtifactMaterialization, ProductArtifact } from '@quillstead/types/artifacts'
import { sha256Hex } from '@quillstead/types/digests'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import type { ChildProcesses, HostSystem } from '../host/desktop-host.ts'
import { artifactFileName, numberedName } from './artifact-file-name.ts'
import { isFileWith } from './file-digest.ts'

/** Gives one version of an artifact a file, and does with it what the user wants. */
export interface ArtifactMaterializer {
  materialize(request: MaterializeRequest): Promise<ArtifactMaterialization>
  /** Where pages can show the file for a while. */
  previewUrl(file: ArtifactMaterialization): Promise<string>
  /** The applications that can open the file. */
  methods(file: ArtifactMaterialization): Promise<readonly LocalOpenMethod[]>
  open(file: ArtifactMaterialization, method?: Partial<LocalOpenMethod>): Promise<void>
  reveal(file: ArtifactMaterialization): Promise<void>
  /** Answers the path of the copy, which never replaces anything. */
  exportTo(file: ArtifactMaterialization, destinationFolder: unknown): Promise<string>
}

export interface MaterializeRequest {
  artifact: ProductArtifact
  bytes: Uint8Array
  /** Where a presentation is to lie. Without it, and for everything else, the cache has to do. */
  workspace?: ArtifactDestination
}

export interface ArtifactDestination {
  /** The workspace of the conversation, if it has one. */
  workspaceId: string | null
  conversationId: string
  account: string
  /** Fails once the account or the device are others than at the beginning. */
  assertCurrent(): void
}

export interface ArtifactDeliveryRequest extends ArtifactDestination {
  /** Its path is still empty. */
  descriptor: ArtifactMaterialization
  bytes: Uint8Array
}

export interface ArtifactMaterializerOptions {
  /** The folder of the cache, which keeps each version for good. */
  root: string
  /**
   * Left out, presentations go to the cache like everything else.
   */
  workspaceFiles?: { materialize(request: ArtifactDeliveryRequest): Promise<ArtifactMaterialization> }
  shell: Pick<HostSystem, 'openPath' | 'showInFolder'>
  createPreviewUrl(filePath: string): string
  listOpenMethods(filePath: string): Promise<readonly LocalOpenMethod[]>
  execFile: ChildProcesses['run']
  platform?: NodeJS.Platform
}

/**
 * Callers tell failures apart by the code. The message is the same for all but a failed opening,
 * which carries the text of the shell.
 */
export class AgentRuntimeArtifactMaterializerError extends Error {
  override readonly name = 'AgentRuntimeArtifactMaterializerError'
  readonly code: string

  constructor(code: string, message = 'Agent Runtime Artifact materialization failed') {
    super(message)
    this.code = code
  }
}

export function createAgentRuntimeArtifactMaterializer(
  options: ArtifactMaterializerOptions,
): Readonly<ArtifactMaterializer & { root: string }> {
  const { workspaceFiles, shell, createPreviewUrl, listOpenMethods, execFile, platform = process.platform } = options
  // An empty root would resolve to the working directory, and admit would then accept whatever
  // lies below it.
  if (!options.root.trim()) throw new TypeError('Agent Runtime Artifact materializer requires a cache root')
  const root = path.resolve(options.root)
  /** Those that were handed out: nothing else outside the cache is opened. */
  const deliveredPaths = new Set<string>()
  const takeTurn = createTurnsByKey()

  async function materialize({ artifact, bytes, workspace }: MaterializeRequest): Promise<ArtifactMaterialization> {
    // Comes before the choice of a place, so that a workspace delivery too gets only bytes that
    // match their record.
    const content = await describeVersion(artifact, bytes)
    if (workspaceFiles && workspace && artifact.kind === 'presentation') {
      const delivered = await workspaceFiles.materialize({ ...workspace, descriptor: content, bytes })
      // admit looks here only for records whose cache flag is false, and compares the path as it
      // was handed out, character by character.
      deliveredPaths.add(delivered.path)
      return delivered
    }
    // Version 3 with a digest that begins 0123456789abcdef lies in v3-0123456789abcdef. The same
    // version number with other content thus gets a folder of its own instead of fighting over one
    // file.
    const folder = path.join(root, content.artifactId, `v${content.version}-${content.sha256.slice(0, 16)}`)
    const file = Object.freeze({ ...content, path: path.join(folder, content.fileName) })
    // Or one call would move aside what the other has just written.
    return takeTurn(file.path, () => keep(file, bytes))
  }

  // Turns a record from outside into a path that may be used, or refuses. A delivered file has to
  // exist; for a cache path only its place is checked, not whether something lies there.
  async function admit({ cache, path: filePath }: ArtifactMaterialization): Promise<string> {
    if (!cache && deliveredPaths.has(filePath)) {
      // lstat looks at the link itself, so a symbolic link that has taken the place of the file is
      // refused, just as a missing file is.
      const isFile = (await lstat(filePath).catch(() => null))?.isFile()
      return isFile ? filePath : refuse('ARTIFACT_WORKSPACE_FILE_INVALID')
    }
    const relative = path.relative(root, path.resolve(filePath))
    // With the root /c, the path /c/a/b gives a/b and is inside, while /d gives ../d and is not.
    // On Windows a path on another drive stays absolute, hence the last test. A blank path is
    // refused before it can stand for the working directory.
    const isInside = filePath.trim() !== '' && !relative.startsWith('..') && !path.isAbsolute(relative)
    return isInside ? path.resolve(filePath) : refuse('MATERIALIZED_ARTIFACT_PATH_OUTSIDE_CACHE')
  }

  return Object.freeze({
    root,
    materialize,
    previewUrl: async (file) => createPreviewUrl(await admit(file)),
    methods: async (file) => listOpenMethods(await admit(file)),
    async open(file, method = {}) {
      const filePath = await admit(file)
      const application = method.preferredApp?.trim()
      // On other platforms the preferred application is ignored and the system chooses.
      if (platform === 'darwin' && application) {
        await execFile('open', ['-a', application, filePath], { timeoutMs: 10_000 })
        return
      }
      // A failure comes back as text; an empty answer means that the file was opened.
      const failure = await shell.openPath(filePath)
      if (failure) refuse('MATERIALIZED_ARTIFACT_OPEN_FAILED', failure)
    },
    reveal: async (file) => shell.showInFolder(await admit(file)),
    async exportTo(file, destinationFolder) {
      const source = await admit(file)
      return copyToFreeName(source, await requireFolder(destinationFolder))
    },
  } satisfies ArtifactMaterializer & { root: string })
}

/**
 * Bounds both searches for a free name: an export tries the numbers 0 to 9999, moving aside 1 to
 * 9999.
 */
const MAX_EXPORT_NAMES = 10_000

/**
 * Writes only if the file doesn't match its record yet, so asking twice for a version costs one
 * write. A file that a program has changed no longer matches: it is moved aside and the version is
 * written afresh. Must run in the turn of its path.
 */
async function keep(file: ArtifactMaterialization, bytes: Uint8Array): Promise<ArtifactMaterialization> {
  await mkdir(path.dirname(file.path), { recursive: true, mode: 0o700 })
  if (await isFileWith(file.path, file)) return file
  await moveAside(file.path)
  await replaceFile(file.path, bytes, { mode: 0o600 })
  // Checks what has landed on the disk, not what was meant to. A file that fails is removed, so
  // that no later call finds it.
  if (await isFileWith(file.path, file)) return file
  await rm(file.path, { force: true })
  return refuse('MATERIALIZED_ARTIFACT_INTEGRITY_MISMATCH')
}

/** Holds record and bytes against each other before anything touches the disk. */
async function describeVersion(artifact: ProductArtifact, bytes: Uint8Array): Promise<ArtifactMaterialization> {
  const { current_version_view: view, title, kind } = artifact
  // Ids and digests are compared and used in paths in lower case, so that two spellings of one id
  // share a folder.
  const artifactId = normalized(artifact.artifact_id)
  if (!isCanonicalUuid(artifactId)) refuse('INVALID_ARTIFACT_ID')
  const version = artifact.current_version.trim()
  // Refuses 0, 01 and 1.5. The version stays text, so a long one loses no digits.
  if (!/^[1-9]\d*$/.test(version)) refuse('INVALID_ARTIFACT_VERSION')
  // Otherwise the digest below could belong to another version than the one that names the folder.
  const isCurrent = normalized(view.artifact_id) === artifactId && view.version.trim() === version
  if (!isCurrent) refuse('ARTIFACT_VERSION_AUTHORITY_MISMATCH')

  const sha256 = normalized(view.content_ref.sha256)
  const mediaType = normalized(view.content_ref.media_type)
  if (!/^[\da-f]{64}$/.test(sha256) || !mediaType) refuse('INVALID_ARTIFACT_CONTENT_REFERENCE')
  const size = Number(view.content_ref.byte_length)
  // Text that is no number becomes NaN and fails here; a length of 0 is allowed.
  if (!Number.isSafeInteger(size) || size < 0) refuse('INVALID_ARTIFACT_CONTENT_LENGTH')
  // The length is compared first, which spares the digest when it is already wrong.
  const isWhole = bytes.length === size && (await sha256Hex(bytes as Uint8Array<ArrayBuffer>)) === sha256
  if (!isWhole) refuse('ARTIFACT_CONTENT_INTEGRITY_MISMATCH')
  return {
    schemaVersion: 'quillstead.desktop.agent-runtime-artifact-materialization.v1',
    artifactId,
    version,
    sha256,
    mediaType,
    size,
    fileName: artifactFileName(title, mediaType, kind),
    path: '',
    cache: true,
  }
}

/** What lies there may be the user's: programs save into the file that they were given. */
async function moveAside(filePath: string): Promise<void> {
  const name = path.basename(filePath)
  for (let number = 1; number < MAX_EXPORT_NAMES; number += 1) {
    try {
      await moveWithoutOverwrite(filePath, path.join(path.dirname(filePath), numberedName(name, number)))
      return
    } catch (error) {
      // Nothing lies there, as on the first write, so there is nothing to move.
      if (hasCode(error, 'ENOENT')) return
      // The name is taken, so the next number is tried: with 1 and 2 in use, the file ends up
      // under 3.
      if (!hasCode(error, 'EEXIST')) throw error
    }
  }
  refuse('ARTIFACT_EXPORT_NAME_EXHAUSTED')
}

async function requireFolder(destination: unknown): Promise<string> {
  if (typeof destination !== 'string' || !destination.trim()) return refuse('ARTIFACT_EXPORT_DESTINATION_REQUIRED')
  const folder = path.resolve(destination)
  // stat follows links, so a link to a folder will do. If nothing is there, the caller gets the
  // error of stat itself and none of the codes here.
  const isFolder = (await stat(folder)).isDirectory()
  return isFolder ? folder : refuse('ARTIFACT_EXPORT_DESTINATION_NOT_DIRECTORY')
}

async function copyToFreeName(source: string, folder: string): Promise<string> {
  for (let number = 0; number < MAX_EXPORT_NAMES; number += 1) {
    const target = path.join(folder, numberedName(path.basename(source), number))
    if (await isTaken(target)) continue
    try {
      await copyIntoPlace(source, target)
      return target
    } catch (error) {
      // Someone may have taken the name since isTaken looked. That moves on to the next number;
      // other errors end the export.
      if (!hasCode(error, 'EEXIST')) throw error
    }
  }
  return refuse('ARTIFACT_EXPORT_NAME_EXHAUSTED')
}

/** Spares a copy that would find no place. A link that leads nowhere takes a name too. */
async function isTaken(filePath: string): Promise<boolean> {
  try {
    await lstat(filePath)
    return true
  } catch (error) {
    // Only a missing entry makes a name free. A folder that can't be searched, for instance, has
    // to fail rather than look empty.
    if (hasCode(error, 'ENOENT')) return false
    throw error
  }
}

function normalized(text: string): string {
  return text.trim().toLowerCase()
}

function refuse(code: string, message?: string): never {
  throw new AgentRuntimeArtifactMaterializerError(code, message)
}
