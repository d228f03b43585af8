import { ref } from 'vue'
import {
  observeDuration,
  roundMilliseconds,
  summarizeTiming,
  type TimingStatistic,
  type TimingSummary,
} from './timing-statistics.ts'

/**
 * Counts and times the page's work unless somebody has switched it off, which the page remembers. Long tasks and the
 * size of the heap are watched all the while. Switched off, every call costs next to nothing.
 */
export interface RendererProfiler {
  /** Reactive. */
  isEnabled(): boolean
  setEnabled(value: boolean): void
  reset(): void

  markCounter(name: string, by?: number): void
  setGauge(name: string, value: number): void
  recordEvent(name: string, data?: ProfilerData): void
  recordTiming(name: string, durationMs: number, data?: ProfilerData): void
  /** Answers how to stop, which may add to the data. */
  startTiming(name: string, data?: ProfilerData): (data?: ProfilerData) => void

  getSummary(): RendererProfilerSummary
  buildSnapshot(): RendererProfilerSnapshot
  /** May leave the computer. */
  buildPublicSnapshot(): RendererProfilerPublicSnapshot
}

export type ProfilerData = Readonly<Record<string, unknown>>

export interface RendererProfilerSummary {
  enabled: boolean
  uptimeMs: number
  recentEventCount: number
  metricCount: number
  longTaskCount: number
  queueFlushCount: number
}

export interface RendererProfilerSnapshot {
  version: '1.0.0'
  /** Milliseconds since the epoch, as all times here. */
  capturedAt: number
  sessionStartedAt: number
  uptimeMs: number
  enabled: boolean
  counters: Record<string, number>
  gauges: Record<string, number>
  timings: Record<string, Omit<TimingSummary, 'p99Ms'> & { avgMs: number }>
  recentEvents: ProfilerEvent[]
}

export interface RendererProfilerPublicSnapshot extends Omit<RendererProfilerSnapshot, 'recentEvents'> {
  recentEvents: Pick<ProfilerEvent, 'at' | 'name'>[]
  privacy: 'content_free_metric_names_only'
}

export interface ProfilerEvent {
  at: number
  name: string
  data?: ProfilerData
}

const MAX_EVENTS = 200
const SLOW_TIMING_MS = 50
const HEAP_INTERVAL_MS = 60_000
const PREFERENCE_KEY = 'quillstead-renderer-profiler'

let instance: RendererProfiler | undefined

/** The page's one profiler. It begins where it is first asked for, as the last page has left it. */
export const rendererProfiler = {
  getInstance: (): RendererProfiler => (instance ??= createRendererProfiler(localStorage)),
}

