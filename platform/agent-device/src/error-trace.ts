/** What a log may tell of an unforeseen failure: not its message, which may quote what the user has written. */
export function errorTrace(error: unknown): object {
  if (!(error instanceof Error)) return { error: typeof error }
  const code = 'code' in error ? error.code : undefined
  const at = error.stack
    ?.split('\n')
    .filter((line) => line.startsWith('    at '))
    .slice(0, 6)
  return { error: error.name, code, at }
}
