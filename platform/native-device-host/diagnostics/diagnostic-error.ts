import { readMember } from '@quillstead/types/untested-values'
import type { DiagnosticErrorFields } from './diagnostic-event.ts'

/** What a record may tell about any thrown value. The message stays out: it may quote paths, texts or keys. */
export function diagnosticError(error: unknown): DiagnosticErrorFields {
  return {
    errorName: textMember(error, 'name') ?? 'Error',
    code: textMember(error, 'code'),
    runtimeCode: textMember(error, 'runtimeCode'),
    retryable: readMember(error, 'retryable') === true,
    correlationId: textMember(error, 'correlationId'),
    origin: originOf(textMember(error, 'stack')),
  }
}

function originOf(stack: string | null): string | null {
  return stack?.match(/\n\s+at .*?([\w.-]+:\d+):\d+\)?/)?.[1] ?? null
}

function textMember(value: unknown, key: string): string | null {
  const found = readMember(value, key)
  return typeof found === 'string' && found !== '' ? found : null
}