export function createRendererProfiler(storage: Pick<Storage, 'getItem' | 'setItem'>): RendererProfiler {
  const enabled = ref(storage.getItem(PREFERENCE_KEY) !== 'false')
  const counters = new Map<string, number>()
  const gauges = new Map<string, number>()
  const timings = new Map<string, TimingStatistic>()
  let recentEvents: ProfilerEvent[] = []
  let sessionStartedAt = Date.now()
  let stopRuntimeSampling = () => {}

  function markCounter(name: string, by = 1) {
    if (enabled.value) counters.set(nameOf(name), (counters.get(nameOf(name)) ?? 0) + by)
  }

  function setGauge(name: string, value: number) {
    if (enabled.value && Number.isFinite(value)) gauges.set(nameOf(name), roundMilliseconds(value))
  }

  function recordEvent(name: string, data?: ProfilerData) {
    if (!enabled.value) return
    recentEvents.push({ at: Date.now(), name: nameOf(name), ...(data && { data }) })
    if (recentEvents.length > MAX_EVENTS) recentEvents.shift()
  }

  function recordTiming(name: string, duration: number, data?: ProfilerData) {
    if (!enabled.value || !Number.isFinite(duration) || duration < 0) return
    const durationMs = roundMilliseconds(duration)
    observeDuration(timings, nameOf(name), durationMs)
    if (durationMs >= SLOW_TIMING_MS) recordEvent('timing.slow', { metric: nameOf(name), durationMs, ...data })
  }

  function startTiming(name: string, data?: ProfilerData) {
    if (!enabled.value) return ignore
    const startedAt = performance.now()
    return (more?: ProfilerData) => recordTiming(name, performance.now() - startedAt, { ...data, ...more })
  }

  function startRuntimeSampling() {
    const stopLongTaskObserver = observeLongTasks((duration) => {
      const durationMs = roundMilliseconds(duration)
      markCounter('runtime.longtask.count')
      recordTiming('runtime.longtask.duration', durationMs)
      recordEvent('runtime.longtask', { durationMs })
    })
    const stopMemorySampler = sampleHeap(setGauge)
    stopRuntimeSampling = () => {
      stopLongTaskObserver()
      stopMemorySampler()
    }
  }

  function setEnabled(value: boolean) {
    if (value === enabled.value) return
    // Only one of the two events meets an enabled profiler.
    recordEvent('profiler.disabled')
    enabled.value = value
    recordEvent('profiler.enabled')
    if (value) startRuntimeSampling()
    else stopRuntimeSampling()
    storage.setItem(PREFERENCE_KEY, String(value))
  }

  const uptimeMs = () => Math.max(0, Date.now() - sessionStartedAt)

  function buildSnapshot(): RendererProfilerSnapshot {
    return {
      version: '1.0.0',
      capturedAt: Date.now(),
      sessionStartedAt,
      uptimeMs: uptimeMs(),
      enabled: enabled.value,
      counters: Object.fromEntries(counters),
      gauges: Object.fromEntries(gauges),
      timings: Object.fromEntries(
        [...timings].map(([name, statistic]) => {
          const { p99Ms: _, ...summary } = summarizeTiming(statistic)
          return [name, { ...summary, avgMs: roundMilliseconds(statistic.totalMs / statistic.count) }]
        }),
      ),
      recentEvents: [...recentEvents],
    }
  }

  if (enabled.value) {
    startRuntimeSampling()
    recordEvent('profiler.enabled.initial')
  }

  return {
    isEnabled: () => enabled.value,
    setEnabled,
    reset() {
      sessionStartedAt = Date.now()
      for (const measured of [counters, gauges, timings]) measured.clear()
      recentEvents = []
      recordEvent('profiler.reset')
    },
    markCounter,
    setGauge,
    recordEvent,
    recordTiming,
    startTiming,
    getSummary: () => ({
      enabled: enabled.value,
      uptimeMs: uptimeMs(),
      recentEventCount: recentEvents.length,
      metricCount: timings.size,
      longTaskCount: counters.get('runtime.longtask.count') ?? 0,
      queueFlushCount: counters.get('timeline.flush.session.count') ?? 0,
    }),
    buildSnapshot,
    buildPublicSnapshot() {
      const snapshot = buildSnapshot()
      return {
        ...snapshot,
        counters: publicMembers(snapshot.counters),
        gauges: publicMembers(snapshot.gauges),
        timings: publicMembers(snapshot.timings),
        recentEvents: snapshot.recentEvents.filter(({ name }) => isPublic(name)).map(({ at, name }) => ({ at, name })),
        privacy: 'content_free_metric_names_only',
      }
    },
  }
}

const ignore = () => {}
const nameOf = (name: string) => name.trim().slice(0, 96)
const isPublic = (name: string) => /^[\w.]+$/.test(name)

function publicMembers<Value>(members: Record<string, Value>): Record<string, Value> {
  return Object.fromEntries(Object.entries(members).filter(([name]) => isPublic(name)))
}

/** Tasks that kept the page from drawing. Not every engine reports them. */
function observeLongTasks(report: (durationMs: number) => void): () => void {
  try {
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) report(duration)
    })
    observer.observe({ type: 'longtask' })
    return () => observer.disconnect()
  } catch {
    return ignore
  }
}

function sampleHeap(setGauge: (name: string, value: number) => void): () => void {
  function sample() {
    const { memory } = performance as Performance & { memory?: HeapFigures }
    if (!memory) return
    setGauge('runtime.memory.usedJsHeapMb', memory.usedJSHeapSize / 1024 / 1024)
    setGauge('runtime.memory.totalJsHeapMb', memory.totalJSHeapSize / 1024 / 1024)
    setGauge('runtime.memory.jsHeapLimitMb', memory.jsHeapSizeLimit / 1024 / 1024)
  }
  sample()
  const timer = setInterval(sample, HEAP_INTERVAL_MS)
  return () => clearInterval(timer)
}

/** In bytes. Only some engines tell them. */
interface HeapFigures {
  usedJSHeapSize: number
  totalJSHeapSize: number
  jsHeapSizeLimit: number
}
