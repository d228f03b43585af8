import { expect, test } from 'vitest'
import { RunLivenessMonitor } from './run-liveness.ts'

test('tells once that a run has stalled, and when it goes on', () => {
  const monitor = new RunLivenessMonitor(100)
  expect(monitor.inspect(['a', 'b'], 0)).toEqual([])
  expect(monitor.observeProgress('b', 50)).toEqual({ gapMs: 50, recoveredFromStall: false })
  expect(monitor.inspect(['a', 'b'], 100)).toEqual([{ runId: 'a', stalledForMs: 100 }])
  expect(monitor.inspect(['a', 'b'], 140)).toEqual([])
  expect(monitor.observeProgress('a', 150)).toEqual({ gapMs: 150, recoveredFromStall: true })
  monitor.inspect(['b'], 160)
  expect(monitor.inspect(['a'], 400)).toEqual([])
})
