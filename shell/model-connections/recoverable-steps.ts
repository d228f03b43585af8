/** Carries out a step that may fail without harm: it is logged, and gives nothing. */
export type AttemptStep = <Result>(label: string, step: () => Promise<Result>) => Promise<Result | undefined>

export function createAttemptStep(logger: Pick<Console, 'warn'>): AttemptStep {
  return async (label, step) => {
    try {
      return await step()
    } catch (error) {
      const details = { label, errorCode: errorCodeOf(error) }
      logger.warn('[desktop-model-connections] recoverable cleanup failed', details)
      return undefined
    }
  }
}

export function errorCodeOf(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? error.code : undefined
  return typeof code === 'string' && code ? code : 'MODEL_CONNECTION_OPERATION_FAILED'
}
