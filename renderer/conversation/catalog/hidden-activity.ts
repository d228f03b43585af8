/*
 * Works out what a folder should still report beside its name once the lines drawn under it are
 * accounted for. Activity is asked for by runtime scope id, while groups carry workspace ids, so a
 * computed map translates between them. For a group, the drawn lines are set apart from the hidden
 * ones, and the drawn share is taken off the folder's totals.
 */
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { computed, watch, type Ref } from 'vue'
import { desktopAgentRuntimeClient, desktopSessionRuntime } from '../../agent-runtime/runtime.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import type { CatalogLine } from './automation-runs.ts'
import type { ConversationCatalogRow } from './catalog-records.ts'
import { hasMark } from './row-presentation.ts'
import { useWorkspaceActivity, type WorkspaceActivityBinding } from './use-workspace-activity.ts'
import type { WorkspaceGroup, WorkspaceGroups } from './workspace-groups.ts'

export interface HiddenActivity extends Pick<WorkspaceActivityBinding, 'connection'> {
  /** Nothing as long as the rows that are drawn speak for themselves. */
  activityOf(group: WorkspaceGroup): WorkspaceActivity | undefined
}

/** What goes on in folders whose lines don't show it. */
export function useHiddenActivity(
  rows: Readonly<Ref<readonly ConversationCatalogRow[]>>,
  workspaces: Readonly<Ref<readonly WorkspaceRecord[]>>,
  { workspaceGroups, visibleConversations }: WorkspaceGroups,
): HiddenActivity {
  const auth = useAuthStore()
  /** By workspace, as the agent knows them. */
  const scopeIds = computed(() => new Map(workspaces.value.map(({ id, runtimeScopeId }) => [id, runtimeScopeId])))
  const activity = useWorkspaceActivity({
    port: {
      async workspaceActivity(workspaceIds) {
        await desktopSessionRuntime.ensureControlPlaneReadyForRead('workspace_activity:list')
        return desktopAgentRuntimeClient.workspaceActivity(workspaceIds)
      },
    },
    // Undefined while nobody is signed in. A new login session of the same user counts as another
    // identity.
    identity: () => (auth.user?.id ? JSON.stringify([auth.user.id, auth.loginSessionId]) : undefined),
    // Groups without a workspace record have no scope id and drop out here.
    ids: () => workspaceGroups.value.flatMap(({ id }) => scopeIds.value.get(id) ?? []),
  })
  // Fires when the array is replaced, not when a row inside it is changed in place.
  watch(rows, activity.invalidate)

  return {
    connection: activity.connection,
    activityOf(group) {
      // Lines are compared by object identity, so visibleConversations has to return the same
      // objects that group.lines holds.
      const drawn = new Set(visibleConversations(group))
      const hidden = group.lines.filter((line) => !drawn.has(line))
      // Stays falsy unless some hidden line has a mark and activity for the folder has arrived;
      // either way the caller gets undefined.
      const all = hidden.some(({ row }) => hasMark(row)) && activity.rows.value.get(scopeIds.value.get(group.id) ?? '')
      return all ? withoutDrawn(all, drawn, hidden) : undefined
    },
  }
}

/** What a line tells by itself needn't be counted beside the name of its folder. */
function withoutDrawn(
  all: WorkspaceActivity,
  drawn: Iterable<CatalogLine>,
  hidden: readonly CatalogLine[],
): WorkspaceActivity {
  // A drawn line stands for its earlier runs too, so their counts are subtracted along with its
  // own.
  const rows = [...drawn].flatMap(({ row, earlierRuns }) => [row, ...earlierRuns])
  // Totals are decimal strings. With '5' and drawn rows of 1 and 2, '2' is left. Totals and rows
  // arrive separately and may disagree for a while, so '1' less 3 gives '0' rather than a negative
  // count.
  const rest = (total: string, ofRow: (row: ConversationCatalogRow) => number) =>
    String(
      Math.max(
        0,
        rows.reduce((left, row) => left - ofRow(row), Number(total)),
      ),
    )
  // Nobody reads all runs of an automation: the latest one speaks for those before it.
  const unread = String(hidden.reduce((sum, { row }) => sum + row.unread.count, 0))
  // The outcome goes when no hidden line is unread, as it would then belong to something already
  // drawn or read.
  return {
    ...all,
    unread,
    active_executions: rest(all.active_executions, ({ execution: { root, child, pursuit } }) =>
      [root, child, pursuit].reduce(
        (sum, runs) => sum + runs.running + runs.waiting + runs.queued + runs.cancelling,
        0,
      ),
    ),
    action_required: rest(all.action_required, (row) => row.action_required.count),
    latest_unread_outcome: unread === '0' ? null : all.latest_unread_outcome,
  }
}
