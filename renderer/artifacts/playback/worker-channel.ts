/*
 * Puts numbered questions to a worker and matches the reply with the one call that is pending. An
 * ordinary answer or a refusal that isn't fatal settles just that call. A fatal refusal, a wrong
 * number, a worker error, the deadline and the abort of the signal go through close, which rejects
 * the pending call and terminates the worker for good.
 */
import { ArtifactFailure, artifactFailureText } from '../model/artifact-failure.ts'

/** Asks a worker one thing at a time. Any trouble ends the worker, which is also the only way to stop it. */
export interface PlaybackWorkerChannel {
  /** What is transferred is of no more use here. */
  call(command: unknown, transfer?: Transferable[]): Promise<unknown>
  close(error?: Error): void
}

export type PlaybackReply =
  | { id: number; ok: true; value: unknown }
  /** After a fatal failure the worker can't do anything more. */
  | { id: number; ok?: false; message?: string; code?: string; fatal: boolean }

/** What the worker has refused to do. */
export class PlaybackRefusal extends Error {
  override readonly name = 'PlaybackRefusal'
  readonly code: string | undefined

  constructor({ message, code }: { message?: string; code?: string }) {
    // An empty message is replaced as well, not only a missing one.
    super(message || artifactFailureText('playbackFailed'))
    this.code = code
  }
}

const MAX_CALL_MS = 30_000

interface PendingCall extends PromiseWithResolvers<unknown> {
  id: number
  deadline: ReturnType<typeof setTimeout>
}

export function createPlaybackWorkerChannel(worker: Worker, signal: AbortSignal): PlaybackWorkerChannel {
  let isClosed = false
  let pending: PendingCall | undefined
  let lastId = 0

  function takePending(): PendingCall | undefined {
    const call = pending
    pending = undefined
    // A deadline left running would close the channel during some later call.
    clearTimeout(call?.deadline)
    return call
  }

  function close(error: Error = new ArtifactFailure('playbackClosed')): void {
    if (isClosed) return
    // Set first, so the pending call gets the error of the first close and later ones change
    // nothing.
    isClosed = true
    takePending()?.reject(error)
    signal.removeEventListener('abort', abort)
    worker.onmessage = worker.onerror = worker.onmessageerror = null
    worker.terminate()
  }

  function abort(): void {
    close(new DOMException(artifactFailureText('playbackCanceled'), 'AbortError'))
  }

  worker.onmessage = ({ data: reply }: MessageEvent<PlaybackReply>) => {
    // With nothing pending the right side is undefined, so a reply nobody asked for closes the
    // channel too.
    if (reply.id !== pending?.id) return close(new ArtifactFailure('playbackMismatch'))
    if (reply.ok) return takePending()?.resolve(reply.value)
    const refusal = new PlaybackRefusal(reply)
    if (reply.fatal) close(refusal)
    else takePending()?.reject(refusal)
  }
  worker.onerror = (event) => close(new ArtifactFailure('playbackCrashed', { cause: event }))
  worker.onmessageerror = () => close(new ArtifactFailure('playbackTransfer'))
  signal.addEventListener('abort', abort, { once: true })
  // A signal that is already aborted sends no event any more.
  if (signal.aborted) abort()

  return {
    async call(command, transfer = []) {
      if (isClosed) throw new ArtifactFailure('playbackClosed')
      if (pending) throw new ArtifactFailure('playbackBusy')
      lastId += 1
      const deadline = setTimeout(() => close(new ArtifactFailure('playbackTimeout')), MAX_CALL_MS)
      const call: PendingCall = { ...Promise.withResolvers<unknown>(), id: lastId, deadline }
      // Has to be set before the message is posted, so that close finds the call and rejects it
      // when postMessage throws.
      pending = call
      try {
        worker.postMessage({ id: call.id, command }, transfer)
      } catch (error) {
        close(error instanceof Error ? error : new Error(String(error)))
      }
      return call.promise
    },
    close,
  }
}
