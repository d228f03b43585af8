/*
 * Builds the error results that dispatch returns in place of throwing, and recognises them again
 * by their code.
 */
import type { CommandErrorResult } from '@quillstead/types/desktop-bridge'

export type { CommandErrorResult }

/** What a family of commands answers: taken with a result, or left to the next one. */
export interface HandledEnvelope {
  /**
   * When false, `value` is ignored and the next matching family is asked.
   */
  handled: boolean
  value?: unknown
}

const INVALID_PAYLOAD = 'INVALID_COMMAND_PAYLOAD'
const UNHANDLED = 'UNHANDLED_COMMAND'

export function createInvalidCommandPayloadResult(command: string, defects: readonly string[]): CommandErrorResult {
  return { error: { code: INVALID_PAYLOAD, message: `Invalid payload for ${command}: ${defects.join('; ')}` } }
}

export function createUnhandledCommandResult(command: string): CommandErrorResult {
  return { error: { code: UNHANDLED, message: `No command handler registered for ${command}` } }
}

export function isInvalidCommandPayloadResult(result: unknown): result is CommandErrorResult {
  return errorCode(result) === INVALID_PAYLOAD
}

export function isUnhandledCommandResult(result: unknown): result is CommandErrorResult {
  return errorCode(result) === UNHANDLED
}

/**
 * Any object with its own `handled` property counts, so a family whose plain result has such a
 * field must wrap it in an envelope.
 */
export function isHandledEnvelope(answer: unknown): answer is HandledEnvelope {
  return typeof answer === 'object' && answer !== null && Object.hasOwn(answer, 'handled')
}

/**
 * Accepts any answer: `null`, `undefined` and values without an `error` all give `undefined`,
 * which equals neither code.
 */
function errorCode(result: unknown): unknown {
  return (result as Partial<CommandErrorResult> | null | undefined)?.error?.code
}
