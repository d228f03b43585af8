/*
 * Drives the task store against a test device in memory, with only the command between them
 * replaced. Each test gets a new device and a new Pinia, so neither tasks nor state pass from one
 * to the next. The last test goes past the store and hands altered goals straight to the decoder.
 */
import { openTestDevice } from '@quillstead/agent-device/src/conversations.fixture'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { invokeAgentCommand } from '../../agent-runtime/runtime.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { decodeAutomationGoal } from './automation-decoders.ts'
import { blankForm, formFromJob, inputFromForm } from './automation-form.ts'
import type { AutomationJobInput } from './automation-records.ts'
import { useAutomationTaskStore } from './automation-task-store.ts'
import { AutomationTextBudget } from './automation-text-budget.ts'

// Vitest lifts this above the imports, so the store gets the replaced command, too. The snapshot
// reports a runtime that is ready.
vi.mock('../../agent-runtime/runtime.ts', () => ({
  invokeAgentCommand: vi.fn(),
  desktopSessionRuntime: { getSnapshot: () => ({ state: 'ready', status: { ready: true } }) },
}))
const invoke = vi.mocked(invokeAgentCommand)

/**
 * The keys are what remains of a command without its prefix: 'agent_runtime_automation_list'
 * becomes 'list' and calls `automationList`.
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
beforeEach(() => {
  const device = openTestDevice()
  onTestFinished(() => device.close())
  const client = inMemoryClient(device.handlers)
  // The reset also clears the recorded calls, which a test below counts.
  invoke.mockReset().mockImplementation(async (command, payload) => {
    const operation = command.replace('agent_runtime_automation_', '') as keyof typeof METHODS
    const { request = {} } = (payload ?? {}) as { request?: object }
    return (await client[METHODS[operation]](request)) as never
  })
  setActivePinia(createPinia())
})

/**
 * The blanks around name and text are there to be trimmed. `part` is laid over the finished input
 * and so doesn't pass through the form.
 */
function input(part: Partial<AutomationJobInput> = {}): AutomationJobInput {
  const form = { ...blankForm(), name: ' Post ', payloadText: ' Sort the post ' }
  return { ...inputFromForm(form, []), ...part }
}

test('a task is made, changed, switched off, run and deleted on the device', async () => {
  const tasks = useAutomationTaskStore()
  const created = await tasks.createJob(input({ description: 'Each day', workdir: '/home/mara' }))
  expect(created).toMatchObject({ name: 'Post', enabled: true, payload: { prompt: 'Sort the post' } })

  const form = { ...formFromJob(created), description: '', schedulePreset: 'interval' as const, enabled: false }
  const edited = { job: created, form: formFromJob(created) }
  await tasks.updateJob(created, { ...inputFromForm(form, [], edited), workdir: undefined })
  await tasks.refreshData()
  const [job] = tasks.jobs
  // The interval comes out as one hour: 60 × 60 × 1000 milliseconds.
  expect(job).toMatchObject({ description: '', enabled: false, schedule: { kind: 'every', everyMs: 3_600_000 } })
  // What was emptied stays empty.
  expect(job!.workdir).toBeUndefined()

  // `created` still describes the task before the update, so the device refuses it as changed.
  await expect(tasks.updateJob(created, input())).rejects.toMatchObject({ details: { reason: 'changed' } })
  await tasks.toggleEnabled(job!)
  expect(await tasks.runNow(job!)).toMatchObject({ goalId: job!.id, status: 'queued' })
  await tasks.removeJob(job!)
  const calls = invoke.mock.calls.length
  await expect(tasks.runNow(job!)).rejects.toThrow()
  // The same number of calls shows that the store turned the deleted task down without asking the
  // device.
  expect(invoke).toHaveBeenCalledTimes(calls)
  await tasks.refreshData()
  expect(tasks.jobs).toEqual([])
})

test('whoever signs in next sees nothing of the former user, not even what was still under way', async () => {
  const auth = useAuthStore()
  const signIn = (id: string) => auth.setAuth('access', { id, email: `${id}@x.test`, has_password: true } as never, 'r')
  signIn('mara')
  const tasks = useAutomationTaskStore()
  await tasks.createJob(input())
  // Not awaited, so the answer for the first user arrives after the second has signed in.
  const loading = tasks.refreshData()
  signIn('jonas')
  expect(tasks.jobs).toEqual([])
  await loading
  expect(tasks.jobs).toEqual([])
})

test('the list shows what the filters leave, in their order', async () => {
  const tasks = useAutomationTaskStore()
  for (const name of ['b', 'a', 'c']) await tasks.createJob(input({ name, enabled: name !== 'c' }))
  const shown = (filters: object) => {
    // Filters add up from call to call: the second still sorts by name, and the third still shows
    // only disabled tasks.
    Object.assign(tasks.filters, filters)
    return tasks.filteredJobs.map(({ name }) => name)
  }
  expect(shown({ sortBy: 'name', sortDir: 'asc' })).toEqual(['a', 'b', 'c'])
  // The query is found in the text of the task, whatever its case and the blanks around it.
  expect(shown({ enabled: 'disabled', query: ' SORT the ' })).toEqual(['c'])
  expect(shown({ query: 'nothing like it' })).toEqual([])
})

test('what no automation can be is refused', async () => {
  const tasks = useAutomationTaskStore()
  await tasks.createJob(input())
  // A goal from the device is the base, and each case replaces only the fields it is about.
  const { goals } = (await invoke('agent_runtime_automation_list')) as { goals: object[] }
  const decode = (part: object) => decodeAutomationGoal({ ...goals[0], ...part }, new AutomationTextBudget())
  const retry = { maxAttempts: 1, baseBackoffMillis: 2n, factor: 1, maxBackoffMillis: 2n }
  // These values lie just within the limits: the longest wait equals the base, the window is 365
  // days, and the name has 200 characters.
  expect(decode({ retry, latenessWindowMillis: 31_536_000_000n, name: 'x'.repeat(200) }).definition.retry.factor).toBe(
    1,
  )
  // Most cases break one rule by a little. The 67 characters of the name take 201 bytes in UTF-8,
  // one more than the name that passes above. The five constraints are too much together, at
  // 300,000 characters. The byte 0xff occurs in no UTF-8 text.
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
  // A byte order mark before an 'a', in the shape that a Node `Buffer` takes in JSON. The mark
  // must survive, though a `TextDecoder` drops it by default.
  const bytes = [0xef, 0xbb, 0xbf, 0x61]
  expect(decode({ objective: { type: 'Buffer', data: bytes } }).definition.objective).toBe('\ufeffa')
})
