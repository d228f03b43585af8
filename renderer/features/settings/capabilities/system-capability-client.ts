/*
 * Turns reads and changes of a capability preference into requests, has `execute` carry them out,
 * and returns preferences only after their answers have been checked. Both the account's methods
 * and those of each agent end in `ask`, which guards, parses, sends and reads. A change takes the
 * preference that was read before, because its revision tells the service which state the change
 * is based on. Failures of `execute` surface as "conflict" or "unavailable", whereas a tripped
 * guard or abort keeps its own error.
 */
import { codeOf, statusOf } from '../../../shell/diagnostics/thrown-values.ts'
import {
  isAgentId,
  parseSystemCapabilityRequest,
  readSystemCapabilityAnswer,
  SystemCapabilityPreferenceError,
  type SystemCapabilityId,
  type SystemCapabilityPreference,
  type SystemCapabilityProduct,
  type SystemCapabilityRequest,
} from './system-capability-records.ts'

type Answer = Promise<SystemCapabilityPreference>

export interface SystemCapabilityClient {
  read(capabilityId: SystemCapabilityId, signal?: AbortSignal): Answer
  update(preference: SystemCapabilityPreference, enabled: boolean, signal?: AbortSignal): Answer
  /** For products whose agents have preferences of their own. */
  forAgent?(agentId: string): AgentCapabilityClient
}

export interface AgentCapabilityClient {
  readonly agentId: string
  read(capabilityId: SystemCapabilityId, signal?: AbortSignal): Answer
  update(preference: SystemCapabilityPreference, enabled: boolean, signal?: AbortSignal): Answer
  updateTools(
    preference: SystemCapabilityPreference,
    disabledOperations: readonly string[],
    signal?: AbortSignal,
  ): Answer
}

/** Sends a request that has been checked. */
export type ExecuteCapabilityRequest = (request: SystemCapabilityRequest, signal?: AbortSignal) => Promise<unknown>

/** Which abilities an account, or one of its agents, wants to have. `guard` throws once the account is gone. */
export function createSystemCapabilityClient(
  execute: ExecuteCapabilityRequest,
  product: SystemCapabilityProduct = 'kibu',
  guard: () => void = () => {},
): SystemCapabilityClient {
  if (!['kibu', 'quillstead'].includes(product)) throw new SystemCapabilityPreferenceError('invalid')

  async function ask(wanted: SystemCapabilityRequest, signal?: AbortSignal): Answer {
    const check = () => {
      guard()
      signal?.throwIfAborted()
    }
    // Runs before parsing, so nothing is sent for an account that is gone or a signal that has
    // already been aborted.
    check()
    const request = parseSystemCapabilityRequest(wanted)
    try {
      const answer = await execute(request, signal)
      // An answer that comes in after an abort or a change of account is dropped here, before
      // anyone can read it.
      check()
      return readSystemCapabilityAnswer(answer, request, product)
    } catch (error) {
      // Without this, an abort during the request would be reported as "unavailable". The guard's
      // error or the abort reason takes precedence over whatever `execute` threw.
      check()
      // An answer that failed its checks is already "invalid" and keeps that code.
      if (error instanceof SystemCapabilityPreferenceError) throw error
      const isConflict = statusOf(error) === 409 || codeOf(error) === 'personalConflict'
      throw new SystemCapabilityPreferenceError(isConflict ? 'conflict' : 'unavailable', { cause: error })
    }
  }

  function createAgentClient(agentId: string): AgentCapabilityClient {
    const change = async (
      { agent, capabilityId, revision: expectedRevision }: SystemCapabilityPreference,
      changes: { enabled: boolean; disabledOperations: readonly string[] },
      signal?: AbortSignal,
    ) => {
      // A preference of the account has no `agent` and is refused too, so one agent's revision
      // never goes out under another's id.
      if (agent?.id !== agentId) throw new SystemCapabilityPreferenceError('invalid')
      return ask({ kind: 'agentUpdate', agentId, capabilityId, ...changes, expectedRevision }, signal)
    }
    return {
      agentId,
      read: (capabilityId, signal) => ask({ kind: 'agentRead', agentId, capabilityId }, signal),
      // The service gets both values with every agent change, so the one that isn't being changed
      // is repeated from the preference passed in.
      update: (preference, enabled, signal) =>
        change(preference, { enabled, disabledOperations: preference.disabledOperations }, signal),
      updateTools: (preference, disabledOperations, signal) =>
        change(preference, { enabled: preference.enabled, disabledOperations }, signal),
    }
  }

  const agents = new Map<string, AgentCapabilityClient>()
  const client: SystemCapabilityClient = {
    read: (capabilityId, signal) => ask({ kind: 'read', capabilityId }, signal),
    // Being async, it rejects rather than throws when handed an agent's preference.
    async update({ agent, capabilityId, revision: expectedRevision }, enabled, signal) {
      if (agent) throw new SystemCapabilityPreferenceError('invalid')
      return ask({ kind: 'update', capabilityId, enabled, expectedRevision }, signal)
    },
  }
  if (product === 'quillstead') return client
  return {
    ...client,
    forAgent(agentId) {
      if (!isAgentId(agentId)) throw new SystemCapabilityPreferenceError('invalid')
      // The same id gets the same client object each time, so callers can compare them by
      // identity.
      const known = agents.get(agentId) ?? createAgentClient(agentId)
      agents.set(agentId, known)
      return known
    },
  }
}
