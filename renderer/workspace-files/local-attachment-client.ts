import type { CommandErrorResult } from '@quillstead/types/desktop-bridge'
import type { LocalAttachment, LocalAttachmentListing } from '@quillstead/types/workspace-files'
import { invokeDesktopCommand, requireCommandResult } from '../shell/bridge/desktop-bridge.ts'

export interface LocalAttachmentBytes {
  bytes: Uint8Array
  fileName: string
  mimeType: string
}

/** Keeps a dropped or pasted file on this computer. The same bytes are kept only once. */
export async function storeLocalAttachmentBytes(file: LocalAttachmentBytes): Promise<LocalAttachment> {
  const answer = await invokeDesktopCommand<LocalAttachment | CommandErrorResult>('local_attachment_store_file', file)
  return requireCommandResult(answer)
}

export async function listLocalAttachments(): Promise<readonly LocalAttachment[]> {
  const answer = await invokeDesktopCommand<LocalAttachmentListing | CommandErrorResult>('local_attachment_list')
  return requireCommandResult(answer).items
}
