/*
 * Lets tests work with the automations of a test device through an in-memory client, and so
 * through the real handlers. A test adds an automation, claims what is due, and begins the claimed
 * occurrence as a message in a new conversation.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  type AutomationGoal,
  AutomationGoalDefinitionSchema,
  AutomationGoalStatus,
  type AutomationScheduleSchema,
} from '@quillstead/agent-protocol/local_runtime'
import { startConversation, type TestDevice, userOf } from '../conversations.fixture.ts'
import { inMemoryClient } from '../in-memory-client.fixture.ts'

export type Schedule = MessageInitShape<typeof AutomationScheduleSchema>['schedule']

/**
 * Due at 08:00 each day, in the zone of the definition, which is UTC by default here.
 */
export const DAILY: Schedule = { case: 'cronExpression', value: '0 8 * * *' }

/** As pages build it. */
export function automationDefinition(part: object = {}) {
  // Passes usableDefinition as it stands. The part replaces whole fields: a retry given as {} has
  // no attempts, not the three from here.
  return create(AutomationGoalDefinitionSchema, {
    name: 'Daily',
    objective: Buffer.from('Sum up the day'),
    priority: 2,
    schedule: { schedule: DAILY },
    execution: { requestedModelClass: 'chat.balanced', sessionTarget: 2, approvalPolicy: 1 },
    concurrencyPolicy: 1,
    latenessPolicy: 2,
    latenessWindowMillis: 86_400_000n,
    retry: { maxAttempts: 3, baseBackoffMillis: 1000n, factor: 2, maxBackoffMillis: 60_000n },
    timezone: 'UTC',
    ...part,
  })
}

/** What pages and the application do with automations. */
export function automationsOf({ handlers, port }: Pick<TestDevice, 'handlers' | 'port'>) {
  const client = inMemoryClient(handlers)
  const automations = {
    client,
    async add(part: object = {}): Promise<string> {
      const request = { definition: automationDefinition(part), status: AutomationGoalStatus.ACTIVE }
      return (await client.automationCreate(request)).goal!.goalId
    },
    get: async (goalId: string) => (await client.automationGet({ goalId })).goal as AutomationGoal,
    list: async () => (await client.automationList({})).goals as AutomationGoal[],
    // The lease is five minutes, which tests wait out by adding 300000 ms.
    claim: (workerId = 'worker', limit = 8) => client.automationClaimDue({ workerId, leaseMillis: 300_000n, limit }),
    /** Sends what is due as a message. Answers the run. */
    async begin(occurrenceId: string, request: object = {}): Promise<string> {
      const { id } = await startConversation(port, { kind: 'automation', title: 'Daily' })
      // The occurrence's id goes along with the message and ties the run to it.
      return userOf(port, id).say('Sum up the day', occurrenceId, request)
    },
  }
  return automations
}
