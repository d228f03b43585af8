import type { CommandErrorResult } from '@quillstead/types/desktop-bridge'
import type { PayloadOf } from '@quillstead/types/desktop-commands'
import type {
  LocalOpenMethod,
  WorkspaceFileChunk,
  WorkspaceFileContent,
  WorkspaceFileRemoved,
  WorkspaceFileRenamed,
  WorkspaceFileStatus,
  WorkspacePresentationBundle,
  WorkspaceTextSaved,
} from '@quillstead/types/workspace-files'
import { askDesktop, invokeDesktopCommand, isCommandErrorResult, isDesktopClient } from './desktop-bridge.ts'

const MIB = 1024 * 1024

export interface LocalFileOptions {
  /** The workspace that the path belongs to. */
  workspaceRoot?: string
}

/**
 * What the shell answers, or the defect that it finds in the request, such as a path outside the workspace. Where
 * nothing is answered, a defect rejects instead.
 */
export type LocalFileAnswer<Answer> = Promise<Answer | CommandErrorResult>

export async function readLocalFile(
  path: string,
  maxBytes = 8 * MIB,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspaceFileContent> {
  return invokeDesktopCommand('workspace_read_local_file', { ...fileAt('本地文件读取', path, options), maxBytes })
}

export async function readLocalFileChunk(
  path: string,
  offset: number,
  maxBytes = 5 * MIB,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspaceFileChunk> {
  return invokeDesktopCommand('workspace_read_local_file_chunk', {
    ...fileAt('本地文件分片读取', path, options),
    offset: Math.max(0, Math.trunc(offset)),
    maxBytes,
  })
}

export interface WriteTextOptions extends LocalFileOptions {
  /** The user hasn't asked for this save: what it writes need not be kept for long. */
  autosave?: boolean
}

/** Saves only over the version that `baseline` names. The answer is the next baseline. */
export async function writeLocalTextFile(
  path: string,
  text: string,
  baseline: Pick<WorkspaceTextSaved, 'fileIdentity' | 'contentSha256'>,
  options?: WriteTextOptions,
): LocalFileAnswer<WorkspaceTextSaved> {
  return invokeDesktopCommand('workspace_write_local_text_file', {
    ...fileAt('本地文件编辑', path, options),
    text,
    ...(options?.autosave && { autosave: true }),
    expectedFileIdentity: baseline.fileIdentity,
    expectedContentSha256: baseline.contentSha256,
  })
}

/** Keeps an image beside the document at the path, which can then name it by the source that is answered. */
export async function storeDocumentImage(path: string, image: File, options?: LocalFileOptions): Promise<string> {
  const { source } = await askDesktop('workspace_store_document_image', {
    ...fileAt('本地文件编辑', path, options),
    bytes: new Uint8Array(await image.arrayBuffer()),
    fileName: image.name,
    mimeType: image.type,
  })
  return source
}

/** Replaces nothing: a name that is taken rejects with the code "EEXIST". */
export async function renameLocalFile(
  path: string,
  newName: string,
  options?: LocalFileOptions,
): Promise<WorkspaceFileRenamed> {
  return askDesktop('workspace_rename_local_file', { ...fileAt('本地文件编辑', path, options), newName })
}

/** Moves the file to where it can be recovered, provided that it still is the version of that digest. */
export async function deleteLocalFile(
  path: string,
  expectedRevision: string,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspaceFileRemoved> {
  const file = fileAt('本地文件删除', path, options)
  return invokeDesktopCommand('workspace_delete_local_file', { ...file, expected_revision: expectedRevision })
}

export async function inspectLocalFile(path: string, options?: LocalFileOptions): LocalFileAnswer<WorkspaceFileStatus> {
  return invokeDesktopCommand('workspace_stat_local_file', fileAt('本地文件读取', path, options))
}

/** The ways to open a file that `openLocalFile` knows. */
export async function listLocalFileOpenMethods(
  path: string,
  options?: LocalFileOptions,
): LocalFileAnswer<LocalOpenMethod[]> {
  return invokeDesktopCommand('workspace_list_local_open_apps', fileAt('打开本地文件', path, options))
}

/** The slides of a local ".pptx" file as pictures. */
export async function readLocalPresentation(
  path: string,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspacePresentationBundle> {
  return invokeDesktopCommand('workspace_read_presentation', fileAt('本地文件预览', path, options))
}

/** A URL under which the shell serves the file for a while; empty when it refuses. */
export async function createLocalPreviewUrl(path: string, options?: LocalFileOptions): Promise<string> {
  return createUrl(fileAt('本地文件预览', path, options))
}

/** The same for a web page with everything that lies beside it, on an origin of its own. It may load from these hosts, too. */
export async function createLocalSiteUrl(
  path: string,
  { hosts = [], ...options }: LocalFileOptions & { hosts?: readonly string[] } = {},
): Promise<string> {
  return createUrl({
    ...fileAt('本地文件预览', path, options),
    asSite: true,
    ...(hosts.length > 0 && { hosts: hosts.join(' ') }),
  })
}

async function createUrl(page: PayloadOf<'workspace_create_local_preview_url'>[0]): Promise<string> {
  const answer = await invokeDesktopCommand('workspace_create_local_preview_url', page)
  return isCommandErrorResult(answer) ? '' : answer.previewUrl
}

export interface OpenLocalFileOptions extends LocalFileOptions, Partial<Pick<LocalOpenMethod, 'preferredApp'>> {
  mode?: string
}

export async function openLocalFile(path: string, options: OpenLocalFileOptions = {}): Promise<void> {
  await askDesktop('workspace_open_local_file', {
    ...fileAt('打开本地文件编辑', path, options),
    openMode: options.mode?.trim().toLowerCase() || 'default',
    preferredApp: options.preferredApp?.trim() ?? '',
  })
}

/** Opens a file or folder as the system does by itself. */
export async function openLocalPathInSystem(path: string, options?: LocalFileOptions): Promise<void> {
  await askDesktop('workspace_open_local_path', fileAt('打开本地文件', path, options))
}

export async function revealLocalFileInManager(path: string, options?: LocalFileOptions): Promise<void> {
  await askDesktop('workspace_reveal_local_file', fileAt('打开本地文件', path, options))
}

/** Fails where there is no shell or no path. */
function fileAt(
  ability: string,
  path: string,
  { workspaceRoot }: LocalFileOptions = {},
): { filePath: string; workspaceRoot?: string } {
  if (!isDesktopClient()) throw new Error(`当前环境不支持${ability}，请在桌面端使用`)
  if (!path.trim()) throw new Error('文件路径为空')
  return workspaceRoot ? { filePath: path, workspaceRoot } : { filePath: path }
}
