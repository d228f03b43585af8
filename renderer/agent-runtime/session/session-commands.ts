/*
 * Opens the session's ledger projection, hands a command to the function for its type and turns
 * the receipt into an acknowledgement. Whatever fails on the way, an unsupported type included,
 * leaves through the same conversion to an application error. For commands that the agent answers,
 * the time of submission is reported together with the acknowledged id.
 */
import type { ProductCommandAck } from '@quillstead/types/conversations'
import { toConversationApplicationError } from '../../conversation/domain/runtime-failure.ts'
import { firstTextLatencySampler } from '../../shell/diagnostics/first-text-latency.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import { translate } from '../../shell/text/translate.ts'
import type {
  CommandExecutionContext,
  ConversationCommand,
  ConversationCommandAck,
} from '../commands/conversation-command.ts'
import { cancelInteraction, resolveApproval, respondInteraction } from './interactions.ts'
import { refusal } from './refusals.ts'
import { cancelActivity, cancelRun, interruptSubagent, resumeRun, retryRun } from './run-commands.ts'
import type { SessionContext } from './session-context.ts'
import { admitTurn, startGoal } from './turn-admission.ts'

/** Carries out a command of the user's on an open conversation. */
export async function executeSessionCommand(
  session: SessionContext,
  command: ConversationCommand,
  { cancellation }: Pick<CommandExecutionContext, 'cancellation'>,
): Promise<ConversationCommandAck> {
  // Taken before anything is awaited, so the time that opening costs is counted as part of the
  // user's wait.
  const submittedAt = firstTextLatencySampler.now()
  try {
    session.guard(command, cancellation)
    await session.durable.open()
    // Opening may take a while, and the command may have been cancelled meanwhile. Without this
    // second guard it would still be carried out.
    session.guard(command, cancellation)
    const ack = acknowledgement(command, await carryOut(session, command, cancellation))
    if (ANSWERED.has(command.type)) {
      const { conversationId } = session
      firstTextLatencySampler.admitted({ conversationId, runId: ack.ownerCommandId }, submittedAt)
    }
    return ack
  } catch (error) {
    // Refusals from the guard and from the commands come through here as well, not only failures
    // of the port.
    const fallback = translate('desktop.vnext.conversation.commandFailed', {}, '命令执行失败')
    throw toConversationApplicationError(error, fallback, { phase: 'command_admission' })
  }
}

/** After these the agent says something. */
const ANSWERED: ReadonlySet<string> = new Set(['message.send', 'run.resume', 'run.retry'])

async function carryOut(
  session: SessionContext,
  command: ConversationCommand,
  cancellation: Cancellation,
): Promise<ProductCommandAck> {
  // Each case narrows `command` to the type its function takes. `run.stop` passes its run id
  // separately, because `cancelRun` also serves commands that have to find their run first.
  switch (command.type) {
    case 'message.send':
      return admitTurn(session, command, cancellation)
    case 'goal.start':
      return startGoal(session, command, cancellation)
    case 'run.stop':
      return cancelRun(session, command, command.runId, cancellation)
    case 'activity.cancel':
      return cancelActivity(session, command, cancellation)
    case 'subagent.interrupt':
      return interruptSubagent(session, command, cancellation)
    case 'run.resume':
      return resumeRun(session, command, cancellation)
    case 'run.retry':
      return retryRun(session, command, cancellation)
    case 'approval.resolve':
      return resolveApproval(session, command, cancellation)
    case 'interaction.respond':
      return respondInteraction(session, command, cancellation)
    case 'interaction.cancel':
      return cancelInteraction(session, command, cancellation)
    default:
      // The type is named only in the message for the log; the user reads the general
      // `notSupported` text.
      throw refusal('owner_rejected', 'notSupported', { message: `当前桌面端暂不支持此操作：${command.type}` })
  }
}

/** Names the run that has begun, if one has. */
function acknowledgement(
  { commandId }: ConversationCommand,
  { command_id, committed_at, resources }: ProductCommandAck,
): ConversationCommandAck {
  // If `resources` holds a message `m1` and a run `r1`, `ownerCommandId` is `r1`; with no run
  // among them it is the receipt's `command_id`. `acceptedAt` is the time of the commit in
  // milliseconds, not the time at which the receipt arrived.
  return {
    commandId,
    status: 'accepted',
    owner: 'agent-runtime-device',
    ownerCommandId: resources.find(({ kind }) => kind === 'run')?.id ?? command_id,
    acceptedAt: Date.parse(committed_at),
  }
}
