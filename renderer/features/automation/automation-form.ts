/*
 * Holds the rules of the automation dialog: what a blank form contains, how a job fills it, what
 * keeps it from being saved, and how it becomes input for the client again. The form can't express
 * all that a job may hold, so an edit passes both the job and the form as first opened. Parts
 * whose fields still equal the opened form are copied from the job, and the others are built from
 * the fields. Validate before converting, but expect the conversion to throw too, since an
 * unreadable one-time date is noticed there.
 */
import type { AutomationJobSchedule } from '@quillstead/types/interaction-documents'
import { utf8Length } from '@quillstead/types/utf8'
import { dailyTimeOf, systemTimeZone } from '../../shell/text/schedule-text.ts'
import type { MessageKey } from '../../shell/text/translate.ts'
import { type AutomationJob, type AutomationJobInput, instructionOf } from './automation-records.ts'
import { MAX_OBJECTIVE_BYTES } from './automation-text-budget.ts'

export type SchedulePreset = 'once' | 'hourly' | 'daily' | 'interval' | 'cron'

/** What the dialog lets the user enter. */
export interface AutomationTaskForm {
  name: string
  description: string
  enabled: boolean
  deleteAfterRun: boolean
  approvalPolicy: AutomationJob['approvalPolicy']
  workspaceId: string
  /** The conversation that results go to, if they go to one. */
  sessionId: string
  sessionTarget: AutomationJob['sessionTarget']
  wakeMode: AutomationJobInput['wakeMode']
  schedulePreset: SchedulePreset
  /** As date and time fields write it. */
  scheduleAtLocal: string
  scheduleDailyTime: string
  scheduleTimezone: string
  scheduleIntervalMinutes: number
  scheduleCronExpr: string
  payloadText: string
}

/** What is edited, as it was when the dialog opened. */
export interface EditedTask {
  job: AutomationJob
  form: AutomationTaskForm
}

export interface WorkspaceOption {
  /** By which the agent knows the folder. */
  id: string
  label: string
  path: string
}

/**
 * Carries a message key instead of a finished text, so that whoever catches it can show it in the
 * user's language. The key is also the error's message.
 */
export class AutomationFormError extends Error {
  readonly key: MessageKey

  constructor(key: MessageKey) {
    super(key)
    this.key = key
  }
}

const HOUR_MS = 3_600_000
const SOON_MS = 5 * 60_000

/**
 * A given conversation makes the results go there; without one the task starts as isolated.
 */
export function blankForm(workspaceId = '', sessionId = ''): AutomationTaskForm {
  return {
    name: '',
    description: '',
    enabled: true,
    deleteAfterRun: false,
    approvalPolicy: 'default',
    workspaceId,
    sessionId,
    sessionTarget: sessionId ? 'main' : 'isolated',
    wakeMode: 'next-heartbeat',
    payloadText: '',
    ...blankSchedule(systemTimeZone()),
  }
}

export function formFromJob(job: AutomationJob): AutomationTaskForm {
  // The schedule is filled in twice, and the order matters: blank values first, so that the fields
  // of the other presets have something to show, then those that the job's own schedule sets.
  return {
    name: job.name,
    description: job.description,
    enabled: job.enabled,
    deleteAfterRun: job.deleteAfterRun,
    approvalPolicy: job.approvalPolicy,
    workspaceId: job.workspaceId ?? '',
    sessionId: job.sessionId || job.sessionKey || '',
    sessionTarget: job.sessionTarget,
    wakeMode: job.wakeMode,
    payloadText: instructionOf(job.payload),
    // The zone has no control, and a task that becomes a daily one keeps that which it has.
    ...blankSchedule(job.definition.timezone),
    ...scheduleFields(job.schedule),
  }
}

