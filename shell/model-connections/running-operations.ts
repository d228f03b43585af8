/**
 * The changes that are under way in this process. Their ledger looks like that of interrupted ones, so whoever finishes
 * those has to ask here first. All services share it: one may be built while another still works.
 */
const running = new Map<string, Promise<unknown>>()

export function runOperation<Outcome>(operationId: string, work: () => Promise<Outcome>): Promise<Outcome> {
  const outcome = work().finally(() => running.delete(operationId))
  running.set(operationId, outcome)
  return outcome
}

export function runningOperation(operationId: string): Promise<unknown> | undefined {
  return running.get(operationId)
}
