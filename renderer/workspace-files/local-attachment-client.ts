import type { PayloadOf } from '@quillstead/types/desktop-commands'
import type { LocalAttachment } from '@quillstead/types/workspace-files'
import { askDesktop } from '../shell/bridge/desktop-bridge.ts'

/** Keeps a dropped or pasted file on this computer. The same bytes are kept only once. */
export function storeLocalAttachmentBytes(file: PayloadOf<'local_attachment_store_file'>[0]): Promise<LocalAttachment> {
  return askDesktop('local_attachment_store_file', file)
}

export async function listLocalAttachments(): Promise<readonly LocalAttachment[]> {
  return (await askDesktop('local_attachment_list')).items
}
