/*
 * Asks the home about an interrupted execution and sends, follows up or closes recovery commands
 * for it. Everything is tied to the scope and context revision of the binding given at
 * construction. An answer counts only if it repeats both, along with the execution or the command
 * it was asked about. An answer of the wrong kind is invalid, while a well-formed one about
 * something else is not allowed.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import { type ProjectWorkspaceScope, ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import {
  type HostedRecoveryCommand,
  type HostedRecoveryCommandObservation,
  HostedRecoveryCommandSchema,
  type HostedRecoveryObservation,
} from '@quillstead/agent-protocol/hosted_product_recovery'
import type { WorkspaceHomeBinding } from '@quillstead/agent-protocol/hosted_project'
import type { ProductOperation, ProductRequests } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'

/** Takes up executions of a shared project that were interrupted. */
export class SharedExecutionRecovery {
  readonly #requests: ProductRequests
  /**
   * Kept encoded, so that a scope in an answer can be compared as a whole, byte by byte.
   */
  readonly #scope: Uint8Array
  readonly #revision: bigint

  constructor(requests: ProductRequests, { scope, contextRevision }: WorkspaceHomeBinding) {
    // A revision of 0 is what an unset field decodes to, so it can't stand for a real context.
    if (!scope || contextRevision === 0n) throw new SharedProjectError(FAILURE.invalid)
    this.#requests = requests
    this.#scope = toBinary(ProjectWorkspaceScopeSchema, scope)
    this.#revision = contextRevision
  }

  async observe(conversationId: string, runId: string, signal?: AbortSignal): Promise<HostedRecoveryObservation> {
    const value = {
      conversationId: { value: conversationId },
      runId: { value: runId },
      expectedContextRevision: this.#revision,
    }
    const result = await this.#requests.request({ case: 'recovery', value }, { signal })
    if (result.case !== 'recovery') {
      throw new SharedProjectError(FAILURE.invalid, 'Missing original recovery observation')
    }
    const { value: observation } = result
    // All four must match. With revision 7 here, an answer for the right run at revision 6 is
    // still refused.
    const isSame =
      observation.conversationId?.value === conversationId &&
      observation.runId?.value === runId &&
      observation.contextRevision === this.#revision &&
      this.#isScope(observation.scope)
    if (isSame) return observation
    throw new SharedProjectError(FAILURE.notAllowed, 'Recovery observation belongs to another original execution')
  }

  /**
   * A command made for another revision is turned down before anything is sent. With revision 7
   * here, one that expects 6 fails at once.
   */
  async submit(command: HostedRecoveryCommand, signal?: AbortSignal): Promise<HostedRecoveryCommandObservation> {
    if (command.expectedContextRevision !== this.#revision) {
      throw new SharedProjectError(FAILURE.changed, 'Recovery command belongs to an older context')
    }
    return this.#send(command, (value) => ({ case: 'recoverExecution', value }), signal)
  }

  /**
   * Unlike submit, this takes a command whose expected revision differs from the current one.
   * Asked at revision 7 about a command that expects 6, it sends both, and the answer must give
   * back the command with its 6 and the current 7.
   */
  async status(given: HostedRecoveryCommand, signal?: AbortSignal): Promise<HostedRecoveryCommandObservation> {
    const currentContextRevision = this.#revision
    return this.#send(
      given,
      (command) => ({ case: 'recoveryCommandStatus', value: { command, currentContextRevision } }),
      signal,
    )
  }

  /**
   * Takes commands of other revisions as status does, and differs from it in the operation it
   * sends.
   */
  async close(given: HostedRecoveryCommand, signal?: AbortSignal): Promise<HostedRecoveryCommandObservation> {
    const currentContextRevision = this.#revision
    return this.#send(
      given,
      (command) => ({ case: 'closeRecovery', value: { command, currentContextRevision } }),
      signal,
    )
  }

  /**
   * Holds the checks common to submit, status and close; operationFor wraps the command in the
   * operation that each of them needs.
   */
  async #send(
    given: HostedRecoveryCommand,
    operationFor: (command: HostedRecoveryCommand) => ProductOperation,
    signal?: AbortSignal,
  ): Promise<HostedRecoveryCommandObservation> {
    // The encoding is taken once, before the request. What is sent is decoded from it and the
    // answer is compared with it, so a caller that changes its command meanwhile affects neither.
    const bytes = toBinary(HostedRecoveryCommandSchema, given)
    const command = decodeStrict(HostedRecoveryCommandSchema, bytes)
    const result = await this.#requests.request(operationFor(command), { signal })
    if (result.case !== 'recoveryCommand') {
      throw new SharedProjectError(FAILURE.invalid, 'Missing original recovery command observation')
    }
    const { value: observation } = result
    const isSame =
      observation.currentContextRevision === this.#revision &&
      this.#isScope(observation.scope) &&
      observation.command !== undefined &&
      sameBytes(toBinary(HostedRecoveryCommandSchema, observation.command), bytes)
    if (isSame) return observation
    throw new SharedProjectError(FAILURE.notAllowed, 'Recovery result belongs to another original command')
  }

  /**
   * A missing scope never matches.
   */
  #isScope(scope: ProjectWorkspaceScope | undefined): boolean {
    return scope !== undefined && sameBytes(toBinary(ProjectWorkspaceScopeSchema, scope), this.#scope)
  }
}
