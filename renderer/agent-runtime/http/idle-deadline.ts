/*
 * Collects a reply's body into one array while a timer, started anew at each sign of progress,
 * aborts the linked signal after too long a silence. Each wait also watches that signal, so a step
 * that ignores it can't hold up the caller.
 */
import { abortableRead } from '../../shell/support/abortable-read.ts'
import { AgentRuntimeDataTransferIdleError } from '../port/errors.ts'
import { linkAbortSignal } from './host-lifecycle.ts'

export interface AccessedResponse<Access> {
  response: Response
  /** What entitled to it. */
  access: Access
}

/** Reads a whole reply, however long it takes, as long as it goes on. */
export async function readWithIdleDeadline<Access>(
  start: (signal: AbortSignal) => Promise<AccessedResponse<Access>>,
  check: (response: Response) => Promise<void>,
  signal: AbortSignal = new AbortController().signal,
  idleMs = 30_000,
): Promise<{ bytes: Uint8Array<ArrayBuffer>; access: Access }> {
  const link = linkAbortSignal(signal)
  let timer: ReturnType<typeof setTimeout> | undefined
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined
  const progress = () => {
    clearTimeout(timer)
    timer = setTimeout(() => link.abort(new AgentRuntimeDataTransferIdleError()), idleMs)
  }
  try {
    progress()
    const { response, access } = await abortableRead(start(link.signal), link.signal)
    // The check and the wait for the first chunk share this new period.
    progress()
    await abortableRead(check(response), link.signal)
    reader = response.body?.getReader()
    const chunks: Uint8Array<ArrayBufferLike>[] = []
    while (reader) {
      const { value, done } = await abortableRead(reader.read(), link.signal)
      if (done) break
      // Empty chunks don't count as progress, so a stream of them still meets the deadline.
      if (!value.length) continue
      progress()
      chunks.push(value)
    }
    return { bytes: joinBytes(chunks), access }
  } finally {
    clearTimeout(timer)
    link.dispose()
    // Must come before `releaseLock`, after which the reader can't cancel any more.
    reader?.cancel().catch(() => {})
    reader?.releaseLock()
  }
}

function joinBytes(chunks: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  // Chunks of 3 and 5 bytes make 8, placed at offsets 0 and 3.
  const bytes = new Uint8Array(chunks.reduce((length, chunk) => length + chunk.length, 0))
  let offset = 0
  for (const chunk of chunks) {
    bytes.set(chunk, offset)
    offset += chunk.length
  }
  return bytes
}
