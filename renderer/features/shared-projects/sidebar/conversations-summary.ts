/*
 * Turns the activity of a project into a short line such as the numbers of waiting actions,
 * running work and unread items. The home's own count is preferred, and without it the loaded rows
 * are added up. Both ways end in the same Counts, so the wording doesn't depend on where they came
 * from. Parts that are zero are left out, and a quiet project gives an empty line.
 */
import type { HostedConversation } from '@quillstead/agent-protocol/hosted_product_read'
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import type { translate } from '../../../shell/text/translate.ts'

/** What goes on in a project, in one line: by the home's own count, or else in the conversations that are loaded. */
export function summarizeConversations(
  rows: readonly HostedConversation[],
  activity: WorkspaceActivity | undefined,
  t: typeof translate,
): string {
  const counts = activity ? countsOf(activity) : countRows(rows)
  const outcome = activity?.latest_unread_outcome
  return [
    counts.action !== '0' && t('sharedProject.catalogActionRequired', { count: counts.action }),
    counts.active !== '0' && t('sharedProject.catalogActiveExecutions', { count: counts.active }),
    counts.unread !== '0' && t('sharedProject.catalogUnread', { count: counts.unread }),
    counts.isUpdating && t('sharedProject.catalogActivityUpdating'),
    outcome && t(`sharedProject.catalogUnreadOutcome_${outcome}`),
  ]
    .filter(Boolean)
    .join(' · ')
}

/** How many of its runs haven't ended. */
export function activeRunsOf({ activity }: HostedConversation): number {
  // A conversation without activity or execution has no groups and counts as 0. A group with 1
  // running, 2 queued and 1 cancelling adds 4.
  const { root, child, pursuit } = activity?.execution ?? {}
  const groups = [root, child, pursuit].filter((group) => group !== undefined)
  return groups.reduce(
    (sum, { running, waiting, queued, cancelling }) => sum + running + waiting + queued + cancelling,
    0,
  )
}

interface Counts {
  /** In decimal digits. */
  action: string
  active: string
  /**
   * Compared with '0' as text, so a zero must be written as exactly that.
   */
  unread: string
  isUpdating: boolean
}

function countsOf(activity: WorkspaceActivity): Counts {
  return {
    action: activity.action_required,
    active: activity.active_executions,
    unread: activity.unread,
    isUpdating: activity.pending_projections !== '0',
  }
}

/** What a conversation says of an earlier state of itself doesn't count. */
function countRows(rows: readonly HostedConversation[]): Counts {
  // A row whose activity reaches 7 while its head is at 9 is left out, and so is one that lacks
  // either.
  const current = rows.filter(({ head, activity }) => {
    const through = activity?.projectedThrough
    return through && head && through.afterConversationSeq >= head.afterConversationSeq
  })
  const sum = (count: (row: HostedConversation) => number) =>
    String(current.reduce((total, row) => total + count(row), 0))
  // If 3 of 5 rows are current, the sums cover those 3 and isUpdating says that the line is not
  // final.
  return {
    action: sum(({ activity }) => activity?.actionRequired?.count ?? 0),
    active: sum(activeRunsOf),
    unread: sum(({ activity }) => activity?.unread?.count ?? 0),
    isUpdating: current.length < rows.length,
  }
}
