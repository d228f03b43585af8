import type { CommandErrorResult } from '@quillstead/types/desktop-bridge'
import type {
  DocumentImageStored,
  LocalOpenMethod,
  WorkspaceFileChunk,
  WorkspaceFileContent,
  WorkspaceFileRemoved,
  WorkspaceFileStatus,
  WorkspacePresentationBundle,
  WorkspaceTextSaved,
} from '@quillstead/types/workspace-files'
import { invokeDesktopCommand, isCommandErrorResult, isDesktopClient, requireCommandResult } from './desktop-bridge.ts'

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

export function readLocalFile(
  path: string,
  maxBytes = 8 * MIB,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspaceFileContent> {
  return run('本地文件读取', 'workspace_read_local_file', path, options, bothForms({ maxBytes }))
}

export function readLocalFileChunk(
  path: string,
  offset: number,
  maxBytes = 5 * MIB,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspaceFileChunk> {
  return run('本地文件分片读取', 'workspace_read_local_file_chunk', path, options, {
    offset: Math.max(0, Math.trunc(offset)),
    ...bothForms({ maxBytes }),
  })
}

export interface WriteTextOptions extends LocalFileOptions {
  /** The user hasn't asked for this save: what it writes need not be kept for long. */
  autosave?: boolean
}

/** Saves only over the version that `baseline` names. The answer is the next baseline. */
export function writeLocalTextFile(
  path: string,
  text: string,
  baseline: Pick<WorkspaceTextSaved, 'fileIdentity' | 'contentSha256'>,
  options?: WriteTextOptions,
): LocalFileAnswer<WorkspaceTextSaved> {
  return run('本地文件编辑', 'workspace_write_local_text_file', path, options, {
    text,
    ...(options?.autosave && { autosave: true }),
    ...bothForms({ expectedFileIdentity: baseline.fileIdentity, expectedContentSha256: baseline.contentSha256 }),
  })
}

/** Keeps an image beside the document at the path, which can then name it by the source that is answered. */
export async function storeDocumentImage(path: string, image: File, options?: LocalFileOptions): Promise<string> {
  const answer = await run<DocumentImageStored>('本地文件编辑', 'workspace_store_document_image', path, options, {
    bytes: new Uint8Array(await image.arrayBuffer()),
    fileName: image.name,
    mimeType: image.type,
  })
  return requireCommandResult(answer).source
}

/** Moves the file to where it can be recovered, provided that it still is the version of that digest. */
export function deleteLocalFile(
  path: string,
  expectedRevision: string,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspaceFileRemoved> {
  return run('本地文件删除', 'workspace_delete_local_file', path, options, { expected_revision: expectedRevision })
}

export function inspectLocalFile(path: string, options?: LocalFileOptions): LocalFileAnswer<WorkspaceFileStatus> {
  return run('本地文件读取', 'workspace_stat_local_file', path, options)
}

/** The ways to open a file that `openLocalFile` knows. */
export function listLocalFileOpenMethods(path: string, options?: LocalFileOptions): LocalFileAnswer<LocalOpenMethod[]> {
  return run('打开本地文件', 'workspace_list_local_open_apps', path, options)
}

/** The slides of a local ".pptx" file as pictures. */
export function readLocalPresentation(
  path: string,
  options?: LocalFileOptions,
): LocalFileAnswer<WorkspacePresentationBundle> {
  return run('本地文件预览', 'workspace_read_presentation', path, options)
}

/** A URL under which the shell serves the file for a while; empty when it refuses. */
export function createLocalPreviewUrl(path: string, options?: LocalFileOptions): Promise<string> {
  return createUrl(path, options)
}

/** The same for a web page with everything that lies beside it, on an origin of its own. */
export function createLocalSiteUrl(path: string, options?: LocalFileOptions): Promise<string> {
  return createUrl(path, options, { asSite: true })
}

async function createUrl(path: string, options?: LocalFileOptions, members?: Record<string, unknown>): Promise<string> {
  const command = 'workspace_create_local_preview_url'
  const answer = await run<{ previewUrl?: string; preview_url?: string }>(
    '本地文件预览',
    command,
    path,
    options,
    members,
  )
  return isCommandErrorResult(answer) ? '' : (answer.previewUrl ?? answer.preview_url ?? '').trim()
}

export interface OpenLocalFileOptions extends LocalFileOptions, Partial<Pick<LocalOpenMethod, 'preferredApp'>> {
  mode?: string
}

export async function openLocalFile(path: string, options: OpenLocalFileOptions = {}): Promise<void> {
  const openMode = options.mode?.trim().toLowerCase() || 'default'
  const preferredApp = options.preferredApp?.trim() ?? ''
  const members = bothForms({ openMode, preferredApp })
  requireCommandResult(await run('打开本地文件编辑', 'workspace_open_local_file', path, options, members))
}

/** Opens a file or folder as the system does by itself. */
export async function openLocalPathInSystem(path: string, options?: LocalFileOptions): Promise<void> {
  requireCommandResult(await run('打开本地文件', 'workspace_open_local_path', path, options))
}

export async function revealLocalFileInManager(path: string, options?: LocalFileOptions): Promise<void> {
  requireCommandResult(await run('打开本地文件', 'workspace_reveal_local_file', path, options))
}

async function run<Answer>(
  ability: string,
  command: string,
  path: string,
  { workspaceRoot }: LocalFileOptions = {},
  members: Record<string, unknown> = {},
): LocalFileAnswer<Answer> {
  if (!isDesktopClient()) throw new Error(`当前环境不支持${ability}，请在桌面端使用`)
  const filePath = path.trim()
  if (!filePath) throw new Error('文件路径为空')
  const location = workspaceRoot ? { filePath, workspaceRoot } : { filePath }
  return invokeDesktopCommand(command, { ...bothForms(location), ...members })
}

/** The shell's commands know their members under both spellings. */
function bothForms(members: Record<string, unknown>): Record<string, unknown> {
  const pairs = Object.entries(members).flatMap(([name, value]) => [
    [name, value],
    [name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`), value],
  ])
  return Object.fromEntries(pairs) as Record<string, unknown>
}
