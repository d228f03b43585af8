import { decodeReply } from '@quillstead/agent-protocol/codec'
import { HostedCommandAdmissionState as State } from '@quillstead/agent-protocol/hosted_product_command'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import { SharedCommandJournal } from '../drafts/shared-command-journal.ts'
import type { ConversationCommandRecord } from '../drafts/shared-command-records.ts'
import { SharedProjectError } from '../hosted/shared-errors.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import { type CommandConnection, dispatchCommand, messageOf, type SharedCommand } from './shared-commands.ts'
import type { MessageDrafts } from './use-message-drafts.ts'

export type CommandPort = CommandConnection & Pick<SharedProjectConnection, 'binding' | 'closedReason'>

export type CommandJournal = Pick<SharedCommandJournal, 'remember' | 'list' | 'forget'>

/** "open": nobody knows yet what has become of it. */
export type CommandOutcome = 'done' | 'refused' | 'open'

interface Options {
  port: CommandPort
  /** Of the member. */
  principalId: string
  /** Of the collaboration service. */
  origin: string
  /** Where messages stand before they are sent. */
  drafts: Pick<MessageDrafts, 'removeSent' | 'giveBack'>
  openJournal?: (origin: string, principalId: string, binding: Uint8Array<ArrayBuffer>) => Promise<CommandJournal>
}

export type SharedCommands = ReturnType<typeof useSharedCommands>

/**
 * What a member does in a project's conversations. Each command is written down before it is sent, until its outcome is
 * known. After a lost answer the home is asked for the outcome, and only the member can have the command sent again. The
 * home does it once all the same. A message that is written down here is no draft any more, and becomes one again when
 * the home refuses it.
 */
export function useSharedCommands(options: Options) {
  const { port, principalId, origin, drafts, openJournal = SharedCommandJournal.open } = options
  const open = shallowRef<readonly ConversationCommandRecord[]>([])
  const notice = ref('')
  const isChecking = ref(false)
  const revision = decodeReply(WorkspaceHomeBindingSchema, port.binding).contextRevision
  const journal = openJournal(origin, principalId, Uint8Array.from(port.binding))
  // Whoever needs it hears of the failure.
  journal.catch(() => {})
  const underWay = new Set<string>()
  let isClosed = false
  onScopeDispose(() => {
    isClosed = true
  })

  async function readOpen(): Promise<void> {
    const records = await (await journal).list()
    if (isClosed) return
    open.value = records.filter(
      (record): record is ConversationCommandRecord =>
        record.kind !== 'publish_workspace' && !underWay.has(record.commandId),
    )
  }

  async function outcomeOf(commandId: string): Promise<CommandOutcome> {
    const { state } = await port.commands.status(commandId)
    if (state === State.ACCEPTED) return 'done'
    return state === State.NOT_ACCEPTED ? 'refused' : 'open'
  }

  async function forgetSettled(command: SharedCommand, outcome: CommandOutcome): Promise<void> {
    if (outcome === 'open') return
    const message = outcome === 'refused' && messageOf(command)
    if (message) drafts.giveBack(command.conversationId, message)
    await (await journal).forget(command.commandId)
  }

  /** Throws when the home has said no, and why. */
  async function carryOut(command: SharedCommand): Promise<CommandOutcome> {
    const { commandId } = command
    underWay.add(commandId)
    let outcome: CommandOutcome = 'open'
    try {
      outcome = (await dispatchCommand(port, command, revision)) ? 'done' : 'refused'
    } catch (failure) {
      outcome = await outcomeOf(commandId).catch(() => 'open' as const)
      // The home has answered, and the connection has taken the answer: it is certain that nothing was done.
      const isAnswer = failure instanceof SharedProjectError && !port.closedReason
      if (outcome === 'open' && isAnswer) {
        outcome = 'refused'
        throw failure
      }
    } finally {
      underWay.delete(commandId)
      await forgetSettled(command, outcome)
      await readOpen()
    }
    return outcome
  }

  async function send(command: SharedCommand): Promise<CommandOutcome> {
    notice.value = ''
    const { kind, commandId, conversationId, bytes } = command
    await (
      await journal
    ).remember({
      kind,
      commandId,
      conversationId,
      canonicalCommand: bytes,
      contextRevision: String(revision),
      createdAt: Date.now(),
    })
    const message = messageOf(command)
    if (message) drafts.removeSent(conversationId, message)
    return carryOut(command)
  }

  /** For what the member does with the open ones. Its failures are told in place of its outcome. */
  async function settle(work: () => Promise<string>): Promise<void> {
    if (isChecking.value) return
    isChecking.value = true
    notice.value = ''
    try {
      notice.value = await work()
    } catch (failure) {
      notice.value = (failure instanceof Error && failure.message) || translate('sharedProject.operationFailed')
    } finally {
      isChecking.value = false
    }
  }

  return {
    open,
    notice,
    isChecking,
    send,
    /** Asks what has become of everything that is open. */
    check: () =>
      settle(async () => {
        await readOpen()
        const outcomes = new Set<CommandOutcome>()
        for (const record of open.value) {
          const outcome = await outcomeOf(record.commandId)
          await forgetSettled(commandOf(record), outcome)
          outcomes.add(outcome)
        }
        await readOpen()
        return outcomeText(outcomes)
      }),
    sendAgain: (record: ConversationCommandRecord) =>
      settle(async () => outcomeText(new Set([await carryOut(commandOf(record))]))),
    forget: ({ commandId }: ConversationCommandRecord) =>
      settle(async () => {
        await (await journal).forget(commandId)
        await readOpen()
        return ''
      }),
  }
}

function commandOf({ canonicalCommand, ...record }: ConversationCommandRecord): SharedCommand {
  return { ...record, bytes: canonicalCommand }
}

function outcomeText(outcomes: ReadonlySet<CommandOutcome>): string {
  if (outcomes.size === 0) return ''
  if (outcomes.has('open')) return translate('sharedProject.commandUnseen')
  return translate(outcomes.has('refused') ? 'sharedProject.commandRejected' : 'sharedProject.commandAccepted')
}
