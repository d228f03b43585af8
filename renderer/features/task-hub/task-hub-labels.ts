import { timeFormat } from '../../shell/text/time-text.ts'
import { translate, translateValue } from '../../shell/text/translate.ts'
import type { TaskHubCatalogItem, TaskHubRelation } from './task-hub-records.ts'

const HOUR_MS = 3_600_000

export function titleOf({ title }: Pick<TaskHubCatalogItem, 'title'>): string {
  return title || translate('desktop.taskHub.card.untitledTitle')
}

/** "Sillhamn, Europe". Empty when the source names no place. */
export function locationOf({ city, region }: Pick<TaskHubCatalogItem, 'city' | 'region'>): string {
  return [city, region].filter(Boolean).join(', ')
}

export function workModeLabel(mode: string, fallback = mode): string {
  return translateValue('desktop.taskHub.remote', mode, {}, fallback)
}

/** The day, with its year unless that is the present one. Empty for what is no time. */
export function dayOf(isoTime: string | undefined): string {
  const time = new Date(isoTime ?? '')
  if (Number.isNaN(time.getTime())) return ''
  return dayFormat(time.getFullYear() !== new Date().getFullYear()).format(time)
}

/** Whole hours since then, or nothing for what is no time. */
export function hoursSince(isoTime: string | undefined): number | undefined {
  const age = Date.now() - Date.parse(isoTime ?? '')
  return Number.isNaN(age) ? undefined : Math.max(0, Math.floor(age / HOUR_MS))
}

/** What the button says by which the user keeps a task. */
export function saveLabel(relation: TaskHubRelation | null | undefined, isSaving: boolean): string {
  if (isSaving) return translate('desktop.taskHub.myTasks.saving')
  if (relation?.status === 'saved') return translate('desktop.taskHub.myTasks.saved')
  if (relation?.status === 'archived') return translate('desktop.taskHub.myTasks.restore')
  return translate('desktop.taskHub.myTasks.save')
}

function dayFormat(withYear: boolean): Intl.DateTimeFormat {
  return timeFormat({ day: 'numeric', month: 'short', ...(withYear && { year: 'numeric' }) })
}
