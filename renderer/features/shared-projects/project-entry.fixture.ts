import type { ProjectDirectoryEntry } from './hosted/cloud/collaboration-service-client.ts'

const uuid = (number: number) => `019cd7a0-52bd-7f10-8c3e-${number.toString(16).padStart(12, '0')}`

/** A project that is open to whoever asks, who is its owner. Its binding is its number. */
export function projectEntry(number: number, changes: Partial<ProjectDirectoryEntry> = {}): ProjectDirectoryEntry {
  const id = uuid(number)
  return {
    id,
    name: `Project ${number}`,
    status: 'active',
    ref: { kind: 'hosted', projectId: id, canonicalHomeBinding: String(number) },
    membership: {
      id: uuid(number + 0x1000),
      projectId: id,
      principalId: 'ann',
      role: 'owner',
      revision: 1,
      canRead: true,
      canEditFiles: true,
      canStartRun: true,
      canManage: true,
      revokedAt: null,
    },
    ...changes,
  }
}
