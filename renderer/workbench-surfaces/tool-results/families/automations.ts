/*
 * Shows what happened to scheduled jobs, as rows about the event and a list of the jobs concerned.
 * An answer with many jobs and one with a single job are brought to the same list first, so the
 * rest treats them alike. Each job then becomes an entry whose subtitle joins its state with its
 * schedule.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { translate } from '../../../shell/text/translate.ts'
import type { ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { joinParts } from '../values/formats.ts'
import { isEmptyRecord, numberIn, recordIn, textIn } from '../values/members.ts'
import { firstScalarText, listOrNothing, recordOrEmpty } from '../values/readers.ts'
import { booleanTone, entryBlocks, rowBlocks } from '../values/tones-and-rows.ts'
import { namedRow, titleOf, wordLabel } from '../values/words.ts'

export function buildAutomationJobBlocks(eventName: string, record: JsonObject): ToolResultBlock[] {
  const job = recordOrEmpty(record.job)
  // `jobs` wins over `job`. An empty single job has to become an empty list, or the row below
  // would count 1 where there is none.
  const jobs = listOrNothing(record.jobs) ?? (isEmptyRecord(job) ? [] : [job])
  // A count given by the record, even 0, is preferred to the length of the list. Only the listing
  // event has the plain title; every other event speaks of changed automations.
  return [
    ...rowBlocks(
      namedRow('event', wordLabel('automationEvents', eventName)),
      namedRow('scope', wordLabel('automationScopes', textIn(record, 'scope'))),
      namedRow('job_count', numberIn(record, 'count') ?? jobs.length),
      namedRow('removed', record.removed, booleanTone(record.removed)),
    ),
    ...entryBlocks(
      titleOf(eventName === 'automation_job_listed' ? 'automations' : 'changedAutomations'),
      itemsOf(jobs, automationJobItem),
    ),
  ]
}

export function automationJobItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const job = recordOrEmpty(element)
  const id = textIn(job, 'id', 'job_id')
  // Either a name or an id is enough. The position becomes part of the key only for a job that has
  // a name and no id.
  const title = textIn(job, 'name') || id
  if (!title) return undefined
  // Anything but a boolean leaves the state out of the subtitle instead of reading as disabled.
  const state = typeof job.enabled === 'boolean' ? (job.enabled ? 'enabled' : 'disabled') : undefined
  return entryItem({
    key: id || `job-${index}`,
    title,
    subtitle: joinParts(
      state && translate(`desktop.toolResults.items.${state}`),
      textIn(job, 'schedule_display') || scheduleText(job.schedule),
    ),
    body: textIn(job, 'description', 'prompt'),
    meta: [
      id,
      textIn(job, 'last_run_status'),
      textIn(job, 'model'),
      textIn(recordOrEmpty(job.owner), 'agent_profile_name'),
      wordLabel('deliveries', textIn(recordIn(job, 'result_binding'), 'mode')),
    ],
  })
}

/** A schedule in the words of whoever runs it. */
export function scheduleText(schedule: unknown): string {
  // A schedule that is already text is only trimmed; null, numbers and lists give an empty text.
  if (!isJsonObject(schedule)) return typeof schedule === 'string' ? schedule.trim() : ''
  const { kind, type, cron, expression, timezone, tz, interval, every } = schedule
  // Each pair holds two names for the same part, the first preferred. `{ type: 'cron', expression:
  // '0 9 * * *', tz: 'UTC' }` gives 'cron', '0 9 * * *' and 'UTC', in that order.
  const parts = [kind ?? type, cron ?? expression, timezone ?? tz, interval ?? every]
  return joinParts(...parts.map((part) => firstScalarText(part)))
}
