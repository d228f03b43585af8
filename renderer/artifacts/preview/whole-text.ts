import { decodeFile } from '@quillstead/types/decode-file'
import { sha256Hex } from '@quillstead/types/digests'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import { bytesOfBase64 } from '../reading/base64.ts'

/** Why a text can only be read. */
export type ReadOnlyReason = 'partial' | 'encoding'

/** What a file says whose name promises a text. Whoever reads files takes one in another encoding for no text at all. */
export function findText({ textContent, base64Content }: ArtifactReadResult): string | undefined {
  if (textContent !== undefined || base64Content === undefined) return textContent
  const text = decodeFile(bytesOfBase64(base64Content))
  return text.includes('\0') ? undefined : text
}

/** Saving a text that misses something of its file would lose that, so only one that has every byte may be changed. */
export async function findReadOnlyReason(read: ArtifactReadResult): Promise<ReadOnlyReason | undefined> {
  const { truncated, textContent, contentSha256 } = read
  if (truncated) return 'partial'
  if (textContent === undefined || !contentSha256) return undefined
  const isWhole = (await sha256Hex(new TextEncoder().encode(textContent))) === contentSha256.toLowerCase()
  return isWhole ? undefined : 'encoding'
}
