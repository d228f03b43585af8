import { appDrafts, type Drafts } from '../../../conversation/workbench/state/drafts.ts'
import { draftKeyOf, draftScopesOf } from '../../../conversation/workbench/state/draft-store.ts'

/** A message that a member has begun in a shared conversation. */
export interface UnsentMessage {
  readonly conversationId: string
  readonly text: string
  /** In milliseconds since the epoch. */
  readonly writtenAt: number
}

/** Under which the drafts of a conversation are kept. */
export function messageScope(projectId: string, conversationId: string): string {
  return `${projectId}/${conversationId}`
}

/** The latest first. */
export function unsentMessages(memberId: string, projectId: string, drafts: Drafts = appDrafts()): UnsentMessage[] {
  return draftScopesOf(memberId, messageScope(projectId, ''))
    .flatMap((scope) => {
      const draft = drafts.store.load(draftKeyOf(memberId, scope))
      const conversationId = scope.slice(projectId.length + 1)
      return draft?.text.trim() ? [{ conversationId, text: draft.text, writtenAt: draft.updatedAt }] : []
    })
    .toSorted((one, other) => other.writtenAt - one.writtenAt)
}

/** The projects in which a member has begun any. */
export function unsentProjects(memberId: string): string[] {
  const shared = draftScopesOf(memberId, '').filter((scope) => scope.includes('/'))
  return [...new Set(shared.map((scope) => scope.split('/')[0]!))]
}
