import { toBinary } from '@bufbuild/protobuf'
import { type ProjectWorkspaceScope, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import type { WorkspaceHomeBinding } from '@quillstead/agent-protocol/hosted_project'
import { readHomeBinding } from '@quillstead/project-codec/home-binding'
import { HomeRefusal, type HomeOptions, REFUSAL, type Visitor } from '../../contract.ts'
import type { ProjectMember } from '../../project-store.ts'

/** One member with one lane. What they may do is asked anew each time. */
export interface Visit extends Visitor {
  readonly home: HomeOptions
  readonly scope: ProjectWorkspaceScope
  readonly binding: WorkspaceHomeBinding
  readonly isOwner: boolean
  /** Refuses whoever may not. */
  require(...rights: Right[]): ProjectMember
  /** Refuses whoever has seen another state of the sharing. */
  requireContext(revision: bigint): void
  /** Refuses conversations that aren't part of the project, whether they exist or not. */
  requireConversation(id: { value: string } | undefined): string
}

export type Right = 'canRead' | 'canEditFiles' | 'canStartRun'

export function createVisit(home: HomeOptions, principalId: string): Visit {
  const { project, store, members } = home
  const binding = readHomeBinding(project.binding!)
  return {
    home,
    projectId: project.id,
    principalId,
    scope: binding.scope!,
    binding,
    isOwner: principalId === project.principal,
    mayEditFiles: () => members.find(principalId)?.canEditFiles === true,
    require(...rights) {
      const member = members.find(principalId)
      if (!member?.canRead || !rights.every((right) => member[right])) throw new HomeRefusal(REFUSAL.notAllowed)
      return member
    },
    requireContext(revision) {
      if (revision !== binding.contextRevision) throw new HomeRefusal(REFUSAL.changed)
    },
    requireConversation(id) {
      if (!id || !store.hasConversation(id.value)) throw new HomeRefusal(REFUSAL.notAllowed)
      return id.value
    },
  }
}

export function sameScope(one: ProjectWorkspaceScope, other: ProjectWorkspaceScope): boolean {
  const [left, right] = [one, other].map((scope) => toBinary(ProjectWorkspaceScopeSchema, scope))
  return Buffer.compare(left!, right!) === 0
}
