import { v5 } from 'uuid'

/** Whoever builds a command or registers what it made derives its id from this namespace. It must never change. */
const COMMAND_NAMESPACE = '6c1d7f52-0b3e-5a94-8e27-93f4d2ab7c60'

/**
 * The id of a command follows from its idempotency key alone, so that a command that is built anew, after a lost answer
 * or by a later version, names the same deed. `operation` is the command's method in snake case.
 */
export function commandId(tenantId: string, operation: string, idempotencyKey: string): string {
  return v5(`${tenantId}:${operation}:${idempotencyKey}`, COMMAND_NAMESPACE)
}
