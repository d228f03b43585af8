/*
 * Puts the bytes of a presentation version into a folder of the user and records the progress in a
 * receipt, so that a repeated or interrupted request ends with the same file. A request is
 * checked, then waits its turn under a key made of account, scope and artifact. Within its turn
 * the folder is resolved, the receipt read, a leftover removed and, unless the receipt says
 * delivered, a name found and the file published. The answer is always built from what lies on
 * disk at the end. Checks that the account is still current stand between the slow steps, since it
 * may change during any wait.
 */
import { createHash, randomUUID } from 'node:crypto'
import { lstat, mkdir, realpath, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { moveWithoutOverwrite, syncDirectory, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { createTurnsByKey } from '@quillstead/desktop-host-storage/turns'
import type { ArtifactMaterialization } from '@quillstead/types/artifacts'
import { sha256Hex } from '@quillstead/types/digests'
import { isUuidText } from '@quillstead/types/uuid'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ArtifactDeliveryRequest } from './artifact-materializer.ts'
import { deliveryFailure, type DeliveryReceipt, isBareName, readReceipt, writeReceipt } from './delivery-receipts.ts'
import { sha256File } from './file-digest.ts'

export interface ArtifactWorkspaceFiles {
  /** Puts a version into the user's folder once, and from then on tells what has become of it. */
  materialize(request: ArtifactDeliveryRequest): Promise<ArtifactMaterialization>
}

export interface ArtifactWorkspaceFilesOptions {
  /** Keeps a receipt for each delivered version. */
  stateRoot: string
  /** Has a folder for each conversation without a workspace. */
  standaloneRoot?: string
  /**
   * Asked anew for each delivery into a workspace, so a folder that has moved is followed.
   */
  listWorkspaces(): Promise<readonly Pick<WorkspaceRecord, 'path' | 'runtimeScopeId'>[]>
}

/**
 * Presentations for the user to change with an office program. Each version is a file of its own, and no file of the
 * user's is ever replaced.
 */
export function createArtifactWorkspaceFiles(options: ArtifactWorkspaceFilesOptions): ArtifactWorkspaceFiles {
  const takeTurn = createTurnsByKey()

  async function deliver(request: ArtifactDeliveryRequest, journalFolder: string): Promise<ArtifactMaterialization> {
    const { descriptor, bytes, assertCurrent } = request
    const { sha256, size, version } = descriptor
    assertCurrent()
    // Comes before anything on disk is touched. The length is compared first, so bytes of the
    // wrong length aren't digested.
    const isWhole = bytes.length === size && (await sha256Hex(bytes as Uint8Array<ArrayBuffer>)) === sha256
    if (!isWhole) throw deliveryFailure('ARTIFACT_WORKSPACE_CONTENT_MISMATCH')
    const root = await deliveryFolder(options, request)
    assertCurrent()

    const receiptPath = path.join(journalFolder, `${version}.json`)
    const receipt = await readReceipt(receiptPath, { root, sha256 })
    if (receipt?.temporaryFileName) {
      assertCurrent()
      // Has to happen before a new try writes its own temporary name into the receipt, after which
      // this leftover could no longer be found. A file that is already gone is no error.
      await rm(path.join(root, receipt.temporaryFileName), { force: true })
    }
    // A delivered receipt skips the placing altogether, so a file that the user has deleted isn't
    // brought back; describe then reports it missing.
    const fileName =
      receipt?.status === 'delivered' ? receipt.fileName : await place(root, receiptPath, request, receipt)
    return describe(descriptor, root, fileName)
  }

  return {
    async materialize(request) {
      const { workspaceId, conversationId, account, descriptor } = request
      // Null is accepted only where there is a root for private folders, and then the conversation
      // id must be a UUID, because it becomes a part of the path.
      const isHome =
        workspaceId === null ? options.standaloneRoot && isUuidText(conversationId) : isUuidText(workspaceId)
      // The version becomes the name of the receipt file, so "0", "01" and "1/2" are refused.
      const isNamed = isUuidText(descriptor.artifactId) && /^[1-9]\d*$/.test(descriptor.version)
      if (!isHome || !isNamed || !account || !isBareName(descriptor.fileName)) {
        throw deliveryFailure('ARTIFACT_WORKSPACE_IDENTITY_INVALID')
      }
      // The prefix keeps a conversation and a workspace with the same id from sharing a key.
      const scope = workspaceId ?? `conversation:${conversationId}`
      // The version is left out, so versions of one artifact take turns and can't compete for a
      // name; their receipts lie side by side as 1.json and 2.json.
      const key = digestOf(`${account}:${scope}:${descriptor.artifactId}`)
      return takeTurn(key, () => deliver(request, path.join(options.stateRoot, key)))
    },
  }
}

const MAX_NAMES = 10_000

async function deliveryFolder(
  { standaloneRoot, listWorkspaces }: ArtifactWorkspaceFilesOptions,
  { workspaceId, conversationId, account, assertCurrent }: ArtifactDeliveryRequest,
): Promise<string> {
  if (workspaceId === null && standaloneRoot) {
    assertCurrent()
    const folder = path.join(standaloneRoot, digestOf(account), conversationId)
    // Open to the owner alone, and no error when the folder is there from an earlier delivery.
    await mkdir(folder, { recursive: true, mode: 0o700 })
    return realpath(folder)
  }
  const [workspace, ...others] = (await listWorkspaces()).filter(({ runtimeScopeId }) => runtimeScopeId === workspaceId)
  if (!workspace || others.length > 0) throw deliveryFailure('ARTIFACT_WORKSPACE_UNAVAILABLE')
  try {
    const folder = await realpath(workspace.path)
    if ((await stat(folder)).isDirectory()) return folder
  } catch (error) {
    // A folder that is gone counts as unavailable, while other errors, such as a denied
    // permission, reach the caller as they are.
    if (!hasCode(error, 'ENOENT', 'ENOTDIR')) throw error
  }
  throw deliveryFailure('ARTIFACT_WORKSPACE_UNAVAILABLE')
}

/** Answers the name under which the version lies in the folder now. */
async function place(
  root: string,
  receiptPath: string,
  { descriptor, bytes, assertCurrent }: ArtifactDeliveryRequest,
  interrupted: DeliveryReceipt | null,
): Promise<string> {
  const { sha256 } = descriptor
  // The file of an earlier try, or the very file that the agent has published from this folder.
  const known = interrupted ? [interrupted.fileName] : [deliveredName(descriptor, 0), descriptor.fileName]
  for (const fileName of known) {
    // Size and digest must both match, so a file of the user's that merely has the name is passed
    // over.
    if (!(await isOwnFileWith(path.join(root, fileName), descriptor))) continue
    assertCurrent()
    await syncDirectory(root)
    await writeReceipt(receiptPath, { ...interrupted, root, fileName, sha256, status: 'delivered' })
    return fileName
  }

  for (let index = 0; index < MAX_NAMES; index += 1) {
    // A retry keeps its recorded name at index 0. Should "Deck (7).pptx" be taken by now, the
    // search goes on at index 1 with "Deck (2).pptx".
    const fileName = (index === 0 && interrupted?.fileName) || deliveredName(descriptor, index)
    if (await statusOf(path.join(root, fileName))) continue
    const temporaryFileName = `.quillstead-${randomUUID()}.tmp`
    const receipt = { root, fileName, sha256, temporaryFileName }
    assertCurrent()
    // Written before the temporary file exists: if the process dies from here on, the next try
    // knows which name to clear and which to keep.
    await writeReceipt(receiptPath, { ...receipt, status: 'pending' })
    // The name was lost between the look and the move. The next round writes a pending receipt
    // with a new name over this one.
    if (!(await publish(root, receipt, bytes, assertCurrent))) continue
    // The name has to be safe first: a receipt without its file says that the user has removed it.
    await syncDirectory(root)
    await writeReceipt(receiptPath, { ...receipt, status: 'delivered' })
    return fileName
  }
  throw deliveryFailure('ARTIFACT_WORKSPACE_NAME_EXHAUSTED')
}

/** False when something has taken the name meanwhile. */
async function publish(
  root: string,
  { fileName, temporaryFileName }: { fileName: string; temporaryFileName: string },
  bytes: Uint8Array,
  assertCurrent: () => void,
): Promise<boolean> {
  const temporary = path.join(root, temporaryFileName)
  try {
    // The bytes are first written under the temporary name, so the user's office program can't
    // open a half-written presentation.
    await writeNewFile(temporary, bytes, { mode: 0o600 })
    assertCurrent()
    await moveWithoutOverwrite(temporary, path.join(root, fileName))
    return true
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return false
    throw error
  } finally {
    // Also runs after a successful move, when there may be nothing left to remove, and after a
    // check that threw.
    await rm(temporary, { force: true })
  }
}

/** "Deck.pptx", "Deck (2).pptx"; of a later version "Deck (v2).pptx", "Deck (v2) (2).pptx". */
function deliveredName({ fileName, version }: ArtifactMaterialization, index: number): string {
  // Only the last extension is split off: "talk.final.pptx" in version 3 at index 1 becomes
  // "talk.final (v3) (2).pptx".
  const { name, ext } = path.parse(fileName)
  const ofVersion = version === '1' ? '' : ` (v${version})`
  return name + ofVersion + (index === 0 ? '' : ` (${index + 1})`) + ext
}

async function describe(
  descriptor: ArtifactMaterialization,
  root: string,
  fileName: string,
): Promise<ArtifactMaterialization> {
  const filePath = path.join(root, fileName)
  const status = await statusOf(filePath)
  if (!status) throw deliveryFailure('ARTIFACT_WORKSPACE_FILE_MISSING')
  if (!status.isFile()) throw deliveryFailure('ARTIFACT_WORKSPACE_FILE_INVALID')
  const externallyModified = status.size !== descriptor.size || (await sha256File(filePath)) !== descriptor.sha256
  // Size is that of the file now, whereas the digest stays that of the delivered version.
  return { ...descriptor, path: filePath, fileName, size: status.size, cache: false, externallyModified }
}

async function isOwnFileWith(filePath: string, { size, sha256 }: ArtifactMaterialization): Promise<boolean> {
  const status = await statusOf(filePath)
  return status?.isFile() === true && status.size === size && (await sha256File(filePath)) === sha256
}

/** Of the entry itself, should it be a link. */
async function statusOf(filePath: string) {
  try {
    // Awaited here, since a promise returned as it is would reject outside this try. A dangling
    // link still has a status, so its name counts as taken.
    return await lstat(filePath)
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null
    throw error
  }
}

function digestOf(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
