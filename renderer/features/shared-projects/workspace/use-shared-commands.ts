import { decodeReply } from '@quillstead/agent-protocol/codec'
import { HostedCommandAdmissionState as State } from '@quillstead/agent-protocol/hosted_product_command'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import { SharedCommandJournal } from '../drafts/shared-command-journal.ts'
import type { ConversationCommandRecord } from '../drafts/shared-command-records.ts'
import { SharedProjectError } from '../hosted/shared-errors.ts'
import type { SharedProjectConnection } from '../hosted/shared-project-connection.ts'
import { type CommandConnection, dispatchCommand, type SharedCommand } from './shared-commands.ts'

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
  openJournal?: (origin: string, principalId: string, binding: Uint8Array<ArrayBuffer>) => Promise<CommandJournal>
}

export type SharedCommands = ReturnType<typeof useSharedCommands>

/**
 * What a member does in a project's conversations. Each command is written down before it is sent, until its outcome is
 * known. After a lost answer the home is asked for the outcome, and only the member can have the command sent again. The
 * home does it once all the same.
 */
export function useSharedCommands({ port, principalId, origin, openJournal = SharedCommandJournal.open }: Options) {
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
      if (outcome !== 'open') await (await journal).forget(commandId)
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
        for (const { commandId } of open.value) {
          const outcome = await outcomeOf(commandId)
          if (outcome !== 'open') await (await journal).forget(commandId)
          outcomes.add(outcome)
        }
        await readOpen()
        return outcomeText(outcomes)
      }),
    sendAgain: ({ canonicalCommand, ...record }: ConversationCommandRecord) =>
      settle(async () => outcomeText(new Set([await carryOut({ ...record, bytes: canonicalCommand })]))),
    forget: ({ commandId }: ConversationCommandRecord) =>
      settle(async () => {
        await (await journal).forget(commandId)
        await readOpen()
        return ''
      }),
  }
}

function outcomeText(outcomes: ReadonlySet<CommandOutcome>): string {
  if (outcomes.size === 0) return ''
  if (outcomes.has('open')) return translate('sharedProject.commandUnseen')
  return translate(outcomes.has('refused') ? 'sharedProject.commandRejected' : 'sharedProject.commandAccepted')
}
