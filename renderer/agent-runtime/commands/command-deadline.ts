/*
 * Runs an operation against a time limit and its caller's cancellation, and settles with whichever
 * comes first. The timer and the caller's cancellation go through one stop function, which cancels
 * the operation's own token and rejects a promise raced against the operation. Failures of the
 * race leave as application errors, and the timer and the listener are released once the race is
 * over.
 */
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import { toConversationApplicationError } from '../../conversation/domain/runtime-failure.ts'
import { type Cancellation, CancellationToken } from '../../shell/support/cancellation-token.ts'
import type { CommandExecutionContext, CommandScheduler } from './conversation-command.ts'

export interface CommandDeadlineOptions<Result> {
  timeoutMs: number
  cancellation: Cancellation
  scheduler: CommandScheduler
  /** For a failure that says nothing of itself. */
  fallbackMessage: string
  /** Takes a result for which nobody waits any more. */
  discard?: (late: Result) => void
}

/** Waits for an operation until its time is over or the caller gives up. The operation is told, but not waited for. */
export async function runWithCommandDeadline<Result>(
  operation: (context: CommandExecutionContext) => Promise<Result>,
  { timeoutMs, cancellation, scheduler, fallbackMessage, discard = () => {} }: CommandDeadlineOptions<Result>,
): Promise<Result> {
  if (cancellation.cancelled) throw cancelled()
  const token = new CancellationToken()
  const stopped = Promise.withResolvers<never>()
  const stop = (error: ConversationApplicationError) => {
    token.cancel()
    stopped.reject(error)
  }
  const stopListening = cancellation.subscribe(() => stop(cancelled()))
  const timer = scheduler.schedule(timeoutMs, () => {
    stop(new ConversationApplicationError('timeout', 'Operation timed out', { retryable: true }))
  })
  // The async wrapper turns a synchronous throw of the operation into a rejection, so that the
  // catch and finally below still run.
  const running = (async () => operation(commandDeadline(timeoutMs, token, scheduler)))()
  try {
    return await Promise.race([running, stopped.promise])
  } catch (error) {
    // After a timeout or cancellation the operation may still finish: a late result goes to
    // discard, and the empty handler keeps a late rejection from being reported as unhandled.
    void running.then(discard, () => {})
    throw toConversationApplicationError(error, fallbackMessage)
  } finally {
    timer.cancel()
    stopListening()
  }
}

export const systemScheduler: CommandScheduler = {
  now: () => Date.now(),
  schedule(delayMs, callback) {
    const timer = setTimeout(callback, delayMs)
    return { cancel: () => clearTimeout(timer) }
  },
}

function commandDeadline(
  timeoutMs: number,
  cancellation: Cancellation,
  clock: Pick<CommandScheduler, 'now'>,
): CommandExecutionContext {
  // With the clock at 1000 and a timeoutMs of 30000, deadlineAt is 31000.
  return { deadlineAt: clock.now() + timeoutMs, cancellation }
}

function cancelled(): ConversationApplicationError {
  return new ConversationApplicationError('cancelled', 'Operation was cancelled')
}
