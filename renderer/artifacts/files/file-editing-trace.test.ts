/*
 * Checks what the editing trace logs, what it withholds, and how save errors are sorted into
 * conflict, retry or stop. Log calls are captured in one list, so the tests can compare names,
 * levels, fields and order together. A step must hand on its result or its very error object,
 * whatever happens to the log.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { createFileEditingTrace, errorLogFields } from './file-editing-trace.ts'
import { classifySaveFailure, QuillsteadArtifactSaveConflictError } from './save-failure.ts'

afterEach(() => void vi.restoreAllMocks())

function listen() {
  // The spies take effect only if the trace gets this same logger object when it asks for the name
  // itself.
  const logger = getLogger('FileEditing')
  const events: unknown[] = []
  for (const level of ['info', 'warn'] as const) {
    vi.spyOn(logger, level).mockImplementation((name, fields) => void events.push([level, name, fields]))
  }
  return events
}

test('tells how each step went, and passes on what came of it', async () => {
  const events = listen()
  const trace = createFileEditingTrace({ a: 1, b: 1 }).child({ b: 2 }).child({ c: 3 })
  // Later fields win: b ends as 2 from the child, and the summary's stage 'wrong' is overwritten
  // by 'open', because the step spreads its own stage and time last.
  expect(
    await trace.step(
      'open',
      async () => 'done',
      { d: 4 },
      (result) => ({ result, stage: 'wrong' }),
    ),
  ).toBe('done')
  const base = { a: 1, b: 2, c: 3 }
  expect(events).toEqual([
    ['info', 'stage.started', { ...base, d: 4, stage: 'open' }],
    ['info', 'stage.succeeded', { ...base, d: 4, result: 'done', stage: 'open', elapsedMs: expect.any(Number) }],
  ])

  const given = new DOMException('left', 'AbortError')
  await expect(trace.step('save', () => Promise.reject(given))).rejects.toBe(given)
  const failure = Object.assign(new Error('C:/secret.txt'), { code: 'disk_full' })
  await expect(trace.step('save', () => Promise.reject(failure))).rejects.toBe(failure)
  // Skips the two events of 'open' and the start of the first save, so index 3 is its end. An
  // abort counts as cancelled at info level, other errors as failed at warn.
  expect(events.slice(3)).toMatchObject([
    ['info', 'stage.cancelled', {}],
    ['info', 'stage.started', {}],
    ['warn', 'stage.failed', { code: 'disk_full' }],
  ])
  expect(JSON.stringify(events)).not.toContain('secret')
})

test('works on when nothing can be logged', async () => {
  vi.spyOn(getLogger('FileEditing'), 'info').mockImplementation(() => {
    throw new Error('no log')
  })
  expect(await createFileEditingTrace().step('open', async () => 1)).toBe(1)
})

test('logs codes alone of an error', () => {
  // The category 'a b' and the code 'two words' contain spaces, so neither passes as a token. The
  // category is dropped, and the code falls back to the one in details.
  const details = { code: 'resource_revision_conflict', category: 'a b', retryable: true, correlation_id: 'x:1' }
  expect(errorLogFields({ name: 'E', code: 'two words', status: 409, details })).toEqual({
    errorName: 'E',
    code: 'resource_revision_conflict',
    status: 409,
    retryable: true,
    correlationId: 'x:1',
  })
  // One character over the limit of 160, so the code is left out altogether, not shortened.
  expect(errorLogFields({ code: 'x'.repeat(161) })).toEqual({})
  expect(errorLogFields('text')).toEqual({})
})

test.each([
  ['another version', new QuillsteadArtifactSaveConflictError('changed', { cause: new Error('a') }), 'conflict'],
  ['a conflict of the service', { status: 409 }, 'conflict'],
  ['a file that is gone', { status: 404 }, 'conflict'],
  ['another program', { code: 'WORKSPACE_FILE_CONFLICT', message: 'changed' }, 'conflict'],
  ['a lost connection', new TypeError('Failed to fetch'), 'retry'],
  ['a full disk', { code: 'ENOSPC', message: 'ENOSPC: no space left on device, write' }, 'retry'],
  ['a file of somebody else', new Error("EACCES: permission denied, open '/etc/a'"), 'stop'],
  ['a refusal', { status: 422, message: 'too long' }, 'stop'],
  ['nothing', undefined, 'stop'],
])('tells what follows from %s', (_name, error, disposition) => {
  // The message must not be empty or begin with a system code and colon, as 'ENOSPC:' does in the
  // full disk case.
  expect(classifySaveFailure(error)).toMatchObject({ disposition, message: expect.stringMatching(/^(?!E[A-Z]+:)./) })
})
