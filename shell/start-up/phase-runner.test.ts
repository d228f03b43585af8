/*
 * Pins down how start-up phases are checked, ordered, shared, retried and reported, using small
 * made-up tables, and then checks the real table of the product. Most cases build a runner from
 * one-line phases and compare results with the progress lines and log lines that a watching
 * context collects. The last two cases cover the sequential run and the declared order of the real
 * phases.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import {
  createStartupPhaseRunner,
  resolveStartupPhaseOrder,
  runStartupPhases,
  type StartupPhaseContext,
  type StartupPhaseDefinition,
} from './phase-runner.ts'
import { QUILLSTEAD_STARTUP_PHASE_DEFINITIONS } from './phase-table.ts'

type Phase = StartupPhaseDefinition<StartupPhaseContext>

/**
 * By default a phase returns its own name, so a result shows which phase produced it.
 */
const phase = (name: string, deps: string[] = [], run: Phase['run'] = () => name): Phase => ({ name, deps, run })

/** A context that notes what pages see, and the lines of the log. */
function watching() {
  // Each entry reads stage|message|progress|ok|error, with nothing after the last bar on start and
  // success.
  const seen: string[] = []
  const logged: string[] = []
  const log = (line: string) => void logged.push(line)
  const context: StartupPhaseContext = {
    emitStartupProgress: (stage, message, progress, ok, error) =>
      void seen.push([stage, message, progress, ok, error ?? ''].join('|')),
    logger: { info: log, warn: log },
  }
  return { context, seen, logged }
}

describe('a malformed table', () => {
  // Names are trimmed before they are compared, which makes ' a ' a duplicate of 'a'. In the cycle
  // case the walk goes x, a, b and meets a again; the message starts at the first a, so x, which
  // only leads into the cycle, is not named.
  it.each([
    { phases: [phase(' ')], message: 'Quillstead startup requires a non-empty phase name' },
    { phases: [phase('a', [''])], message: 'Quillstead startup requires a non-empty a dependency' },
    { phases: [phase('a'), phase(' a ')], message: 'Duplicate Quillstead startup phase: a' },
    { phases: [phase('a', ['b'])], message: 'Quillstead startup phase "a" depends on unknown phase "b"' },
    {
      phases: [phase('x', ['a']), phase('a', ['b']), phase('b', ['a'])],
      message: 'Quillstead startup phase cycle detected: a -> b -> a',
    },
  ])('is refused: $message', ({ phases, message }) => {
    const { context, seen } = watching()
    // The refusal is thrown synchronously on creation, before any phase could report progress.
    expect(() => createStartupPhaseRunner(phases, context)).toThrow(new Error(message))
    expect(seen).toEqual([])
  })
})

