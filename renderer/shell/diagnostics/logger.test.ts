import { expect, test, vi } from 'vitest'
import { LOG_LEVELS, LoggerRegistry, type LogEntry } from './logger.ts'

function recordingRegistry(options = {}) {
  const entries: LogEntry[] = []
  const registry = new LoggerRegistry({ transports: [{ log: (entry) => entries.push(entry) }], ...options })
  return { registry, entries }
}

test('no secret reaches a log', () => {
  const { registry, entries } = recordingRegistry()
  const error = new Error('GET https://me:hunter2@host/?token=abc123 failed', { cause: new Error('password: hunter2') })
  registry.getLogger('Http').error('Authorization: Bearer abcdefgh.123', error, {
    headers: { Authorization: 'abc123' },
    session: [{ refresh_token: 'abc123' }, 'eyJhbGci.eyJzdWIi.c2ln'],
    tokens: 12,
  })
  expect(JSON.stringify(entries)).not.toMatch(/hunter2|abc123|abcdefgh|eyJ/)
  expect(entries[0]?.data).toMatchObject({ tokens: 12 })
})

test('logging never fails, whatever is logged and whatever a transport does', () => {
  const { registry, entries } = recordingRegistry()
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  registry.addTransport({
    log: () => {
      throw new Error('disk full')
    },
  })
  const reached = { log: vi.fn() }
  registry.addTransport(reached)
  const loop: Record<string, unknown> = { when: new Date(0), bytes: new Uint8Array(9) }
  loop.self = loop
  loop.broken = {
    get text() {
      throw new Error('revoked')
    },
  }
  registry.getLogger('Page').warn('odd', loop)
  expect(entries[0]?.data).toEqual({
    when: '1970-01-01T00:00:00.000Z',
    bytes: '[9 bytes]',
    self: '[Circular]',
    broken: '[Unreadable]',
  })
  expect(reached.log).toHaveBeenCalledOnce()
  expect(consoleError).toHaveBeenCalledWith('Transport error:', expect.any(Error))
  vi.restoreAllMocks()
})

test('levels, muted names and children', () => {
  const { registry, entries } = recordingRegistry({ muted: ['Noisy'] })
  registry.getLogger('Page').debug('dropped')
  registry.getLogger('Noisy').warn('dropped')
  registry.getLogger('Noisy').error('kept')
  registry.setLevel(LOG_LEVELS.debug)
  registry.getLogger('Noisy').debug('kept')
  registry.getLogger('Page').setTraceId('t1').child('Part').debug('kept')
  expect(entries.map(({ logger, message }) => `${logger} ${message}`)).toEqual([
    'Noisy kept',
    'Noisy kept',
    'Page.Part kept',
  ])
})
