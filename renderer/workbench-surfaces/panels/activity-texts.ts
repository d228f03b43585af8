import type { ActivityDetail, ActivityEvent } from '../../conversation/projections/activity-detail.ts'
import { translate, translateValue } from '../../shell/text/translate.ts'
import { toToolCallView } from '../tool-results/call-view.ts'
import { toolCallDetailText } from '../tool-results/detail.ts'
import { toolCallLabel } from '../tool-results/labels.ts'
import { joinParts } from '../tool-results/values/formats.ts'
import { runStatusText } from './run-status.ts'

/** What kind of work it is, and the stage that it has come to. A stage that only repeats the status is left out. */
export function activityHeadline({ kind, stage, status }: ActivityDetail): string {
  const shownStage = stage && stage !== status ? translateValue(STATUS, stage, undefined, stage) : ''
  return [translate(`desktop.toolResults.activityWords.kinds.${kind}`), shownStage].filter(Boolean).join(' · ')
}

/** Steps are told as in the conversation. What has no words says how far it is. */
export function activityEventText({ tool, ...event }: ActivityEvent): string {
  const { text, status } = event
  if (tool) {
    const call = toToolCallView({ ...event, tool })
    return joinParts(toolCallLabel(call), toolCallDetailText(call))
  }
  if (text) return text
  return status === 'streaming' ? runStatusText('running') : translateValue(STATUS, status, undefined, status)
}

const STATUS = 'desktop.vnext.conversation.activity.status'
