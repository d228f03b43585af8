import { Type } from '@sinclair/typebox'
import type { RunJournal, RunSheet, ToolCallSheet } from '../ledger/run-journal.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import { checkArguments } from '../tool-contract/tool.ts'
import { parseObject } from './tool-results.ts'

/** Lets the model hand parts of its work to others. No tool runs for it: the result is what a sub-agent says last. */
export const DELEGATION_KEY = 'delegation.delegate@3'

const Parameters = Type.Object({
  name: Type.String({ minLength: 1, maxLength: 80, description: 'What the user sees, in two or three words' }),
  objective: Type.String({
    minLength: 1,
    description: 'What to do, what there is to know about it, and what to answer',
  }),
})

export const DELEGATION_TOOL = {
  key: DELEGATION_KEY,
  name: 'delegate_wait',
  description:
    'Has a sub-agent do a part of the work, and waits for its answer. It has your tools, but knows nothing of this ' +
    'conversation except the objective. Several calls in one answer work side by side.',
  parameters: Parameters,
  tell: tellDelegation,
}

interface DelegationResult {
  activity_id: string
  status: 'completed' | 'failed' | 'cancelled' | 'interrupted'
  result: string
}

/** A sub-agent's answer is material, like all that the agent reads. */
function tellDelegation(report: object): string {
  const { status, result } = report as DelegationResult
  const said = result === '' ? 'It has said nothing.' : `It says:\n${result}`
  return `${OUTCOMES[status]} ${said}`
}

const OUTCOMES: Record<DelegationResult['status'], string> = {
  completed: 'The sub-agent has finished.',
  failed: 'The sub-agent has failed.',
  cancelled: 'The user has stopped the sub-agent. Don’t start the same again unless they ask for it.',
  interrupted: 'The sub-agent was cut off, and nobody knows how far it came. Look before you repeat it.',
}

/**
 * Begins with a sub-agent for a call, and for those of the same answer that stand right behind it. The run waits until
 * all of them have ended.
 */
export function delegate(
  journal: RunJournal,
  { runId, conversationId, toolCalls }: RunSheet,
  call: ToolCallSheet,
): void {
  const first = orderOf(journal, call)
  const orders = [first]
  for (const next of toolCalls.slice(toolCalls.indexOf(call) + 1)) {
    const order = next.toolKey === DELEGATION_KEY && next.status === 'requested' ? orderIfAny(journal, next) : null
    if (!order) break
    orders.push(order)
  }
  journal.together(() => {
    for (const { invocationId, name, objective } of orders) {
      journal.append(runId, { case: 'toolInvocationStarted', value: { invocationId: { value: invocationId } } })
      const parent = { runId, invocationId, name }
      journal.admit({ kind: 'delegation', conversationId, objective: journal.store(objective, 'text/plain'), parent })
    }
    journal.waitForChildren(runId)
  })
}

function orderOf(journal: RunJournal, { invocationId, request }: ToolCallSheet) {
  return { invocationId, ...checkArguments(Parameters, parseObject(journal.load(request))) }
}

/** One that can't be used fails when its turn comes. */
function orderIfAny(journal: RunJournal, call: ToolCallSheet) {
  try {
    return orderOf(journal, call)
  } catch (error) {
    if (error instanceof ToolFailure) return null
    throw error
  }
}
