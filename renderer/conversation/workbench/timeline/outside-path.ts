import { liesOutside } from '../../../shell/support/lies-outside.ts'
import type { ConversationEntryArtifact } from '../../domain/entry.ts'

/** Where a file lies that the agent has written outside the workspace, and the application doesn't open. Else empty. */
export function outsidePathOf({ source = '' }: ConversationEntryArtifact, workspaceRoot = ''): string {
  return liesOutside(source, workspaceRoot) ? source : ''
}
