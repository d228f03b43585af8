import { onScopeDispose, shallowRef } from 'vue'
import type { CollaborationServiceClient, ProjectMember } from '../hosted/cloud/collaboration-service-client.ts'

export type MemberDirectory = Pick<CollaborationServiceClient, 'members'>

/**
 * Who has written what. Members take part under their principal's identifier. Any other one is the owner's, who had it
 * before the project was shared.
 */
export function useMemberNames(projectId: string, service: MemberDirectory) {
  const members = shallowRef<readonly ProjectMember[]>([])
  /** By participant. Empty for members without a name. */
  const names = shallowRef<ReadonlyMap<string, string>>(new Map())
  const life = new AbortController()
  onScopeDispose(() => life.abort())
  const asked = new Set<string>()
  let hasAsked = false

  async function readMembers(): Promise<ProjectMember[]> {
    const all: ProjectMember[] = []
    let after: string | undefined
    do {
      const page = await service.members(projectId, after, life.signal)
      all.push(...page.items)
      after = page.items.length > 0 ? page.nextAfter : undefined
    } while (after)
    return all
  }

  /** Whoever is new may have joined since the list was read. */
  async function learn(participantIds: readonly string[]): Promise<void> {
    if (hasAsked && participantIds.every((id) => asked.has(id))) return
    hasAsked = true
    for (const id of participantIds) asked.add(id)
    try {
      const all = await readMembers()
      const owner = all.find(({ membership }) => membership.role === 'owner')?.displayName ?? ''
      members.value = all
      names.value = new Map([
        ...[...asked].map((id) => [id, owner] as const),
        ...all.map(({ membership, displayName }) => [membership.principalId, displayName] as const),
      ])
    } catch {
      // Without the list nobody has a name, and all else works on.
    }
  }

  return { members, names, learn }
}
