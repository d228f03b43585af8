import { describe, expect, it, vi } from 'vitest'
import { resolveStartupTraceId, startupTraceEvent, traceStartupMilestone } from './startup-trace.ts'
import { logTimingEvent, sanitizeTimingExtras, timed } from './timing.ts'

const TRACE_ID = '6f1c1d3e-8a55-4b0e-9c1f-0a2b3c4d5e6f'
const silent = { info: vi.fn(), warn: vi.fn() }

describe('timing events', () => {
  it.each(['Startup', 'two words', '', '-x', 'a'.repeat(121)])('call the name "%s" invalid', (name) => {
    expect(logTimingEvent(name, 1, {}, silent).name).toBe('invalid')
  })

  it('let only short words, numbers and flags of known keys through', () => {
    const extras = { phase: ' domains ', pid: 7, failed: false, attempts: NaN, port: undefined, mode: null }
    const unsafe = { reason: '/home/ada', lockOwner: 'a'.repeat(81), schema: 'mine' }
    expect(sanitizeTimingExtras({ ...extras, ...unsafe })).toEqual({
      phase: 'domains',
      pid: 7,
      failed: false,
      attempts: 'NaN',
    })
  })

  it('warn about a failure and pass it on', async () => {
    const logger = { info: vi.fn(), warn: vi.fn() }
    const failure = new Error('no engine')
    const options = { logger, extras: { phase: 'load' } }
    await expect(timed('engine.load', () => Promise.reject(failure), options)).rejects.toBe(failure)
    expect(logger.warn).toHaveBeenCalledWith(
      '[desktop:timing]',
      expect.objectContaining({ name: 'engine.load', status: 'fail', phase: 'load' }),
    )
    expect(logger.info).not.toHaveBeenCalled()
  })
})

describe('the start-up trace', () => {
  it('goes on under a canonical id and replaces any other', () => {
    expect(resolveStartupTraceId({ QUILLSTEAD_STARTUP_TRACE_ID: ` ${TRACE_ID.toUpperCase()} ` })).toBe(TRACE_ID)
    expect(resolveStartupTraceId({ QUILLSTEAD_STARTUP_TRACE_ID: 'trace-1' })).toMatch(/^[0-9a-f-]{36}$/)
  })

  const milestone = {
    startupTraceId: TRACE_ID,
    component: 'desktop-main',
    generation: 1,
    state: 'starting',
    startedAtMs: 1000,
    blocking: true,
  }

  it('refuses impossible milestones and cuts long details', () => {
    expect(() => startupTraceEvent({ ...milestone, startupTraceId: 'x' })).toThrow(TypeError)
    expect(() => startupTraceEvent({ ...milestone, generation: 0 })).toThrow('positive generation')
    expect(() => startupTraceEvent(milestone, 999)).toThrow('valid start time')
    const event = startupTraceEvent({ ...milestone, detail: 'x'.repeat(2500) }, 1250)
    expect(event).toMatchObject({ durationMs: 250, reasonCode: null })
    expect(event.detail).toHaveLength(2000)
  })

  it('survives a clock that was set back', () => {
    const event = traceStartupMilestone(silent, { ...milestone, startedAtMs: Date.now() + 3_600_000 })
    expect(event.durationMs).toBe(0)
  })
})
