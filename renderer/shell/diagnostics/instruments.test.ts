import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFirstTextLatencySampler } from './first-text-latency.ts'
import { createFlightRecorder } from './flight-recorder.ts'
import { createRendererProfiler } from './renderer-profiler.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const identity = { conversationId: 'talk', runId: 'run' }

test('of what happens many times a second a record a second is kept, for each run', () => {
  const recorder = createFlightRecorder()
  const stage = 'conversation.event.received'
  recorder.record({ stage, identity })
  recorder.record({ stage, identity })
  recorder.record({ stage, identity: { ...identity, runId: 'other' } })
  recorder.record({ stage, identity, retain: 'always' })
  recorder.record({ stage, identity, severity: 'warning' })
  vi.advanceTimersByTime(1000)
  recorder.record({ stage, identity })
  const { counters, records } = recorder.buildSnapshot()
  expect(records.map(({ recordId }) => recordId)).toEqual([1, 2, 3, 4, 5])
  expect(counters).toEqual({ [`stage.${stage}`]: 6, [`sampled.${stage}`]: 1 })
})

test('records hold nothing that somebody has said, nor whose they are', () => {
  const recorder = createFlightRecorder()
  const fits = { outcome: 'rejected', reason: 'x'.repeat(64) }
  const labels = { ...fits, text: 'two words', long: 'x'.repeat(65) }
  const record = {
    stage: 'a',
    identity: { ...identity, turnId: '', gatewayGeneration: 3 },
    labels,
    metrics: { lag: 1.5, broken: NaN },
    eventSequence: 7.9,
    error: new Error('secret'),
  }
  recorder.record(record)
  recorder.record({ stage: 'b', identity: { runId: 'talk' } })
  const [first, second] = recorder.buildSnapshot().records
  expect(first).toEqual({
    recordId: 1,
    occurredAt: expect.any(Number),
    monotonicAt: expect.any(Number),
    stage: 'a',
    severity: 'info',
    identity: {
      conversation: second!.identity.run,
      run: expect.stringMatching(/^[0-9a-f]{13}$/),
      gateway_generation: expect.stringMatching(/^[0-9a-f]{13}$/),
    },
    labels: fits,
    metrics: { lag: 1.5 },
    eventSequence: 7,
  })
  expect(first!.identity.run).not.toBe(first!.identity.conversation)
})

test('the latest 500 records stay, and a snapshot doesn’t change with them', () => {
  const recorder = createFlightRecorder()
  for (let count = 0; count < 503; count++) recorder.record({ stage: 'a', metrics: { count } })
  const snapshot = recorder.buildSnapshot()
  expect([snapshot.records.length, snapshot.droppedRecords, snapshot.records[0]!.recordId]).toEqual([500, 3, 4])
  snapshot.records[0]!.metrics.count = -1
  expect(recorder.buildSnapshot().records[0]!.metrics).toEqual({ count: 3 })
  recorder.reset()
  recorder.record({ stage: 'a' })
  expect(recorder.buildSnapshot()).toMatchObject({ droppedRecords: 0, counters: { 'stage.a': 1 }, timings: {} })
})

test('a slow span leaves a warning before its own record', () => {
  const recorder = createFlightRecorder()
  const end = recorder.startSpan('conversation.load', {
    stage: 'load',
    labels: { source: 'cold', outcome: 'open' },
    slowThresholdMs: 10,
  })
  vi.advanceTimersByTime(10)
  expect(end({ labels: { outcome: 'done' }, metrics: { items: 2 } })).toBe(10)
  const { records, timings } = recorder.buildSnapshot()
  const labels = { source: 'cold', outcome: 'done' }
  const metrics = { items: 2, durationMs: 10 }
  expect(records).toMatchObject([
    { severity: 'warning', labels: { ...labels, reasonCode: 'slow_stage' }, metrics },
    { severity: 'info', labels, metrics },
  ])
  expect(records[1]!.labels).toEqual(labels)
  expect(timings).toMatchObject({ 'conversation.load': { count: 1, totalMs: 10, p50Ms: 10 } })
})

test('timings are summed up over all values, and ranked over the latest', () => {
  const recorder = createFlightRecorder()
  for (let duration = 1; duration <= 300; duration++) recorder.observeTiming('draw', duration)
  for (const [name, duration] of [
    ['no name', 1],
    ['draw', NaN],
  ] as const) {
    recorder.observeTiming(name, duration)
  }
  expect(recorder.buildSnapshot().timings).toEqual({
    draw: { count: 300, totalMs: 45_150, minMs: 1, maxMs: 300, p50Ms: 172, p95Ms: 288, p99Ms: 298 },
  })
})

