import type { ActivityDetail } from '../../conversation/projections/activity-detail.ts'
import { translate, translateValue } from '../../shell/text/translate.ts'

/** What kind of work it is, and the stage that it has come to. A stage that only repeats the status is left out. */
export function activityHeadline({ kind, stage, status }: ActivityDetail): string {
  const shownStage = stage && stage !== status ? translateValue(STATUS, stage, undefined, stage) : ''
  return [translate(`desktop.toolResults.activityWords.kinds.${kind}`), shownStage].filter(Boolean).join(' · ')
}

const STATUS = 'desktop.vnext.conversation.activity.status'
