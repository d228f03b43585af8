/*
 * Lets the agent keep a plan of its work, and reminds it of that plan. `run` works out the next
 * revision, and `commit` keeps it with the run as JSON. `currentPlan` reads the latest one back,
 * both for counting and for the reminder.
 */
import { type Static, Type } from '@sinclair/typebox'
import type { RunJournal } from '../../ledger/run-journal.ts'
import { defineTool, type ToolSource } from '../../tool-contract/tool.ts'

const PLAN = 'plan'
const MAX_STEPS = 100

const Status = Type.Union(
  ['pending', 'in_progress', 'completed', 'cancelled', 'failed', 'blocked'].map((word) => Type.Literal(word)),
)
const Step = Type.Object({ content: Type.String({ minLength: 1 }), status: Status })

interface Plan {
  revision: number
  /** In the agent's own words. */
  phase?: string
  steps: readonly (Static<typeof Step> & { id: string })[]
}

/**
 * The plan that the agent keeps of its work. It lies with the run that has made it, so each branch has its own, and a
 * message that is taken back takes its plan along.
 */
export function createPlanTools(journal: RunJournal): ToolSource {
  const hasPlans = (conversationId: string): boolean => journal.kept(conversationId).has(PLAN)

  function currentPlan(conversationId: string, runId: string): Plan | null {
    // The note of the conversation tells whether there is any plan at all, which spares the search
    // from the run when there is none.
    const kept = hasPlans(conversationId) ? journal.latestKept(runId, PLAN) : undefined
    return kept === undefined ? null : (JSON.parse(kept) as Plan)
  }

  const updateTool = defineTool({
    key: 'plan.update@2',
    name: 'plan_update',
    description:
      'Shows the user your plan, and how far you are. For work of several steps only. Give all steps each time.',
    parameters: Type.Object({
      steps: Type.Array(Step, { minItems: 1, maxItems: MAX_STEPS }),
      phase: Type.Optional(Type.String({ minLength: 1, description: 'What you are at, in two or three words' })),
    }),
    run({ steps, phase }, _, { conversationId, runId }): Plan {
      // No plan counts as revision 0, so the first is 1. Nothing else is carried over: a `phase`
      // that is left out is gone.
      const revision = (currentPlan(conversationId, runId)?.revision ?? 0) + 1
      // Ids follow the place in the list. When the first of two steps is dropped, the former
      // `step-2` comes back as `step-1`.
      return { revision, phase, steps: steps.map((step, index) => ({ id: `step-${index + 1}`, ...step })) }
    },
    tell: ({ revision }) => `This is revision ${revision} of the plan.`,
    commit(plan, { conversationId, runId }) {
      journal.keep(runId, PLAN, JSON.stringify(plan))
      // Empty, since `hasPlans` asks for the key alone.
      journal.keep(conversationId, PLAN, '')
    },
  })

  return {
    servesMembers: true,
    tools: ({ isSubAgent }) => (isSubAgent ? [] : [updateTool]),
    reminder({ conversationId, runId, isSubAgent }) {
      const plan = isSubAgent ? null : currentPlan(conversationId, runId)
      return plan && tellPlan(plan)
    },
  }
}

function tellPlan({ steps, phase }: Plan): string {
  const list = steps.map(({ content, status }, index) => `${index + 1}. [${status}] ${content}`)
  // Without a phase this reads `Your plan:`, then lines such as `1. [pending] Look`.
  return [`Your plan${phase === undefined ? '' : ` (${phase})`}:`, ...list].join('\n')
}
