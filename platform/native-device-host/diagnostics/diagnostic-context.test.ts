/*
 * Checks that a diagnostic step leaves the outcome of its work untouched while it records a start
 * and an end, and that a context reaches the work and ends with it.
 */
import { expect, test } from 'vitest'
import { currentDiagnosticContext, diagnosticStep, withDiagnosticContext } from './diagnostic-context.ts'
import type { DiagnosticEvent } from './diagnostic-event.ts'

test('a step answers the result and tells how it went', async () => {
  const events: DiagnosticEvent[] = []
  const result = { value: 1 }
  // Yields null if the context were lost on the way, so the identity check below covers that too.
  const work = async () => (currentDiagnosticContext().traceId === 'trace' ? result : null)
  const step = withDiagnosticContext({ traceId: 'trace' }, () =>
    diagnosticStep('app_lifecycle', 'domains', work, (event) => events.push(event)),
  )
  expect(await step).toBe(result)
  expect(events.map(({ stage, phase }) => [stage, phase])).toEqual([
    ['domains', 'started'],
    ['domains', 'ready'],
  ])
  expect(currentDiagnosticContext()).toEqual({})
})

test.each([new Error('refused'), 'a bare text', null])('a step fails with the very same value: %s', async (thrown) => {
  const events: DiagnosticEvent[] = []
  // Throws before any promise exists; the step must still reject.
  const failing = () => {
    throw thrown
  }
  const step = diagnosticStep('ipc_command', 'any', failing, (event) => events.push(event))
  // The array tells a rejection with null from a step that resolved to null.
  await expect(step.catch((error: unknown) => [error])).resolves.toEqual([thrown])
  expect(events.at(-1)).toMatchObject({ phase: 'failed', errorName: 'Error' })
})
