/*
 * Checks one page of a conversation catalog against the cursor it was asked with and the binding
 * of the project. The checks run in a fixed order and the first that fails gives its message;
 * undefined means that none did.
 */
import type { HostedConversation, HostedConversationCatalog } from '@quillstead/agent-protocol/hosted_product_read'
import type { WorkspaceHomeBinding } from '@quillstead/agent-protocol/hosted_project'
import { productWorkspaceActivity } from '@quillstead/agent-runtime-product-client/page'

/** Why the home can't have meant this page of its conversations, if so. */
export function catalogDefect(
  { conversations, projectActivity }: HostedConversationCatalog,
  afterConversationId: string | undefined,
  { scope, contextRevision }: WorkspaceHomeBinding,
): string | undefined {
  // Without a cursor, as for a first page, there is nothing to compare. An empty page passes.
  if (afterConversationId !== undefined && !conversations.every((row) => isBehind(row, afterConversationId))) {
    return 'Shared catalog cursor regressed'
  }
  if (projectActivity) {
    const { summary } = projectActivity
    if (!summary || projectActivity.contextRevision !== contextRevision) {
      return 'Shared project activity context changed'
    }
    // Called for its error alone; the converted activity is not used.
    try {
      productWorkspaceActivity(summary, scope?.workspaceId?.value ?? '')
    } catch {
      return 'Shared project activity scope changed'
    }
  }
  // A row without a head fails here when the binding has an epoch, whereas a missing activity is
  // passed over below.
  if (conversations.some(({ head }) => head?.homeEpoch !== scope?.home?.homeEpoch)) {
    return 'Shared catalog epoch changed'
  }
  if (conversations.some(({ activity }) => activity && activity.contextRevision !== contextRevision)) {
    return 'Shared catalog context changed'
  }
  return undefined
}

/**
 * Strictly greater, so the conversation at the cursor must not come again. A row without an id
 * counts as regressed.
 */
function isBehind({ conversationId }: HostedConversation, cursor: string): boolean {
  return conversationId !== undefined && conversationId.value > cursor
}
