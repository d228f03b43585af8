/*
 * Gives the words for the status of a run or an activity; `waiting` shares those of `pending`.
 */
import type { ActivityStatus } from '../../conversation/domain/snapshot.ts'
import type { RunStatus } from '../../conversation/domain/status-tests.ts'
import { translate } from '../../shell/text/translate.ts'

export function runStatusText(status: RunStatus | ActivityStatus): string {
  return translate(`desktop.vnext.conversation.activity.status.${status === 'waiting' ? 'pending' : status}`)
}
