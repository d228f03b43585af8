/*
 * Checks commands and queries, passes them to the owners under a deadline, and keeps track of
 * commands by id. A command moves from the map of those in flight to a bounded map of completed
 * ones, and both hold its fingerprint, so a repeat can be told from a conflict. A failed command
 * is in neither map and may be sent again. Reads keep no state here, but an open subscription
 * stays tied to its caller's cancellation.
 */
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import type { ConversationCommandId } from '../../conversation/domain/identifiers.ts'
import { type Cancellation, NEVER_CANCELLED } from '../../shell/support/cancellation-token.ts'
import { runWithCommandDeadline } from './command-deadline.ts'
import { commandFingerprint } from './command-fingerprint.ts'
import { validateConversationCommand, validateLoadQuery, validateSubscribeQuery } from './command-validation.ts'
import {
  type CommandScheduler,
  COMPLETED_COMMAND_MEMORY,
  type ConversationApplicationPort,
  type ConversationCommand,
  type ConversationCommandAck,
  type ConversationCommandPort,
  type ConversationEventObserver,
  type ConversationLoadQuery,
  type ConversationLoadResult,
  type ConversationReadPort,
  type ConversationSubscribeQuery,
  type ConversationSubscription,
} from './conversation-command.ts'

export interface ConversationCommandGatewayPorts {
  commands: ConversationCommandPort
  reads: ConversationReadPort
  scheduler: CommandScheduler
}

/**
 * Stands between the screens of a conversation and its owners: whatever passes is checked and has a deadline, and a
 * command that comes again isn't carried out again.
 */
export class ConversationCommandGateway implements ConversationApplicationPort {
  readonly #ports: ConversationCommandGatewayPorts
  /**
   * Holds a command from its start until it settles, whether it succeeds or fails.
   */
  readonly #inFlight = new Map<
    ConversationCommandId,
    { fingerprint: string; outcome: Promise<ConversationCommandAck> }
  >()
  /** The last ones to be carried out, in their order. */
  readonly #completed = new Map<ConversationCommandId, { fingerprint: string; ack: ConversationCommandAck }>()

  constructor(ports: ConversationCommandGatewayPorts) {
    this.#ports = ports
  }

  async execute(command: ConversationCommand, cancellation = NEVER_CANCELLED): Promise<ConversationCommandAck> {
    validateConversationCommand(command)
    const fingerprint = commandFingerprint(command)
    const { commandId } = command
    const completed = this.#completed.get(commandId)
    const inFlight = this.#inFlight.get(commandId)
    const known = completed ?? inFlight
    // The conflict check comes before both lookups are used, so a reused id can't receive the ack
    // of another command.
    if (known && known.fingerprint !== fingerprint) {
      const message = `Command ${commandId} was reused with a different payload`
      throw new ConversationApplicationError('command_conflict', message)
    }
    // A copy, so the remembered ack keeps the status the owner gave it.
    if (completed) return { ...completed.ack, status: 'duplicate' }
    // A repeat shares the outcome of the first call, and with it that call's deadline and
    // cancellation.
    if (inFlight) return inFlight.outcome
    const outcome = this.#carryOut(command, fingerprint, cancellation)
    // No await lies between the lookup and this line, so two calls can't both start the command.
    // #carryOut waits at least once before its finally block, so the entry is set before it is
    // deleted.
    this.#inFlight.set(commandId, { fingerprint, outcome })
    return outcome
  }

  async load(query: ConversationLoadQuery, cancellation = NEVER_CANCELLED): Promise<ConversationLoadResult> {
    validateLoadQuery(query)
    const { reads, scheduler } = this.#ports
    return runWithCommandDeadline((context) => reads.load(query, context), {
      timeoutMs: query.timeoutMs,
      cancellation,
      scheduler,
      fallbackMessage: 'Owner failed to load conversation',
    })
  }

  /** Cancelling closes the subscription, at whatever time. */
  async subscribe(
    query: ConversationSubscribeQuery,
    observer: ConversationEventObserver,
    cancellation = NEVER_CANCELLED,
  ): Promise<ConversationSubscription> {
    validateSubscribeQuery(query)
    const { reads, scheduler } = this.#ports
    const subscription = await runWithCommandDeadline((context) => reads.subscribe(query, observer, context), {
      timeoutMs: query.timeoutMs,
      cancellation,
      scheduler,
      fallbackMessage: 'Owner failed to subscribe conversation',
      // Without this, a subscription opened after the deadline would have no one to close it.
      discard: (late) => late.close(),
    })
    let isOpen = true
    // Does nothing at first, so that close also works if it is called before
    // cancellation.subscribe has returned.
    let stopListening = () => {}
    const close = () => {
      if (!isOpen) return
      // Set before the calls below, so that a close made from within them ends at the check above.
      isOpen = false
      stopListening()
      subscription.close()
    }
    // The deadline helper stops listening once it returns, so from here on the cancellation must
    // be followed anew.
    stopListening = cancellation.subscribe(close)
    return { close }
  }

  async #carryOut(
    command: ConversationCommand,
    fingerprint: string,
    cancellation: Cancellation,
  ): Promise<ConversationCommandAck> {
    const { commandId, type, timeoutMs } = command
    const { commands, scheduler } = this.#ports
    try {
      const ack = await runWithCommandDeadline((context) => commands.execute(command, context), {
        timeoutMs,
        cancellation,
        scheduler,
        fallbackMessage: `Owner failed to execute ${type}`,
      })
      // An ack for another command or without an owner's command id counts as a failure and isn't
      // remembered.
      if (ack.commandId !== commandId || ack.ownerCommandId.trim() === '') {
        throw new ConversationApplicationError('owner_rejected', 'Owner returned an invalid command ack')
      }
      this.#completed.set(commandId, { fingerprint, ack })
      // A Map yields its keys in order of insertion, so the first is the oldest. One entry is
      // added at a time, hence removing one is enough to get back to the limit.
      const [oldest] = this.#completed.keys()
      if (oldest !== undefined && this.#completed.size > COMPLETED_COMMAND_MEMORY) this.#completed.delete(oldest)
      return ack
    } finally {
      // Runs after failures too; otherwise a retry would get the old rejection again. On success
      // the ack is already among the completed, so the command is known without a gap.
      this.#inFlight.delete(commandId)
    }
  }
}
