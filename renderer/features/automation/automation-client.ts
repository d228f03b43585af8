/*
 * Lets the page list, create, change, run and delete automations by sending commands to the
 * device. A command first passes a readiness check; answers that carry an automation are then
 * decoded strictly and turned into the job shape that the page shows. Edits carry the revision of
 * the job that the caller holds, so callers should go on with the job returned by the last change
 * and drop the older one.
 */
import type { AutomationGoalResponse } from '@quillstead/agent-protocol/local_runtime'
import type { Untested } from '@quillstead/types/json-object'
import type { InvokeCommand } from '../../agent-runtime/port/device-commands.ts'
import type { DesktopSessionRuntime } from '../../agent-runtime/readiness/session-runtime.ts'
import { decodeAutomationGoal, decodeAutomationOccurrence } from './automation-decoders.ts'
import { definitionFromJob, jobFromGoal } from './automation-definition.ts'
import {
  type AutomationJob,
  type AutomationJobInput,
  type AutomationOccurrence,
  AutomationProtocolError,
  numberOf,
} from './automation-records.ts'
import { AutomationTextBudget } from './automation-text-budget.ts'

/** What the page does with the automations that the device keeps. Whoever changes one must have seen its latest state. */
export interface AutomationClient {
  listAutomationJobs(): Promise<AutomationJob[]>
  createAutomationJob(input: AutomationJobInput): Promise<AutomationJob>
  /** Tells of what is saved before it switches the task on or off, which may still be refused. */
  replaceAutomationJob(
    job: AutomationJob,
    input: AutomationJobInput,
    onSaved?: (saved: AutomationJob) => void,
  ): Promise<AutomationJob>
  changeAutomationJobStatus(job: AutomationJob, enabled: boolean): Promise<AutomationJob>
  enqueueAutomationJobNow(job: AutomationJob): Promise<AutomationOccurrence>
  deleteAutomationJob(job: AutomationJob): Promise<void>
}

export interface AutomationClientDependencies {
  invoke: InvokeCommand
  runtime: Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>
}

export function createAutomationClient({ invoke, runtime }: AutomationClientDependencies): AutomationClient {
  // A missing status counts as ready as long as the state is 'ready'. The reason handed to the
  // runtime is the command without its prefix, so 'agent_runtime_automation_list' waits as
  // 'automation_product:list'.
  const send: InvokeCommand = async (command, ...payload) => {
    const { state, status } = runtime.getSnapshot()
    if (state !== 'ready' || status?.ready === false) {
      await runtime.ensureControlPlaneReadyForRead(
        `automation_product:${command.replace('agent_runtime_automation_', '')}`,
      )
    }
    return invoke(command, ...payload)
  }

  // Without an id, as after a creation, whatever well-formed goal comes back is accepted. With
  // one, an answer about another goal is an error.
  async function jobIn(answer: Promise<Untested<AutomationGoalResponse>>, id?: string): Promise<AutomationJob> {
    const { goal } = await answer
    return jobFromGoal(decodeAutomationGoal(goal, new AutomationTextBudget(), id))
  }

  const client: AutomationClient = {
    async listAutomationJobs() {
      const { goals } = await send('agent_runtime_automation_list')
      if (!Array.isArray(goals)) throw new AutomationProtocolError('list')
      // One goal that fails to decode rejects the whole list. A fresh budget per goal keeps the
      // texts of one from counting against the next.
      return goals.map((goal) => jobFromGoal(decodeAutomationGoal(goal, new AutomationTextBudget())))
    },

    async createAutomationJob(input) {
      const request = { definition: definitionFromJob(input), status: statusOf(input.enabled) }
      return jobIn(send('agent_runtime_automation_create', { request }))
    },

    async replaceAutomationJob(job, input, onSaved) {
      // The job's own definition goes along as the previous one, so that constraints, retry rules
      // and other parts that the input doesn't have survive the replacement.
      const merged = merge(job, input)
      const request = {
        goalId: job.id,
        expectedRevision: BigInt(job.revision),
        definition: definitionFromJob(merged, job.definition),
      }
      // The replace request has no status, so switching on or off takes a second command. That one
      // must start from the job just returned, whose revision is the one after the save.
      const replaced = await jobIn(send('agent_runtime_automation_replace', { request }), job.id)
      onSaved?.(replaced)
      const isWanted = merged.enabled !== false
      return replaced.enabled === isWanted ? replaced : client.changeAutomationJobStatus(replaced, isWanted)
    },

    async changeAutomationJobStatus({ id, revision }, enabled) {
      // The revision is kept as a decimal string and becomes a bigint here, so large values lose
      // no digits.
      const request = { goalId: id, expectedRevision: BigInt(revision), status: statusOf(enabled) }
      return jobIn(send('agent_runtime_automation_change_status', { request }), id)
    },

    async enqueueAutomationJobNow({ id }) {
      const { occurrence } = await send('agent_runtime_automation_enqueue_now', { request: { goalId: id } })
      // The id is passed on so that an occurrence of another goal is refused.
      return decodeAutomationOccurrence(occurrence, id, new AutomationTextBudget())
    },

    async deleteAutomationJob({ id }) {
      await send('agent_runtime_automation_delete', { request: { goalId: id } })
    },
  }
  return client
}

function statusOf(enabled: boolean): number {
  return numberOf('goalStatus', enabled ? 'active' : 'paused')
}

/** A key of the input counts also when it has no value: that is how something is emptied. */
function merge(job: AutomationJob, input: AutomationJobInput): AutomationJobInput {
  const merged = { ...job, ...input, payload: input.payload ?? job.payload }
  // Both session fields must change together, because the definition falls back to sessionKey when
  // sessionId is empty. For a job with 'a' in both, an input of { sessionId: undefined } clears
  // both; without this the old key 'a' would bring the conversation back. If the input has both
  // keys, sessionId wins.
  if (Object.hasOwn(input, 'sessionId')) return { ...merged, sessionKey: input.sessionId }
  return Object.hasOwn(input, 'sessionKey') ? { ...merged, sessionId: input.sessionKey } : merged
}
