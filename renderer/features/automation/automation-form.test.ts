/*
 * Tests the way from a job to the form and back, the messages for a form that can't be saved, and
 * the wording of intervals. Most cases start from one filled-in form and change a few fields. The
 * main concern is that untouched parts of a job come back unchanged, even where the form shows
 * them only roughly.
 */
import type { AutomationJobSchedule } from '@quillstead/types/interaction-documents'
import { expect, test } from 'vitest'
import { type AutomationTaskForm, blankForm, formFromJob, inputFromForm, validateForm } from './automation-form.ts'
import { formatSchedule } from '../../shell/text/schedule-text.ts'
import type { AutomationJob } from './automation-records.ts'

const FILLED = { ...blankForm(), name: 'Post', payloadText: 'Sort it' }

/**
 * Builds a job out of form output plus the few fields that the form reads. The cast hides that
 * others, such as the id and revision, are absent.
 */
function jobWith(schedule: AutomationJobSchedule, part: Partial<AutomationJob> = {}): AutomationJob {
  const job = {
    ...inputFromForm(FILLED, []),
    description: '',
    schedule,
    definition: { timezone: 'Europe/Berlin' },
    ...part,
  }
  return job as unknown as AutomationJob
}

/**
 * Plays an edit: opens the job as a form, applies the change, and hands in the opened form for
 * comparison.
 */
function edit(job: AutomationJob, change: Partial<AutomationTaskForm>) {
  const form = formFromJob(job)
  return inputFromForm({ ...form, ...change }, [], { job, form })
}

test('a schedule that nobody has touched stays, also where the form can’t show it', () => {
  // 90 seconds shows as 1 minute in the form, so rebuilding the schedule from the fields would
  // give 60,000 ms and a new anchor.
  const schedule = { kind: 'every', everyMs: 90_000, anchorMs: 5 } as const
  const job = jobWith(schedule, { payload: { kind: 'agentTask', prompt: ' As it was ', model: 'big' }, workdir: '/a' })
  expect(edit(job, { name: 'Other' })).toMatchObject({ schedule, payload: job.payload, workdir: '/a' })
  expect(edit(job, { payloadText: 'New' }).payload).toEqual({ kind: 'agentTask', prompt: 'New', model: 'big' })
})

test('a task that becomes a daily one keeps its time zone', () => {
  const job = jobWith({ kind: 'at', at: '2026-01-01T08:00:00.000Z' })
  // Out-of-range parts are clamped: hour 24 becomes 23 and minute 61 becomes 59.
  expect(edit(job, { schedulePreset: 'daily', scheduleDailyTime: '24:61' }).schedule).toEqual({
    kind: 'cron',
    expr: '59 23 * * *',
    tz: 'Europe/Berlin',
  })
})

test.each([
  ['30 7 * * *', { schedulePreset: 'daily', scheduleDailyTime: '07:30' }],
  ['*/5 7 * * *', { schedulePreset: 'cron', scheduleCronExpr: '*/5 7 * * *' }],
  ['0 7 * * 1', { schedulePreset: 'cron', scheduleCronExpr: '0 7 * * 1' }],
])('the rule %s opens as what it is', (expr, fields) => {
  expect(formFromJob(jobWith({ kind: 'cron', expr, tz: 'UTC' }))).toMatchObject(fields)
})

test('without a conversation to go to, each run gets one', () => {
  expect(inputFromForm({ ...FILLED, sessionTarget: 'main', sessionId: '' }, []).sessionTarget).toBe('isolated')
  expect(inputFromForm({ ...FILLED, sessionTarget: 'main', sessionId: 'a' }, [])).toMatchObject({ sessionId: 'a' })
})

test('says what is missing, the first first', () => {
  // Keeps just the last part of the message key, such as 'nameRequired'.
  const texts = (part: Partial<AutomationTaskForm>) =>
    validateForm({ ...FILLED, ...part })
      ?.split('.')
      .at(-1)
  expect(texts({})).toBeUndefined()
  expect(texts({ name: ' ', payloadText: '' })).toBe('nameRequired')
  // The character takes 3 bytes in UTF-8, so 67 of them make 201, one over the limit of 200.
  expect(texts({ name: '字'.repeat(67) })).toBe('nameTooLong')
  expect(texts({ payloadText: ' ' })).toBe('promptRequired')
  expect(texts({ schedulePreset: 'interval', scheduleIntervalMinutes: 0 })).toBe('intervalPositive')
  expect(texts({ schedulePreset: 'cron', scheduleCronExpr: ' ' })).toBe('cronRequired')
  expect(texts({ sessionTarget: 'main', sessionId: '' })).toBe('sessionRequired')
  // A missing date is reported by the conversion, as a thrown error, and not by validateForm.
  expect(() => inputFromForm({ ...FILLED, schedulePreset: 'once', scheduleAtLocal: '' }, [])).toThrow('invalidOnceTime')
})

test('an interval is told in the largest unit that fits', () => {
  const label = (everyMs: number) => formatSchedule({ kind: 'every', everyMs })
  // 5,400,000 ms is one and a half hours, so it is told as 90 minutes; 90,000 ms isn't a whole
  // number of minutes either.
  expect([3_600_000, 7_200_000, 5_400_000, 90_000].map((ms) => label(ms).split('.').at(-1))).toEqual([
    'hour',
    'hours',
    'minutes',
    'milliseconds',
  ])
})
