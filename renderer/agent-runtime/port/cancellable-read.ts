import { throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import type { InvokeCommand } from './device-commands.ts'

/** Reads through the shell until the signal aborts, of which the shell is told. Such a read fails with its reason. */
export async function cancellableRead<Answer>(
  invoke: InvokeCommand,
  command: string,
  payload: object,
  signal?: AbortSignal,
): Promise<Answer> {
  throwIfReadAborted(signal)
  const readRequestId = crypto.randomUUID()
  const answer = invoke<Answer>(command, { ...payload, readRequestId })
  if (!signal) return answer

  const cancelled = Promise.withResolvers<never>()
  function cancel() {
    cancelled.reject(signal!.reason ?? new DOMException('Read cancelled', 'AbortError'))
    // Whatever becomes of the read, nobody hears of it any more.
    invoke('agent_runtime_product_cancel_read', { readRequestId }).catch(() => {})
  }
  signal.addEventListener('abort', cancel, { once: true })
  try {
    return await Promise.race([answer, cancelled.promise])
  } finally {
    signal.removeEventListener('abort', cancel)
  }
}
