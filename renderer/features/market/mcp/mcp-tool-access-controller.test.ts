/*
 * Runs the tool access controller under fake timers against a small market, so that the pauses
 * between repeated saves can be stepped through to the millisecond. `held` stands for what the
 * owner has, `sent` collects the attempts and `failures` makes the next ones fail, one code for
 * each. The setup subscribes, starts the controller and lets its first read finish, so each test
 * begins with a snapshot at revision 1.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { McpManagementSnapshot, McpToolAccessChange, McpWatcher } from '../../plugins/index.ts'
import { marketScheduler } from '../base/market-scheduler.ts'
import {
  createMcpToolAccessController,
  type McpToolAccessController,
  type McpToolAccessState,
} from './mcp-tool-access-controller.ts'
import { snapshotOf, toolServer } from './tool-servers.fixture.ts'

const ALL = ['read', 'write', 'print']

/** What the server's owner holds. */
let held: McpManagementSnapshot
/**
 * One entry for each attempt, repeats included.
 */
let sent: McpToolAccessChange[]
/** Thrown by the next saves. */
let failures: string[]
/**
 * Handed over when the controller starts to watch. Through it a test sends news of its own.
 */
let watcher: McpWatcher
let controller: McpToolAccessController
let states: McpToolAccessState[]
let leave: () => void
const onIdle = vi.fn()

beforeEach(async () => {
  // Has to come before the controller is made, or its pauses would run in real time.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  held = snapshotOf(toolServer('press', { enabledTools: ['read'] }))
  sent = []
  failures = []
  states = []
  onIdle.mockReset()
  const market = {
    inspectMcp: async () => held,
    async watchMcp(_: object, given: McpWatcher) {
      watcher = given
    },
    testMcp: () => Promise.reject(new Error('Nobody asks for it')),
    async updateMcpToolAccess(_: object, change: McpToolAccessChange) {
      // Recorded before it may fail, so that failed attempts are counted too.
      sent.push(change)
      const code = failures.shift()
      if (code) throw Object.assign(new Error(code), { code })
      // Tools named in the change take its value, the others keep theirs. `??` lets a `false`
      // through, which `||` would not.
      const enabledTools = ALL.filter(
        (name) =>
          change.changes.find(({ toolName }) => toolName === name)?.enabled ?? held.server.enabledTools.includes(name),
      )
      held = {
        ...held,
        server: { ...held.server, enabledTools },
        configurationRevision: held.configurationRevision + 1n,
        snapshotRevision: held.snapshotRevision + 1n,
      }
      return held
    },
  }
  let commands = 0
  // Counted ids show whether an attempt repeats a command or is a new one.
  const newCommandId = () => `command-${(commands += 1)}`
  const { server } = held
  controller = createMcpToolAccessController(market, server, {}, { ...marketScheduler, newCommandId })
  leave = controller.subscribe((state) => states.push(state), onIdle)
  controller.start()
  // No time passes, but the promises of the first read are settled.
  await vi.advanceTimersByTimeAsync(0)
})

const now = () => states.at(-1)!
const rows = () => Object.fromEntries([...now().rows].map(([name, { phase }]) => [name, phase]))
const ids = () => sent.map(({ operationId }) => operationId)

test('a change of which nobody knows whether it was made is sent again until that is certain', async () => {
  failures = Array(3).fill('RUNTIME_UNAVAILABLE')
  controller.setTools(['write'], true)
  expect(rows()).toEqual({ write: 'saving' })
  // The pauses are 300, 600 and 1200 ms, so attempts fall at 0, 300, 900 and 2100 ms. This stops
  // just before the second.
  await vi.advanceTimersByTimeAsync(299)
  expect(rows()).toEqual({ write: 'confirming' })
  expect(sent).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1 + 600 + 1199)
  expect(sent).toHaveLength(3)
  // Meanwhile another tool can be switched. It waits for its turn.
  controller.setTools(['write', 'print'], true)
  // At 2100 ms the fourth attempt succeeds, and the waiting change follows. `write` was still
  // pending when it was asked for again, so only `print` is in it.
  await vi.advanceTimersByTimeAsync(1)
  expect(ids()).toEqual(['command-1', 'command-1', 'command-1', 'command-1', 'command-2'])
  // The revision is read when a change gets its turn, not when it is asked for. The first save has
  // raised it from 1 to 2.
  expect(sent[4]).toMatchObject({ expectedRevision: 2n, changes: [{ toolName: 'print', enabled: true }] })
  expect(rows()).toEqual({ write: 'saved', print: 'saved' })
  expect(now().snapshot?.server.enabledTools).toEqual(ALL)
  await vi.advanceTimersByTimeAsync(2000)
  expect(rows()).toEqual({})
})

test('a refused change shows what really holds, and is repeated only on demand', async () => {
  failures = ['RUNTIME_CONFLICT']
  controller.setTools(['write', 'print'], true)
  // Saves start only after the current code has run, so this is already in place when the refusal
  // makes the controller read again.
  held = { ...held, server: { ...held.server, enabledTools: ['read', 'print'] }, snapshotRevision: 5n }
  // The longest pause is ten seconds, so a repeat would have shown up within this minute.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(sent).toHaveLength(1)
  expect(rows()).toEqual({ write: 'error', print: 'error' })
  expect(now().snapshot?.snapshotRevision).toBe(5n)
  // That one is as it should be.
  controller.retry('print')
  expect(rows()).toEqual({ write: 'error' })
  controller.retry('write')
  await vi.advanceTimersByTimeAsync(0)
  expect(rows()).toEqual({ write: 'saved' })
  expect(sent).toHaveLength(2)
})

test('older news are ignored, and a server in the place of this one ends the changes', async () => {
  // Revision 0 is below the 1 that is held, so its tools must not appear.
  watcher.onSnapshot({ ...held, snapshotRevision: 0n, tools: [{ name: 'old', description: '' }] })
  watcher.onError(new Error('lost'))
  expect(now()).toMatchObject({ snapshot: { tools: [] }, synchronizationError: { message: 'lost' } })
  // The higher revision doesn't help: another `instanceId` means another server, and the held
  // snapshot stays.
  watcher.onSnapshot({ ...held, snapshotRevision: 9n, instanceId: '1'.repeat(32) })
  expect(now()).toMatchObject({ snapshot: { snapshotRevision: 1n }, error: { code: 'RESOURCE_NOT_FOUND' } })
  controller.setTools(['write'], true)
  await vi.advanceTimersByTimeAsync(0)
  expect(sent).toEqual([])
})

test('a change that is on its way arrives, though nobody looks any more', async () => {
  failures = ['UNAVAILABLE']
  controller.setTools(['write'], true)
  // The save still counts as under way, which keeps the controller alive without listeners.
  leave()
  expect(onIdle).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(300)
  expect(held.server.enabledTools).toEqual(['read', 'write'])
  expect(onIdle).toHaveBeenCalledOnce()
  // The end also stops the watching.
  expect(watcher.signal.aborted).toBe(true)
})
