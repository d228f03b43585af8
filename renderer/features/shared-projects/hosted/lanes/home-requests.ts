import { abortableRead, throwIfReadAborted } from '../../../../shell/support/abortable-read.ts'
import type { ProductOperation, ProductRequests, ProductResult } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'

/**
 * Requests that count only as long as this device may see the project: before they are sent, and when the answer comes.
 * Many screens share the connection, so a signal ends the waiting and never the request, which would take it along.
 */
export function guardRequests(requests: ProductRequests, ensureCurrent: () => void): ProductRequests {
  return {
    async request(operation, { signal, timeoutMs } = {}) {
      ensureCurrent()
      throwIfReadAborted(signal)
      const result = await abortableRead(requests.request(operation, { timeoutMs }), signal)
      ensureCurrent()
      return result
    },
  }
}

type ResultCase = ProductResult['case']
export type ResultValue<Case extends ResultCase> = Extract<ProductResult, { case: Case }>['value']

/** Accepts only the answer that proves to belong to the question. */
export async function requestResult<Case extends ResultCase>(
  requests: ProductRequests,
  operation: ProductOperation,
  expected: Case,
  belongs: (value: ResultValue<Case>) => boolean,
  defect: string,
  signal?: AbortSignal,
): Promise<ResultValue<Case>> {
  const result = await requests.request(operation, { signal })
  const value = result.value as ResultValue<Case>
  if (result.case !== expected || !belongs(value)) throw new SharedProjectError(FAILURE.invalid, defect)
  return value
}