/** Says what is missing, in the order of the fields; nothing when the form can be saved. */
export function validateForm(form: AutomationTaskForm): MessageKey | undefined {
  const { name, payloadText, schedulePreset, scheduleIntervalMinutes, scheduleDailyTime, scheduleCronExpr } = form
  if (!name.trim()) return 'desktop.automation.validation.nameRequired'
  // Measured in bytes and after trimming, since the trimmed name is what gets saved. The prompt
  // below is measured with its outer spaces, which it still has when it leaves the form.
  if (utf8Length(name.trim()) > MAX_NAME_BYTES) return 'desktop.automation.validation.nameTooLong'
  if (!payloadText.trim()) return 'desktop.automation.validation.promptRequired'
  if (utf8Length(payloadText) > MAX_OBJECTIVE_BYTES) return 'desktop.automation.validation.promptTooLong'
  // The finite check also catches NaN and Infinity. A fraction such as 0.5 passes and is raised to
  // 1 minute on conversion.
  const isPositive = Number.isFinite(scheduleIntervalMinutes) && scheduleIntervalMinutes > 0
  if (schedulePreset === 'interval' && !isPositive) return 'desktop.automation.validation.intervalPositive'
  if (schedulePreset === 'daily' && !scheduleDailyTime) return 'desktop.automation.validation.dailyTimeRequired'
  if (schedulePreset === 'cron' && !scheduleCronExpr.trim()) return 'desktop.automation.validation.cronRequired'
  if (form.sessionTarget === 'main' && !form.sessionId) return 'desktop.automation.validation.sessionRequired'
  return undefined
}

/** What the user hasn't touched stays exactly as it is, also where the form can't show all of it. */
export function inputFromForm(
  form: AutomationTaskForm,
  workspaces: readonly WorkspaceOption[],
  edited?: EditedTask,
): AutomationJobInput {
  const { workspaceId, payloadText } = form
  // Compares with the form as opened and not with the job, because the form's values may already
  // be rounded or shortened versions of the job's.
  const isSameFolder = edited !== undefined && edited.form.workspaceId === workspaceId
  const isSameText = edited !== undefined && edited.form.payloadText === payloadText
  const isSameSchedule = edited !== undefined && SCHEDULE_FIELDS.every((field) => edited.form[field] === form[field])
  // A conversation left in the form counts for nothing unless the target is 'main'.
  const sessionId = (form.sessionTarget === 'main' && form.sessionId) || undefined
  const { payload } = edited?.job ?? {}
  // Kept from the job so that a new prompt doesn't reset the model.
  const model = payload?.kind === 'agentTask' ? payload.model : undefined
  // With the folder unchanged the job's own workdir stays, even if the folder is no longer among
  // the options. After a change the path is looked up, and an id that isn't found gives none.
  return {
    name: form.name.trim(),
    description: form.description.trim() || undefined,
    enabled: form.enabled,
    deleteAfterRun: form.deleteAfterRun,
    approvalPolicy: form.approvalPolicy,
    workspaceId: workspaceId || undefined,
    workdir: isSameFolder ? edited.job.workdir : workspaces.find(({ id }) => id === workspaceId)?.path,
    sessionId,
    // Without a conversation to go to, each run gets one.
    sessionTarget: sessionId ? 'main' : 'isolated',
    wakeMode: form.wakeMode,
    schedule: isSameSchedule ? edited.job.schedule : scheduleFromForm(form),
    payload: isSameText ? edited.job.payload : { kind: 'agentTask', prompt: payloadText, model },
  }
}

/** As date and time fields want it: in local time, to the minute. */
function localDateTime(time: number): string {
  const date = new Date(time)
  const two = (number: number): string => String(number).padStart(2, '0')
  // Months count from 0 in Date, hence the 1 added. Seconds are dropped, so a time of 08:00:30
  // comes back as 08:00.
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())].join('-')
  return `${day}T${two(date.getHours())}:${two(date.getMinutes())}`
}

const MAX_NAME_BYTES = 200
/**
 * Decides when a schedule counts as untouched, and gives the type below its fields. A new schedule
 * field must be added here, or a change to it alone would be ignored on saving.
 */
const SCHEDULE_FIELDS = [
  'schedulePreset',
  'scheduleAtLocal',
  'scheduleDailyTime',
  'scheduleTimezone',
  'scheduleIntervalMinutes',
  'scheduleCronExpr',
] as const satisfies (keyof AutomationTaskForm)[]
type ScheduleFields = Pick<AutomationTaskForm, (typeof SCHEDULE_FIELDS)[number]>

