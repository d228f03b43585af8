import { AsyncLocalStorage } from 'node:async_hooks'
import { diagnosticError } from './diagnostic-error.ts'
import type { DiagnosticContext, RecordDiagnostic } from './diagnostic-event.ts'

const contexts = new AsyncLocalStorage<DiagnosticContext>()

/** Everything recorded while `run` works, however deep, carries this context. Answers what `run` answers. */
export function withDiagnosticContext<Result>(context: DiagnosticContext, run: () => Result): Result {
  return contexts.run({ ...contexts.getStore(), ...context }, run)
}

export function currentDiagnosticContext(): DiagnosticContext {
  return contexts.getStore() ?? {}
}

/**
 * Runs one named step of a family of operations and tells `record`, when given, how it began and ended. Answers what
 * `run` answers and fails with its very error.
 */
export async function diagnosticStep<Result>(
  event: string,
  stage: string,
  run: () => Result | Promise<Result>,
  record: RecordDiagnostic = () => {},
): Promise<Result> {
  const startedAt = performance.now()
  const elapsedMs = () => Math.round(performance.now() - startedAt)
  record({ event, stage, phase: 'started' })
  try {
    const result = await run()
    record({ event, stage, phase: 'ready', elapsedMs: elapsedMs() })
    return result
  } catch (error) {
    record({ event, stage, phase: 'failed', elapsedMs: elapsedMs(), ...diagnosticError(error) })
    throw error
  }
}
