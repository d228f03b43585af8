import { HostedCommandAdmissionState } from '@quillstead/agent-protocol/hosted_product_command'
import type { CreateConversationCommand } from '@quillstead/agent-protocol/runtime'
import { abortableRead } from '../../../../shell/support/abortable-read.ts'
import { requestResult } from '../lanes/home-requests.ts'
import type { ProductOperation, ProductRequests, RequestOptions } from '../ports.ts'
import { ensureCommand } from './command-receipts.ts'
import { submitExecution } from './execution-submission.ts'
import { createContextCommands } from './shared-context-commands.ts'
import { createConversationCommands } from './shared-conversation-commands.ts'
import { createInteractionCommands } from './shared-interaction-commands.ts'
import { createRunCommands } from './shared-run-commands.ts'

const DEFAULT_OBSERVATION_MS = 120_000
const MAX_OBSERVATION_MS = 900_000
const OBSERVATION_PAUSE_MS = 500

export type SharedProjectCommands = ReturnType<typeof createSharedProjectCommands>

/**
 * What members do in the conversations of a shared project. A command counts as received only with a receipt that names
 * it. Whoever got none sends the same command again, or asks for its status: the home does each once. The revision is
 * that of the context which the member has seen. Who acts is for the home to say, whatever the command tells.
 */
export function createSharedProjectCommands(requests: ProductRequests) {
  const interactions = createInteractionCommands(requests)
  const conversations = createConversationCommands(requests)

  const participate = (operation: ProductOperation, conversationId: string, revision: bigint, signal?: AbortSignal) =>
    requestResult(
      requests,
      operation,
      'conversationParticipant',
      (receipt) => receipt.conversationId?.value === conversationId && receipt.contextRevision === revision,
      'Shared conversation identity changed',
      signal,
    )

  const status = (commandId: string, signal?: AbortSignal) =>
    requestResult(
      requests,
      { case: 'commandStatus', value: { commandId: { value: commandId } } },
      'commandStatus',
      (receipt) => receipt.commandId?.value === commandId,
      'Shared command receipt changed identity',
      signal,
    )

  return {
    interactions,
    conversations,
    context: createContextCommands(requests),
    ...interactions,
    ...conversations,
    ...createRunCommands(requests),

    async createConversation(command: CreateConversationCommand, revision: bigint, signal?: AbortSignal) {
      const conversationId = command.conversationId?.value
      ensureCommand(conversationId, 'Missing Conversation identity')
      const value = { command, expectedContextRevision: revision }
      return participate({ case: 'createConversation', value }, conversationId, revision, signal)
    },

    /** Lets the member speak there. */
    enterConversation(conversationId: string, revision: bigint, signal?: AbortSignal) {
      const value = { conversationId: { value: conversationId }, expectedContextRevision: revision }
      return participate({ case: 'enterConversation', value }, conversationId, revision, signal)
    },

    /** The conversation's position at which work may be repeated. */
    retrySource(conversationId: string, runId: string, revision: bigint, signal?: AbortSignal) {
      const value = {
        conversationId: { value: conversationId },
        runId: { value: runId },
        expectedContextRevision: revision,
      }
      return requestResult(
        requests,
        { case: 'retrySource', value },
        'retrySource',
        ({ sourceRunId, head, contextRevision }) =>
          sourceRunId?.value === runId &&
          head?.conversationId?.value === conversationId &&
          contextRevision === revision,
        'Original retry source changed',
        signal,
      )
    },

    submitExecution: (envelope: Uint8Array, signal?: AbortSignal) => submitExecution(requests, envelope, signal),
    status,

    /** Waits until the home has taken the command or refused it, as long as there is hope that it will. */
    async waitForAdmission(commandId: string, { timeoutMs = DEFAULT_OBSERVATION_MS, signal }: RequestOptions = {}) {
      const isDeadline = Number.isSafeInteger(timeoutMs) && timeoutMs >= 1 && timeoutMs <= MAX_OBSERVATION_MS
      ensureCommand(isDeadline, 'Invalid command observation deadline')
      const end = performance.now() + timeoutMs
      for (;;) {
        const observed = await status(commandId, signal)
        const left = end - performance.now()
        if (isFinal(observed.state) || !observed.residentActive || left <= 0) return observed
        await abortableRead(pause(Math.max(1, Math.min(OBSERVATION_PAUSE_MS, left))), signal)
      }
    },
  }
}

function isFinal(state: HostedCommandAdmissionState): boolean {
  return state === HostedCommandAdmissionState.ACCEPTED || state === HostedCommandAdmissionState.NOT_ACCEPTED
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds))
}
