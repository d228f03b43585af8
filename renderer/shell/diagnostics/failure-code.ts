/** What may be told of an error without telling any of its content. */
export interface RendererFailure {
  code: string
  /** Where it was thrown: a file of the page build, line and column. */
  checkpoint?: string
}

/** Never throws, whatever it is given. */
export function rendererFailureCode(error: unknown): RendererFailure {
  try {
    if (!(error instanceof Error)) return { code: UNKNOWN_FAILURE }
    const code = CODES.get(error.name) ?? UNKNOWN_FAILURE
    const stack: unknown = error.stack
    const checkpoint = typeof stack === 'string' && BUILD_POSITION.exec(stack.slice(0, 8192))?.[1]
    return checkpoint ? { code, checkpoint } : { code }
  } catch {
    return { code: UNKNOWN_FAILURE }
  }
}

const UNKNOWN_FAILURE = 'RENDERER_FAILURE'
const CODES: ReadonlyMap<string, string> = new Map([
  ['TypeError', 'RENDERER_TYPE_ERROR'],
  ['ReferenceError', 'RENDERER_REFERENCE_ERROR'],
  ['SyntaxError', 'RENDERER_SYNTAX_ERROR'],
  ['RangeError', 'RENDERER_RANGE_ERROR'],
  ['AggregateError', 'RENDERER_AGGREGATE_ERROR'],
  ['AbortError', 'RENDERER_ABORTED'],
])
const BUILD_POSITION = /\/assets\/([a-z][\w-]{0,55}-[\w-]{8,16}\.js:\d{1,7}:\d{1,7})(?!\d)/i
