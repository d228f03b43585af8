import { isJsonObject } from '@quillstead/types/json-object'
import { AgentRuntimeHttpError, type ProductStreamErrorDetails } from '../port/errors.ts'

/** Fails with what the service says, unless the reply is a good one. `label` names the request in the log. */
export async function throwRuntimeHttpError(response: Response, label: string): Promise<void> {
  if (!response.ok) throw httpErrorFrom(response, await readErrorBody(response), `${label} 请求失败`)
}

/** `failure` is told when the service gives no reason. */
export function httpErrorFrom({ status }: Response, body: unknown, failure: string): AgentRuntimeHttpError {
  return new AgentRuntimeHttpError(runtimeErrorMessage(body, `${failure}: ${status}`), status, body)
}

/** An object without members, when nobody can read it. */
export async function readErrorBody(response: Response): Promise<unknown> {
  try {
    return await response.json()
  } catch {
    return {}
  }
}

export function runtimeErrorMessage(body: unknown, fallback: string): string {
  if (typeof body !== 'object' || body === null) return fallback
  const { message, detail } = body as { message?: unknown; detail?: unknown }
  const offered = [message, detail, isJsonObject(detail) ? detail.message : undefined]
  return offered.find((text) => typeof text === 'string') ?? fallback
}

/** The body of a refused stream that says from where to go on. */
export function cursorErrorEnvelope(body: unknown): ProductStreamErrorDetails | undefined {
  if (!isJsonObject(body)) return undefined
  const { code, schema_version, category, message, correlation_id, retryable } = body
  const isRecovery = code === 'cursor_compacted' || code === 'cursor_epoch_stale'
  const texts = [schema_version, category, message, correlation_id]
  const isWhole = isRecovery && texts.every((text) => typeof text === 'string') && typeof retryable === 'boolean'
  return isWhole ? (body as unknown as ProductStreamErrorDetails) : undefined
}
