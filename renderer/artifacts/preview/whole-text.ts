import { sha256 } from '../../shell/support/sha256.ts'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'

/** Why a text can only be read. */
export type ReadOnlyReason = 'partial' | 'encoding'

/** Saving a text that misses something of its file would lose that, so only one that has every byte may be changed. */
export async function findReadOnlyReason(read: ArtifactReadResult): Promise<ReadOnlyReason | undefined> {
  const { truncated, textContent, contentSha256 } = read
  if (truncated) return 'partial'
  if (textContent === undefined || !contentSha256) return undefined
  const isWhole = (await sha256(new TextEncoder().encode(textContent))) === contentSha256.toLowerCase()
  return isWhole ? undefined : 'encoding'
}
