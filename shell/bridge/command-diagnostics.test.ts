/*
 * Tests the wrapper that times and logs commands, with a clock moved by hand so that no test
 * waits. The handler in createWrapper adds the payload's takes to the time and fires the timers
 * that fall due. Log lines, diagnostic events and open timers gather in collections that the tests
 * compare. The cases cover slow streaks, what may reach the log, failures passed through and how
 * command names are read.
 */
import { describe, expect, it, vi } from 'vitest'
import { createQuillsteadIpcCommandDiagnostics, type IpcCommandDiagnosticsOptions } from './command-diagnostics.ts'

/** A wrapper whose clock stands still while no command runs. Each payload says how long its command takes. */
function createWrapper(options: Partial<IpcCommandDiagnosticsOptions> = {}) {
  const lines: { text: string; fields: Record<string, unknown> }[] = []
  const events: Record<string, unknown>[] = []
  // Cuts the common prefix, which leaves texts such as 'finished', and copies the fields as they
  // were at the time of the call.
  const log = (text: string, fields: object) =>
    void lines.push({ text: text.replace('[ipc:quillstead:invoke] command ', ''), fields: { ...fields } })
  const timers = new Set<{ callback: () => void; dueAt: number }>()
  let time = 1_000_000
  const run = createQuillsteadIpcCommandDiagnostics({
    handleCommand: (_command, payload) => {
      time += (payload as { takes?: number }).takes ?? 0
      // A timer fires once the time has moved past it, not exactly when due: with takes of 9000
      // the 8000 ms warning sees 9000 elapsed. Fired timers stay in the set until the wrapper
      // clears them, which timers.size relies on.
      for (const timer of timers) if (timer.dueAt <= time) timer.callback()
    },
    logger: { info: log, warn: log },
    now: () => time,
    setTimer(callback, delayMs) {
      const timer = { callback, dueAt: time + delayMs }
      timers.add(timer)
      return timer
    },
    clearTimer: (timer) => void timers.delete(timer as never),
    diagnostic: (event) => void events.push({ ...event }),
    diagnosticAccount: () => 'account-1',
    ...options,
  })
  return { run, lines, events, timers }
}

describe('slow commands', () => {
  it('are told of at powers of two, and once when they have recovered', async () => {
    const { run, lines } = createWrapper()
    const told: unknown[] = []
    // 2500 lies over the default threshold of 2000 ms and under the warning at 8000. The third
    // slow run is silent because 3 is no power of two. The first quick run ends the streak and
    // reports 4; the second has nothing left to report.
    for (const takes of [2500, 2500, 2500, 2500, 10, 10]) {
      await run('desktop_slow', { takes })
      // splice(0) empties the list, so each entry holds the lines of its own run.
      told.push(lines.splice(0).map(({ fields }) => fields.slowOccurrence ?? { recoveredAfter: fields.recoveredAfter }))
    }
    expect(told).toEqual([[1], [2], [], [4], [{ recoveredAfter: 4 }], []])
  })

  it('are no commands that wait for others to speak', async () => {
    const { run, lines, events } = createWrapper()
    // 3000 ms would count as slow for an ordinary command, so the silence comes from the list of
    // waiting commands.
    await run('agent_runtime_hosted_client_receive', { takes: 3000 })
    expect([...lines, ...events]).toEqual([])
  })

  it('keep their count through a failure', async () => {
    // A threshold of 0 makes even a command of 0 ms slow. The failure between the two slow runs
    // neither adds to the streak nor ends it, so the last run is number 2, not 3 or 1.
    const { run, lines } = createWrapper({
      handleCommand: (_command, payload) => {
        if ((payload as { fails?: true }).fails) throw new Error('no')
      },
      logCompletedAfterMs: 0,
    })
    await run('desktop_slow', {})
    await expect(run('desktop_slow', { fails: true })).rejects.toThrow('no')
    lines.splice(0)
    await run('desktop_slow', {})
    expect(lines[0]?.fields.slowOccurrence).toBe(2)
  })

  it('are warned about once while they run, and recorded as slow and as ready', async () => {
    const { run, lines, events, timers } = createWrapper()
    // 9000 ms passes both the warning at 8000 and the threshold of 2000.
    await run('desktop_slow', { takes: 9000 })
    expect(lines.map(({ text }) => text)).toEqual(['still running', 'finished'])
    expect(lines[1]?.fields).toMatchObject({ invocationId: 1, warned: true, elapsedMs: 9000 })
    expect(events).toEqual([
      expect.objectContaining({ phase: 'slow', stage: 'desktop_slow', accountId: 'account-1' }),
      expect.objectContaining({ phase: 'ready', event: 'ipc_command', elapsedMs: 9000 }),
    ])
    // Log lines number the commands from 1, while events carry a random UUID under the same field
    // name.
    expect(events[0]?.invocationId).toMatch(/^[0-9a-f-]{36}$/)
    expect(timers.size).toBe(0)
  })
})

