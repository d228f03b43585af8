/*
 * Builds the operations that the tests let their mocked ports answer with, all for one target
 * version unless a test changes it. An upload is an import operation with the hash of the archive
 * added, so both share the same defaults.
 */
import type { SkillArchiveSelection, UploadedSkillOperation } from '../owner/market-ports.ts'
import type { SkillImportOperation } from '../service/skill-import-operation.ts'

export const TARGET = {
  marketSkillId: '11111111-1111-4111-8111-111111111111',
  marketVersionId: '22222222-2222-4222-8222-222222222222',
}

const RECEIPT = { skillId: 'skill', skillVersionId: 'version', pointerVersion: '1', createdVersion: true }

type Outcome = SkillImportOperation['status']

/** What the service says of a command. */
export function importOperation(commandId: string, status: Outcome, change: object = {}): SkillImportOperation {
  const request = { ...TARGET, commandId, surface: 'desktop', disposition: 'install', requestDigest: '0' } as const
  // Only 'accepted' lacks completedAt. Any other status ends 1,000 after it was accepted.
  const times = { acceptedAt: 1_773_150_000_000, ...(status !== 'accepted' && { completedAt: 1_773_150_001_000 }) }
  const operation = { ...request, ...times, marketPublisherId: 'publisher', status }
  // The change is spread last, so a test can replace even the receipt or the target.
  return { ...operation, ...(status === 'completed' && { receipt: RECEIPT }), ...change } as SkillImportOperation
}

export const ARCHIVE: SkillArchiveSelection = { displayName: 'compare-quotes.zip', sha256: 'a' }

export function uploadOperation(commandId: string, status: Outcome, change: object = {}): UploadedSkillOperation {
  return { ...importOperation(commandId, status, change), archiveSha256: ARCHIVE.sha256 }
}
