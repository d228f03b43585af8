import { lstat, readdir, rename, stat } from 'node:fs/promises'
import path from 'node:path'
import type { WorkspaceFileRemovalAnswer } from '@quillstead/agent-device/wire/workspace-file-removal'
import type { invokeNativeWorkspaceFileRemoval } from '@quillstead/native-device-client/workspace-file-removal'
import type { WorkspaceFileRemoved, WorkspaceFileRenamed } from '@quillstead/types/workspace-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { moveWithoutOverwrite, syncDirectory } from '@quillstead/desktop-host-storage/durable-files'
import { fileIdentityFromStat, isChildPathInside } from '../environment/shared-helpers.ts'
import { type ConfinedFolder, openConfinedFolder } from './confined-file.ts'
import type { SerializeTextSave } from './text-save-queue.ts'
import { modifiedMsOf, normalizeWorkspaceRelativePath } from './workspace-entries.ts'
import {
  type AuthorizedPayload,
  OUTSIDE_WORKSPACE,
  type WorkspacePaths,
  createWorkspaceFileConflict,
  createWorkspaceFilePayloadError,
  payloadText,
} from './workspace-paths.ts'

export interface RenameAndRemoval {
  /** Renames a file or folder, also into another folder of the workspace. Replaces nothing. */
  renameLocalFile(payload: AuthorizedPayload): Promise<WorkspaceFileRenamed>
  /** Has the device remove one version of a file; its content is kept. */
  deleteLocalFile(payload: AuthorizedPayload): Promise<WorkspaceFileRemoved>
}

export interface RenameAndRemovalDependencies extends Pick<WorkspacePaths, 'resolveScopedWorkspacePath'> {
  /** Both wait for a save of the file, which would else bring it back. */
  serializeTextSave: SerializeTextSave
  resolveDeviceBinaryForStartup(): Promise<string>
  removeNativeWorkspaceFile: typeof invokeNativeWorkspaceFileRemoval
}

export function createRenameAndRemoval(dependencies: RenameAndRemovalDependencies): RenameAndRemoval {
  const { resolveScopedWorkspacePath, serializeTextSave } = dependencies
  const filePathOf = (payload: AuthorizedPayload) =>
    resolveScopedWorkspacePath(payload, 'file_path', 'filePath', 'path')

  return {
    async renameLocalFile(payload) {
      const root = payload.workspace_root
      const oldPath = filePathOf(payload)
      return serializeTextSave(oldPath, root, async () => {
        const newPath = path.join(path.dirname(oldPath), payloadText(payload, 'new_name', 'newName'))
        if (!isChildPathInside(newPath, root)) throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
        return renameInWorkspace(oldPath, newPath, root)
      })
    },

    async deleteLocalFile(payload) {
      const root = payload.workspace_root
      const filePath = filePathOf(payload)
      return serializeTextSave(filePath, root, async () => {
        const { expected_revision } = payload
        if (typeof expected_revision !== 'string' || !/^[0-9a-f]{64}$/.test(expected_revision)) {
          throw createWorkspaceFilePayloadError('expected_revision is required for version-safe removal')
        }
        const device = await dependencies.resolveDeviceBinaryForStartup()
        const answer = await dependencies.removeNativeWorkspaceFile(device, {
          schema: 'quillstead.native-file-removal.v1',
          workspace_root: root,
          path: normalizeWorkspaceRelativePath(filePath, root),
          expected_revision,
        })
        return { path: filePath, deleted: true, recoveryPath: recoveryPathOf(answer, root) }
      })
    },
  }
}

async function renameInWorkspace(oldPath: string, newPath: string, root: string): Promise<WorkspaceFileRenamed> {
  // A missing file fails here, under the path that the caller knows.
  await lstat(oldPath)
  using from = await openConfinedFolder(path.dirname(oldPath), root)
  using to = await openConfinedFolder(path.dirname(newPath), root)
  const [oldName, newName] = [path.basename(oldPath), path.basename(newPath)]
  const move = (await isOnlyWrittenDifferently(from, oldName, to, newName)) ? rename : moveWithoutOverwrite
  await move(from.at(oldName), to.at(newName)).catch((error: unknown) => {
    throw hasCode(error, 'EEXIST') ? Object.assign(new Error('同名文件或文件夹已存在'), { code: 'EEXIST' }) : error
  })
  await syncDirectory(to.at())
  if (from.realPath !== to.realPath) await syncDirectory(from.at())

  // A link that leads nowhere gets its new name like everything else.
  const status = await stat(to.at(newName), BIGINT).catch(() => lstat(to.at(newName), BIGINT))
  return {
    oldPath,
    newPath,
    size: Number(status.size),
    modifiedMs: modifiedMsOf(status),
    dev: String(status.dev),
    ino: String(status.ino),
    fileIdentity: fileIdentityFromStat(status),
  }
}

const BIGINT = { bigint: true } as const

/** Where disks don't tell "a.md" from "A.md", the new name seems to be taken by the very entry that is to get it. */
async function isOnlyWrittenDifferently(
  from: ConfinedFolder,
  oldName: string,
  to: ConfinedFolder,
  newName: string,
): Promise<boolean> {
  if (from.realPath !== to.realPath) return false
  const [old, taken] = await Promise.all(
    [oldName, newName].map((name) => lstat(from.at(name), BIGINT).catch(() => null)),
  )
  if (!old || old.ino !== taken?.ino || old.dev !== taken.dev) return false
  // Two names of one file are listed both.
  return oldName === newName || !(await readdir(from.at())).includes(newName)
}

/** Answers a path only when the device has said for certain that the file is gone and its content kept. */
function recoveryPathOf(answer: WorkspaceFileRemovalAnswer | null, root: string): string {
  if (answer?.status === 'rejected' && answer.code === 'WORKSPACE_FILE_CHANGED') {
    throw createWorkspaceFileConflict('文件已发生变化，请重新选择后操作')
  }
  if (answer?.status === 'rejected' && answer.code === 'WORKSPACE_FILE_BUSY') {
    throw createWorkspaceFileConflict('文件正在被使用，请稍后重试')
  }
  if (answer && 'recovery_path' in answer && RECOVERY_PATH.test(answer.recovery_path)) {
    const recoveryPath = path.join(root, answer.recovery_path)
    if (answer.status === 'removed') return recoveryPath
    if (answer.status === 'recovery_required') {
      throw createWorkspaceFileConflict('移除过程中发生了并发修改，文件已保留，请检查恢复目录', { recoveryPath })
    }
  }
  throw Object.assign(new Error('原生文件移除不可用，文件未确认移除'), { code: 'WORKSPACE_FILE_REMOVE_UNAVAILABLE' })
}

const RECOVERY_PATH = /^\.quillstead\/removed-files\/[0-9a-f-]{36}\/content$/
