import type { WorkspaceFileKind } from '@quillstead/types/workspace-files'

/** Text has no NUL bytes; looking at the beginning is enough to tell. */
export function isProbablyBinary(bytes: Uint8Array): boolean {
  return bytes.subarray(0, 4096).includes(0)
}

export function workspaceFileKind(status: { isDirectory(): boolean }, mimeType: string): WorkspaceFileKind {
  if (status.isDirectory()) return 'directory'
  if (mimeType.startsWith('image/')) return 'image'
  if (mimeType.startsWith('video/')) return 'video'
  if (mimeType.startsWith('audio/')) return 'audio'
  return mimeType.startsWith('text/') || mimeType === 'application/json' ? 'text' : 'file'
}