function blankSchedule(timezone: string): ScheduleFields {
  // One time lies five minutes ahead, so that switching to 'once' offers a moment still to come.
  return {
    schedulePreset: 'daily',
    scheduleAtLocal: localDateTime(Date.now() + SOON_MS),
    scheduleDailyTime: '09:00',
    scheduleTimezone: timezone,
    scheduleIntervalMinutes: 60,
    scheduleCronExpr: '0 9 * * *',
  }
}

function scheduleFields(schedule: AutomationJobSchedule): Partial<ScheduleFields> {
  switch (schedule.kind) {
    case 'at':
      return { schedulePreset: 'once', scheduleAtLocal: localDateTime(Date.parse(schedule.at)) }
    case 'every': {
      const { everyMs, anchorMs = Date.now() } = schedule
      // Exactly 3,600,000 ms opens as hourly. Others are rounded down to whole minutes, but to at
      // least 1: 5,400,000 gives 90, and 90,000 gives 1. The anchor goes into the date field, from
      // which an hourly schedule reads it back.
      return {
        schedulePreset: everyMs === HOUR_MS ? 'hourly' : 'interval',
        scheduleAtLocal: localDateTime(anchorMs),
        scheduleIntervalMinutes: Math.max(1, Math.floor(everyMs / 60_000)),
      }
    }
    case 'cron': {
      const { expr } = schedule
      const daily = dailyTimeOf(expr)
      // Rules that aren't a plain daily time, such as '0 7 * * 1', stay as text in the cron field.
      if (!daily) return { schedulePreset: 'cron', scheduleCronExpr: expr || '0 9 * * *' }
      const scheduleDailyTime = [daily.hour, daily.minute].map((part) => String(part).padStart(2, '0')).join(':')
      // The rule is also put in the cron field, so that switching to that preset starts from the
      // same schedule.
      return { schedulePreset: 'daily', scheduleDailyTime, scheduleCronExpr: expr }
    }
  }
}

function scheduleFromForm(form: AutomationTaskForm): AutomationJobSchedule {
  const { schedulePreset, scheduleAtLocal, scheduleDailyTime, scheduleCronExpr } = form
  // A date and time without an offset is read as local time, which matches how localDateTime
  // writes it. An empty field gives NaN: an error for 'once', while 'hourly' uses the present
  // moment.
  const at = Date.parse(scheduleAtLocal)
  const tz = form.scheduleTimezone.trim()
  switch (schedulePreset) {
    case 'once':
      if (Number.isNaN(at)) throw new AutomationFormError('desktop.automation.validation.invalidOnceTime')
      return { kind: 'at', at: new Date(at).toISOString() }
    case 'hourly':
      return { kind: 'every', everyMs: HOUR_MS, anchorMs: Number.isNaN(at) ? Date.now() : at }
    case 'interval': {
      // Whole minutes, at least 1: 2.7 becomes 2, and 0.5 or NaN becomes 1. The interval is
      // anchored at the present moment, so changing it starts the count anew.
      const minutes = Math.max(1, Math.floor(form.scheduleIntervalMinutes || 1))
      return { kind: 'every', everyMs: minutes * 60_000, anchorMs: Date.now() }
    }
    case 'daily': {
      // A part that isn't a number counts as 0, and so does a missing minute: '7' gives 07:00.
      const [hour, minute] = scheduleDailyTime.split(':').map((part) => Number.parseInt(part, 10) || 0)
      // Cron puts the minute before the hour, so '07:30' becomes '30 7 * * *'.
      return {
        kind: 'cron',
        expr: `${clamp(minute ?? 0, 59)} ${clamp(hour ?? 0, 23)} * * *`,
        tz: tz || systemTimeZone(),
      }
    }
    case 'cron':
      // An empty zone is left out here, and the definition then falls back to the previous zone or
      // that of the system.
      return { kind: 'cron', expr: scheduleCronExpr.trim(), tz: tz || undefined }
  }
}

/**
 * Both ends are allowed, so clamp(61, 59) gives 59 and clamp(-5, 59) gives 0.
 */
function clamp(number: number, maximum: number): number {
  return Math.min(Math.max(number, 0), maximum)
}
