import type { AnswerOf, PayloadOf } from '@quillstead/types/desktop-commands'
import type { ProductReadCommands } from '@quillstead/types/desktop-commands/agent'
import { throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import type { InvokeCommand } from './device-commands.ts'

/** Those that can be named, and so be ended. */
export type ReadCommand = Exclude<keyof ProductReadCommands, 'agent_runtime_product_cancel_read'>

/** Reads through the shell until the signal aborts, of which the shell is told. Such a read fails with its reason. */
export async function cancellableRead<Name extends ReadCommand>(
  invoke: InvokeCommand,
  command: Name,
  payload: PayloadOf<Name>[0],
  signal?: AbortSignal,
): Promise<AnswerOf<Name>> {
  throwIfReadAborted(signal)
  const readRequestId = crypto.randomUUID()
  const answer = invoke(command, ...([{ ...payload, readRequestId }] as unknown as PayloadOf<Name>))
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
