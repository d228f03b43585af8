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
  replaceAutomationJob(job: AutomationJob, input: AutomationJobInput): Promise<AutomationJob>
  changeAutomationJobStatus(job: AutomationJob, enabled: boolean): Promise<AutomationJob>
  enqueueAutomationJobNow(job: AutomationJob): Promise<AutomationOccurrence>
  deleteAutomationJob(job: AutomationJob): Promise<void>
}

export interface AutomationClientDependencies {
  invoke: InvokeCommand
  runtime: Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>
}

export function createAutomationClient({ invoke, runtime }: AutomationClientDependencies): AutomationClient {
  async function send<Answer>(operation: string, request?: object): Promise<Answer> {
    const { state, status } = runtime.getSnapshot()
    if (state !== 'ready' || status?.ready === false) {
      await runtime.ensureControlPlaneReadyForRead(`automation_product:${operation}`)
    }
    return invoke<Answer>(`agent_runtime_automation_${operation}`, request && { request })
  }

  async function sendForJob(operation: string, request: object, id?: string): Promise<AutomationJob> {
    const { goal } = await send<{ goal?: unknown }>(operation, request)
    return jobFromGoal(decodeAutomationGoal(goal, new AutomationTextBudget(), id))
  }

  const client: AutomationClient = {
    async listAutomationJobs() {
      const { goals } = await send<{ goals?: unknown }>('list')
      if (!Array.isArray(goals)) throw new AutomationProtocolError('list')
      return goals.map((goal) => jobFromGoal(decodeAutomationGoal(goal, new AutomationTextBudget())))
    },

    createAutomationJob: async (input) =>
      sendForJob('create', { definition: definitionFromJob(input), status: statusOf(input.enabled) }),

    async replaceAutomationJob(job, input) {
      const merged = merge(job, input)
      const request = {
        goalId: job.id,
        expectedRevision: BigInt(job.revision),
        definition: definitionFromJob(merged, job.definition),
      }
      const replaced = await sendForJob('replace', request, job.id)
      const isWanted = merged.enabled !== false
      return replaced.enabled === isWanted ? replaced : client.changeAutomationJobStatus(replaced, isWanted)
    },

    changeAutomationJobStatus: ({ id, revision }, enabled) =>
      sendForJob('change_status', { goalId: id, expectedRevision: BigInt(revision), status: statusOf(enabled) }, id),

    async enqueueAutomationJobNow({ id }) {
      const { occurrence } = await send<{ occurrence?: unknown }>('enqueue_now', { goalId: id })
      return decodeAutomationOccurrence(occurrence, id, new AutomationTextBudget())
    },

    async deleteAutomationJob({ id }) {
      await send('delete', { goalId: id })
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
  if (Object.hasOwn(input, 'sessionId')) return { ...merged, sessionKey: input.sessionId }
  return Object.hasOwn(input, 'sessionKey') ? { ...merged, sessionId: input.sessionKey } : merged
}
