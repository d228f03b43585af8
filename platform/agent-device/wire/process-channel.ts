import type { Socket } from 'node:net'
import { createInterface } from 'node:readline'

/**
 * Between the application and the device's process, whoever that works for: a line of JSON each way. The first one is
 * the token, and the device answers with a greeting. Then bootstraps go out, and receipts come back. It stays open for
 * as long as the application needs the process, so each side notices when the other has gone. The RPC library would
 * take longer to load than the first window may wait.
 */
export interface ProcessGreeting {
  /** Another one for each process. */
  runtimeInstanceId: string
}

export interface BootstrapReceipt {
  /** Stands for the key that seals the vault of model keys; null when the vault keeps nothing. */
  vaultFingerprint: string | null
}

/** Answers the next message, or nothing when the other side has gone, however it went. */
export function readMessages(socket: Socket): () => Promise<unknown> {
  const reader = createInterface({ input: socket })
  socket.once('close', () => reader.close())
  const lines = reader[Symbol.asyncIterator]()
  return async () => {
    const line = await lines.next().catch(() => null)
    return line === null || line.done ? undefined : (JSON.parse(line.value) as unknown)
  }
}