test('each part of the way to the first text is reported once, as soon as its ends are known', () => {
  const sampler = createFirstTextLatencySampler()
  sampler.received(identity, 1)
  const reported: string[] = []
  const seen = () => reported.splice(0)
  let now = 100
  sampler.configure({
    now: () => now,
    record(metric, from, to) {
      reported.push(`${metric} ${from}-${to}`)
      throw new Error('nobody listens')
    },
  })
  expect([sampler.pending(identity), sampler.committed(identity)]).toEqual([false, false])

  sampler.received(identity, 90)
  sampler.received(identity, 95)
  sampler.paintOpportunity(identity)
  expect([seen(), sampler.pending(identity)]).toEqual([[], true])
  sampler.admitted(identity, 50)
  expect(seen()).toEqual([
    'command_to_durable_ack 50-100',
    'command_to_first_action_received 50-90',
    'command_to_first_text_received 50-90',
  ])
  now = 110
  sampler.admitted(identity, 60)
  expect([sampler.committed(identity), seen()]).toEqual([true, ['first_text_received_to_dom 90-110']])
  now = 120
  sampler.paintOpportunity(identity)
  expect(seen()).toEqual([
    'dom_to_paint_opportunity 110-120',
    'first_text_received_to_paint_opportunity 90-120',
    'command_to_paint_opportunity 50-120',
  ])
  expect(sampler.pending(identity)).toBe(false)
})

test('answers that nobody has seen for long are forgotten, and the oldest of too many', () => {
  const sampler = createFirstTextLatencySampler()
  let now = 0
  sampler.configure({ now: () => now, record() {} })
  const answers = Array.from({ length: 65 }, (_, index) => ({ conversationId: 'talk', runId: String(index) }))
  for (const answer of answers) sampler.received(answer, now)
  expect(answers.map(sampler.pending).indexOf(true)).toBe(1)
  now = 300_001
  expect(answers.some(sampler.pending)).toBe(false)
  const tooLong = { conversationId: 'x'.repeat(257), runId: 'run' }
  sampler.received(tooLong, now)
  expect(sampler.pending(tooLong)).toBe(false)
})

test('the profiler measures only while it is on, which outlives the page', () => {
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  }
  let reportTask = (_duration: number) => {}
  const disconnect = vi.fn()
  vi.stubGlobal(
    'PerformanceObserver',
    class {
      constructor(report: (list: object) => void) {
        reportTask = (duration) => report({ getEntries: () => [{ duration }] })
      }
      observe() {}
      disconnect = disconnect
    },
  )
  const profiler = createRendererProfiler(storage)
  expect(profiler.isEnabled()).toBe(true)
  profiler.setEnabled(false)
  profiler.reset()
  profiler.markCounter('drawn')
  profiler.startTiming('draw')()
  expect(profiler.getSummary()).toMatchObject({ enabled: false, metricCount: 0, recentEventCount: 0 })

  profiler.setEnabled(true)
  reportTask(49.0004)
  profiler.recordTiming('draw', 50, { rows: 3 })
  profiler.setGauge('rows of ann', 3)
  profiler.setGauge('rows', Infinity)
  const stop = profiler.startTiming('draw', { rows: 1, from: 'a' })
  vi.advanceTimersByTime(60)
  stop({ rows: 2 })
  const { recentEvents, gauges } = profiler.buildSnapshot()
  expect(recentEvents.map(({ name, data }) => [name, data])).toEqual([
    ['profiler.enabled', undefined],
    ['runtime.longtask', { durationMs: 49 }],
    ['timing.slow', { metric: 'draw', durationMs: 50, rows: 3 }],
    ['timing.slow', { metric: 'draw', durationMs: 60, rows: 2, from: 'a' }],
  ])
  expect(gauges).toEqual({ 'rows of ann': 3 })
  const shown = profiler.buildPublicSnapshot()
  expect([shown.gauges, shown.recentEvents[2]]).toEqual([{}, { at: expect.any(Number), name: 'timing.slow' }])
  expect(shown.timings.draw).toMatchObject({ count: 2, totalMs: 110, avgMs: 55, minMs: 50, maxMs: 60 })

  const next = createRendererProfiler(storage)
  expect(next.buildSnapshot().recentEvents).toMatchObject([{ name: 'profiler.enabled.initial' }])
  for (const each of [profiler, next]) each.setEnabled(false)
  expect([disconnect.mock.calls.length, vi.getTimerCount()]).toEqual([3, 0])
  expect(createRendererProfiler(storage).isEnabled()).toBe(false)
})