it('logs keys and known identifiers, never other values', async () => {
  const { run, lines } = createWrapper({
    handleCommand: () => ({ id: 'c1', secretText: 'hush', run: { run_id: 'r1' }, activity: ['a'], title: 'Taxes' }),
    traceLifecycle: true,
    shouldLogCommandLifecycle: () => true,
  })
  // One payload shows each treatment: accessToken is listed as redacted but still counted, note
  // shows its key only, a null runId becomes '', and 200 characters are cut to 160 and three dots.
  await run('agent_runtime_x', { accessToken: 't', workspaceId: 'w'.repeat(200), note: 'private', runId: null })
  expect(lines[0]?.fields).toEqual({
    invocationId: 1,
    command: 'agent_runtime_x',
    payloadKeyCount: 4,
    payloadKeys: ['workspaceId', 'note', 'runId'],
    redactedPayloadKeys: ['accessToken'],
    identifiers: { workspaceId: `${'w'.repeat(160)}...`, runId: '' },
  })
  // activity is an array here, so it yields no activity.id, while run's run_id is reported as
  // run.id.
  expect(lines[1]?.fields).toMatchObject({
    resultKeys: ['id', 'secretText', 'run', 'activity', 'title'],
    resultIdentifiers: { id: 'c1', 'run.id': 'r1' },
  })
  expect(JSON.stringify(lines)).not.toMatch(/private|hush|Taxes/)
})

it('fails with the very error of the command, after logging its codes', async () => {
  // runtimeCode contains spaces and so is no plain identifier; it must be missing from the log
  // line while the other two members appear.
  const members = { code: 'DEVICE_GONE', runtimeCode: 'not one word', retryable: true }
  const failure = Object.assign(new Error('gone'), members)
  const { run, lines, events } = createWrapper({ handleCommand: () => Promise.reject(failure) })
  await expect(run('desktop_x', 'text')).rejects.toBe(failure)
  expect(lines[0]?.fields).toMatchObject({ error: 'gone', code: 'DEVICE_GONE', retryable: true, payloadType: 'string' })
  expect(lines[0]?.fields).not.toHaveProperty('runtimeCode')
  expect(events[0]).toMatchObject({ phase: 'failed', code: 'DEVICE_GONE' })
})

it('lets no mishap of its own change what a command answers', async () => {
  // The account lookup throws and the recording rejects in the same run. The threshold of 0 makes
  // the command slow, so a record is in fact attempted.
  const { run } = createWrapper({
    handleCommand: () => 7,
    logCompletedAfterMs: 0,
    diagnostic: () => Promise.reject(new Error('disk full')),
    diagnosticAccount: () => {
      throw new Error('signed out')
    },
  })
  await expect(run('desktop_x', {})).resolves.toBe(7)
})

it('records nothing about the report of trouble itself', async () => {
  const { run, events } = createWrapper()
  // 9000 ms would give a slow and a ready event for another command.
  await run('desktop_diagnostic_report', { takes: 9000 })
  expect(events).toEqual([])
})

// String() throws on the object whose toString is 1, and would turn ['desktop_x'] into a valid
// name, so both have to be refused by type. A number passes as its digits.
it.each([
  ['  desktop_x\n', 'desktop_x'],
  ['', '<empty>'],
  [undefined, '<empty>'],
  [{ toString: 1, valueOf: 1 }, '<empty>'],
  [['desktop_x'], '<empty>'],
  [7, '7'],
])('takes the name %j as %s', async (sent, name) => {
  const handleCommand = vi.fn()
  await createWrapper({ handleCommand }).run(sent, {})
  expect(handleCommand).toHaveBeenCalledWith(name, {})
})
