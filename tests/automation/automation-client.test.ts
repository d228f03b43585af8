/*
 * Runs the renderer's automation client against a test device in the same process, so a request
 * passes through the client's encoding, the device's own handlers and the client's decoding. A new
 * device and client are made before each test, and `listGoals` goes round the client to fetch
 * goals as the device gives them. The last test takes such a raw goal and changes it field by
 * field to see what the decoder lets through.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { openTestDevice } from '../../platform/agent-device/src/conversations.fixture.ts'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { type AutomationClient, createAutomationClient } from '../../renderer/features/automation/automation-client.ts'
import { decodeAutomationGoal } from '../../renderer/features/automation/automation-decoders.ts'
import { blankForm, formFromJob, inputFromForm } from '../../renderer/features/automation/automation-form.ts'
import { AutomationTextBudget } from '../../renderer/features/automation/automation-text-budget.ts'

/**
 * The key is what remains of a command without its prefix: agent_runtime_automation_change_status
 * becomes change_status, which leads to automationChangeStatus.
 */
const METHODS = {
  list: 'automationList',
  create: 'automationCreate',
  replace: 'automationReplace',
  change_status: 'automationChangeStatus',
  delete: 'automationDelete',
  enqueue_now: 'automationEnqueueNow',
} as const

/** The device itself answers, so both sides agree on every field. */
let client: AutomationClient
let listGoals: () => Promise<readonly object[]>
beforeEach(() => {
  const device = openTestDevice()
  onTestFinished(() => device.close())
  const service = inMemoryClient(device.handlers)
  listGoals = async () => (await service.automationList({})).goals
  client = createAutomationClient({
    async invoke(command, ...[payload]) {
      const operation = command.replace('agent_runtime_automation_', '') as keyof typeof METHODS
      // A command without a payload or a request still reaches the service with an empty object.
      const { request = {} } = (payload ?? {}) as { request?: object }
      return (await service[METHODS[operation]](request)) as never
    },
    runtime: {
      getSnapshot: () => ({ state: 'ready', reason: '', status: null }),
      // Rejects, so a client that waits for this although the snapshot says ready ends in an
      // error.
      ensureControlPlaneReadyForRead: () => Promise.reject(new Error('It is ready')),
    },
  })
})

/**
 * The spaces around both texts are there to be trimmed; the first test expects 'Post' and 'Sort
 * the post'.
 */
const INPUT = inputFromForm({ ...blankForm(), name: ' Post ', payloadText: ' Sort the post ' }, [])

test('a task is made, changed, switched off, run and deleted on the device', async () => {
  const created = await client.createAutomationJob({ ...INPUT, description: 'Each day', workdir: '/home/mara' })
  expect(created).toMatchObject({ name: 'Post', enabled: true, payload: { prompt: 'Sort the post' } })

  const edited = { job: created, form: formFromJob(created) }
  const form = { ...edited.form, description: '', schedulePreset: 'interval' as const, enabled: false }
  await client.replaceAutomationJob(created, { ...inputFromForm(form, [], edited), workdir: undefined })
  const [job] = await client.listAutomationJobs()
  expect(job).toMatchObject({ description: '', enabled: false, schedule: { kind: 'every', everyMs: 3_600_000 } })
  // What was emptied stays empty.
  expect(job!.workdir).toBeUndefined()

  // `created` is the task as it was before the replacement, so saving on top of it must not
  // overwrite the newer one.
  await expect(client.replaceAutomationJob(created, INPUT)).rejects.toMatchObject({ details: { reason: 'changed' } })
  expect(await client.changeAutomationJobStatus(job!, true)).toMatchObject({ enabled: true })
  expect(await client.enqueueAutomationJobNow(job!)).toMatchObject({ goalId: job!.id, status: 'queued' })
  await client.deleteAutomationJob(job!)
  expect(await client.listAutomationJobs()).toEqual([])
  // Pages have words for that.
  await expect(client.enqueueAutomationJobNow(job!)).rejects.toMatchObject({ details: { reason: 'gone' } })
})

test('whoever saves a time that has passed can correct it', async () => {
  const created = await client.createAutomationJob({ ...INPUT, enabled: false })
  const onceAt = (at: string) => ({ ...INPUT, schedule: { kind: 'at' as const, at } })
  let saved = created
  // The callback keeps the job it is handed even when the save then rejects. If the refused save
  // has already stored something, starting again from `created` would end in 'changed'.
  const save = (at: string) => client.replaceAutomationJob(saved, onceAt(at), (job) => (saved = job))
  await expect(save('2020-01-01T08:00:00.000Z')).rejects.toMatchObject({ details: { reason: 'past' } })
  expect(await save('2200-01-01T08:00:00.000Z')).toMatchObject({ enabled: true })
})

test('what no automation can be is refused', async () => {
  await client.createAutomationJob(INPUT)
  const [goal] = await listGoals()
  const decode = (part: object) => decodeAutomationGoal({ ...goal, ...part }, new AutomationTextBudget())
  const retry = { maxAttempts: 1, baseBackoffMillis: 2n, factor: 1, maxBackoffMillis: 2n }
  // The limits themselves still pass: a longest backoff equal to the base, 31_536_000_000 ms,
  // which is 365 days, and a name of 200 bytes.
  expect(decode({ retry, latenessWindowMillis: 31_536_000_000n, name: 'x'.repeat(200) }).definition.retry.factor).toBe(
    1,
  )
  // Most cases go just past a limit. The name has only 67 characters, but each takes three bytes
  // in UTF-8, which makes 201. The byte 0xff can't occur in UTF-8, and the five constraints come
  // to 300,000 characters together.
  for (const part of [
    { retry: { ...retry, maxBackoffMillis: 1n } },
    { retry: { ...retry, maxAttempts: 101 } },
    { latenessWindowMillis: 31_536_000_001n },
    { name: '字'.repeat(67) },
    { nextRunAtUnixMs: undefined },
    { objective: [0xff] },
    { constraints: Array(5).fill('x'.repeat(60_000)) },
    { status: 9 },
  ]) {
    expect(() => decode(part)).toThrow('invalid')
  }
  // The first three bytes are the UTF-8 byte order mark, which a TextDecoder drops by default;
  // here it has to survive. The object around them is what a Node Buffer turns into in JSON.
  const data = [0xef, 0xbb, 0xbf, 0x61]
  expect(decode({ objective: { type: 'Buffer', data } }).definition.objective).toBe('\ufeffa')
})