describe('the runner', () => {
  // Kept outside the test so that afterEach can remove the listener from the process even when an
  // expectation fails.
  const unhandled = vi.fn()
  afterEach(() => void process.off('unhandledRejection', unhandled))

  it('shares one run among callers and keeps its result without reporting again', async () => {
    const { context, seen, logged } = watching()
    const run = vi.fn(async () => ({ made: true }))
    const runner = createStartupPhaseRunner([phase('a', [], run), phase('b', ['a'])], context)

    const [first, second] = await Promise.all([runner.start('a'), runner.start(' a '), runner.start('b')])
    expect(first).toBe(second)
    // Counted after the first round, so that the comparison below shows that a kept result adds
    // neither a progress line nor a log line.
    const lines = [seen.length, logged.length]
    expect(await runner.start('a')).toBe(first)
    expect(runner.result('a')).toBe(first)
    expect(run).toHaveBeenCalledOnce()
    expect([seen.length, logged.length]).toEqual(lines)
    expect(seen).toContain('sandbox_init|a...|5|true|')
    expect(seen).toContain('sandbox_init|a 已完成|5|true|')
  })

  it('shares the run even when the phase asks for itself while it begins', async () => {
    let again: Promise<unknown> | undefined
    // The inner promise is stored and not returned. A phase that waited for its own run would
    // never finish.
    const run = vi.fn(() => void (again = runner.start('a')))
    const runner = createStartupPhaseRunner([phase('a', [], run)], {})
    await runner.start('a')
    await again
    expect(run).toHaveBeenCalledOnce()
  })

  it('forgets a failure, reports nothing for dependents, and leaves no rejection unobserved', async () => {
    process.on('unhandledRejection', unhandled)
    const { context, seen } = watching()
    const cause = new Error('disk full')
    const run = vi.fn().mockRejectedValueOnce(cause).mockResolvedValue('healed')
    const runner = createStartupPhaseRunner([phase('a', [], run), phase('b', ['a']), phase('c')], context)

    // Phase b fails with the same error because it waits for a, while c has no dependency and
    // succeeds regardless.
    await expect(runner.startAll()).rejects.toBe(cause)
    await expect(runner.start('c')).resolves.toBe('c')
    expect(seen).toContain('sandbox_init|a 失败|5|false|disk full')
    expect(seen.some((line) => line.includes('|b'))).toBe(false)

    // Starting b runs a a second time, and the mock now resolves, so both succeed.
    await expect(runner.start('b')).resolves.toBe('b')
    expect(runner.result('a')).toBe('healed')
    // Node reports unhandled rejections once the microtasks have drained; waiting for setImmediate
    // gives the listener its chance to be called.
    await new Promise((resolve) => setImmediate(resolve))
    expect(unhandled).not.toHaveBeenCalled()
  })

  it('overlaps independent phases and answers in the order of the table', async () => {
    const { promise: gate, resolve: open } = Promise.withResolvers<void>()
    // The first phase ends only when the second opens the gate, so running them one after another
    // would hang here.
    const runner = createStartupPhaseRunner([phase('slow', [], () => gate), phase('quick', [], () => open())], {})
    await expect(runner.startAll()).resolves.toEqual([undefined, undefined])
    expect(runner.phaseNames()).toEqual(['slow', 'quick'])
  })

  it('runs phases inside the recorder', async () => {
    const recorded: string[] = []
    const recordPhase: StartupPhaseContext['recordPhase'] = (name, run) => {
      recorded.push(name)
      return run()
    }
    const runner = createStartupPhaseRunner([phase('a')], { recordPhase })
    expect(await runner.start('a')).toBe('a')
    expect(recorded).toEqual(['a'])
    // An unknown name gives a rejected promise, not a synchronous throw, because start is async.
    await expect(runner.start('b')).rejects.toThrow('Unknown Quillstead startup phase: b')
  })
})

it('runs the chain of one target in order and stops at the first failure', async () => {
  const ran: string[] = []
  const note = (name: string, deps?: string[]) => phase(name, deps, () => void ran.push(name))
  const phases = [note('a', ['b']), note('b'), note('c')]
  expect((await runStartupPhases(phases, {}, { targets: 'a' })).order).toEqual(['b', 'a'])
  const failing = [phase('x', [], () => Promise.reject(new Error('no'))), note('never', ['x'])]
  await expect(runStartupPhases(failing, {})).rejects.toThrow('no')
  // Still the two entries of the first run: c was not a target, and the phase behind the failing x
  // was not reached.
  expect(ran).toEqual(['b', 'a'])
})

it('declares the phases of the product in dependency order, the window behind five short ones', () => {
  const names = QUILLSTEAD_STARTUP_PHASE_DEFINITIONS.map(({ name }) => name)
  // The resolver places dependencies before their dependents, so its order equals the table's only
  // if each phase is listed after everything it needs.
  expect(resolveStartupPhaseOrder(QUILLSTEAD_STARTUP_PHASE_DEFINITIONS)).toEqual(names)
  expect(resolveStartupPhaseOrder(QUILLSTEAD_STARTUP_PHASE_DEFINITIONS, 'window-create').toSorted()).toEqual([
    'app-ready',
    'ipc-handler',
    'protocol-handlers',
    'runtime-env',
    'window-create',
    'window-lifecycle',
  ])
})
