import type { FileEntry, FileReference } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { readonly, ref, type Ref } from 'vue'
import { fileReferenceTarget } from '../shell/bridge/file-reference.ts'
import { describeError } from '../shell/diagnostics/ui-error.ts'
import { liesOutside } from '../shell/support/lies-outside.ts'
import { translate } from '../shell/text/translate.ts'
import { getWorkspaceFileNode } from './desktop-workspace-client.ts'
import type { FileQueryContext } from './file-query-context.ts'
import { FileQueryFailure } from './file-query-failure.ts'
import { fileText } from './file-texts.ts'
import type { OpenFile } from './open-files.ts'
import type { OutputFileNode } from './output-file-tree.ts'

/** A file that another part of the screen wants to see in the panel. */
export interface RequestedFile {
  fileRef?: FileReference
  /** Absolute, relative to the workspace, or that of an output. */
  path?: string
  /** Of a text, counted from 1. */
  line?: number
  /** Another one asks again for the same file. */
  requestKey: string
}

export interface RequestedFileOptions {
  context: FileQueryContext
  /** Read when the file is asked for. */
  request(): {
    file?: RequestedFile
    sessionId: string
    workspace?: WorkspaceRecord | null
    outputs: OutputFileNode
  }
  canShow(file: OpenFile): boolean
  openEntry(entry: FileEntry): void
  openFile(file: OpenFile): void
  /** Nothing that could be shown was asked for. */
  showList(): void
}

/** Finds the requested file and opens it. The last request counts. */
export function useRequestedFile({ context, request, canShow, openEntry, openFile, showList }: RequestedFileOptions): {
  loading: Readonly<Ref<boolean>>
  /** For the user; empty when all is well. */
  error: Readonly<Ref<string>>
  /** What was asked for and isn't there; empty when all is well. */
  missing: Readonly<Ref<string>>
  /** Answers whether a file was opened. Never rejects. Without a path it is the one that was asked for. */
  open(path?: string): Promise<boolean>
  cancel(): void
} {
  const loading = ref(false)
  const error = ref('')
  const missing = ref('')
  let current = new AbortController()

  function cancel() {
    current.abort()
    loading.value = false
    error.value = ''
    missing.value = ''
  }

  async function open(linkedPath?: string): Promise<boolean> {
    cancel()
    const { signal } = (current = new AbortController())
    const { file, sessionId, workspace, outputs } = request()
    if (!workspace) return false
    const { fileRef, path, line }: Partial<RequestedFile> = linkedPath ? { path: linkedPath } : (file ?? {})
    if (fileRef) return openReference(fileRef, !path && fileRef.conversation_id === sessionId, signal)
    if (!path) return false

    const output = findNode(outputs, path)
    const found = output ?? (await lookUp(workspace.path, path, signal))
    if (signal.aborted || error.value) return false
    if (found && isMissing(found)) {
      missing.value = found.name
      // Nobody knows whether a file was ever there: the agent may have worked in another folder.
      error.value = output
        ? translate('desktop.chat.timeline.fileUnavailable')
        : fileText('failure.notInFolder', { path })
      return false
    }
    const isShown = found !== undefined && found.kind !== 'directory' && canShow(found)
    if (isShown) openFile(line ? { ...found, startAt: { line } } : found)
    else showList()
    return isShown
  }

  async function lookUp(workspacePath: string, path: string, signal: AbortSignal): Promise<OpenFile | undefined> {
    if (/^[a-z][a-z\d+.-]*:\/\//i.test(path)) return undefined
    if (liesOutside(path, workspacePath)) {
      error.value = fileText('failure.outsideWorkspace', { path })
      return undefined
    }
    try {
      return await getWorkspaceFileNode({ workspacePath, path })
    } catch (failure) {
      if (!signal.aborted) error.value = describeError(failure, fileText('failure.attachment'))
      return undefined
    }
  }

  async function openReference(fileRef: FileReference, isOfSession: boolean, signal: AbortSignal) {
    loading.value = true
    try {
      if (!isOfSession) throw new FileQueryFailure('failure.foreignAttachment')
      const entry = await context.port.inspectFile(fileReferenceTarget(fileRef), fileRef, { signal })
      if (signal.aborted) return false
      openEntry(entry)
      return !entry.is_directory
    } catch (failure) {
      if (!signal.aborted) error.value = describeError(failure, fileText('failure.attachment'))
      return false
    } finally {
      if (!signal.aborted) loading.value = false
    }
  }

  return { loading: readonly(loading), error: readonly(error), missing: readonly(missing), open, cancel }
}

function findNode(node: OutputFileNode, path: string): OutputFileNode | undefined {
  if (node.path === path || node.relativePath === path) return node
  for (const child of node.children ?? []) {
    const found = findNode(child, path)
    if (found) return found
  }
  return undefined
}

function isMissing({ missing, availability }: OpenFile): boolean {
  return missing === true || availability === 'missing'
}
