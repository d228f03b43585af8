/*
 * Tests the life of a standing goal, partly through `goals`, which drafts, binds and lists, and
 * partly through the client's own requests. Drafting is repeatable under one goal id, and changes
 * have to name the revision they start from. `plan` supplies page, conversation and draft, while
 * `before` and `sent` show what happens around a request.
 */
import { startConversation } from '@quillstead/agent-device/src/conversations.fixture'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { expect, test } from 'vitest'
import { connectPage } from './page-client.fixture.ts'

async function plan() {
  const page = await connectPage()
  const user = await startConversation(page.device.port)
  const goalId = crypto.randomUUID()
  // The blanks at both ends and the line break are there on purpose: the objective is stored
  // trimmed, and its first line, `Write a book`, becomes the title when none is given.
  const draft = {
    goalId,
    conversationId: user.id,
    targetAgentId: DEFAULT_AGENT_ID,
    objective: ' Write a book\nof joy ',
  }
  return { ...page, user, draft }
}

test('a goal begins once, however often that is asked, and whatever has become of it', async () => {
  const { goals, user, draft, device, sent } = await plan()
  // `run` is declared only on the next line, which works because `begin` is not called before
  // then.
  const begin = async () => goals.standingGoalBindRun(await goals.standingGoalEnsureDraft(draft), run)
  const run = await user.say('Write a book')
  const goal = await begin()
  expect(goal).toMatchObject({
    id: draft.goalId,
    title: 'Write a book',
    objective: 'Write a book\nof joy',
    status: 'active',
    completion: { successCriteria: [expect.any(String)], minimumEvidenceItems: 1 },
    budget: { maxModelTokens: Number.MAX_SAFE_INTEGER },
    pursuit: { id: run, activeRunId: run },
  })
  // While the first goal is unfinished the conversation takes no other. The same id with another
  // objective is refused too, and not treated as an edit.
  await expect(goals.standingGoalEnsureDraft({ ...draft, goalId: 'another' })).rejects.toThrow(
    'already has an unfinished',
  )
  await expect(goals.standingGoalEnsureDraft({ ...draft, objective: 'Rest' })).rejects.toThrow('different definition')

  device.journal.begin(run)
  device.journal.end(run, { outcome: 'completed' })
  expect((await begin()).pursuit).toMatchObject({ id: run })
  await goals.standingGoalChangeStatus(await goals.standingGoalGet(draft.goalId), 'cancelled')
  sent.length = 0
  expect(await begin()).toMatchObject({ id: draft.goalId, status: 'cancelled' })
  // Asking again after the cancellation only reads the list: nothing is created, and the goal is
  // not set going again.
  expect(sent).toEqual(['standing_goal_list'])
})

test('two pages that begin the same goal at once get one', async () => {
  const { goals, draft, before } = await plan()
  // The other page gets in just before this one's create. Clearing the hook first matters, as the
  // inner call creates a goal too and would otherwise call itself without end. The inner draft
  // wins, so `My book` is not used.
  before.set('standing_goal_create', () => {
    before.clear()
    return goals.standingGoalEnsureDraft(draft)
  })
  expect(await goals.standingGoalEnsureDraft({ ...draft, title: 'My book' })).toMatchObject({ title: 'Write a book' })
})

test('whoever has missed a change of a goal can’t change it', async () => {
  const { client, goals, draft, user } = await plan()
  const { goal_id, revision, definition } = await client.createStandingGoal(
    user.id,
    {
      definition: {
        target_agent_id: draft.targetAgentId,
        title: '',
        objective: draft.objective,
        constraints: [],
        completion: {
          risk_class: 'high_risk',
          success_criteria: [],
          evidence_requirements: ['A print'],
          failure_conditions: [],
          minimum_evidence_items: 2,
        },
        budget: {
          max_runs: 3,
          max_elapsed_millis: '99999999999999999999',
          max_model_tokens: '5000',
          max_tool_invocations: '50',
          max_consecutive_failures: 2,
        },
      },
    },
    'key',
  )
  // The elapsed time of twenty nines is cut to 9007199254740991, the largest safe integer, while
  // 5000 tokens stay as they are.
  expect(definition).toMatchObject({
    title: 'Write a book',
    completion: { risk_class: 'high_risk', evidence_requirements: ['A print'] },
    budget: { max_runs: 3, max_elapsed_millis: '9007199254740991', max_model_tokens: '5000' },
  })

  const edit = { expected_revision: revision, definition: { ...definition, title: 'Two books' } }
  const replaced = await client.replaceStandingGoal(user.id, goal_id, edit, 'key')
  expect(replaced.definition).toEqual(edit.definition)
  const changed = 'Standing Goal state changed concurrently'
  // The first replacement has used up the revision in `edit`, so repeating it or deleting with it
  // is refused.
  await expect(client.replaceStandingGoal(user.id, goal_id, edit, 'key')).rejects.toThrow(changed)
  await expect(client.deleteStandingGoal(user.id, goal_id, edit, 'key')).rejects.toThrow(changed)
  await expect(client.getStandingGoal('another', goal_id)).rejects.toThrow('does not belong')
  const start = { expected_goal_revision: replaced.revision, status: 'active', new_pursuit_id: 'first' } as const
  expect(await client.changeStandingGoalStatus(user.id, goal_id, start, 'key')).toMatchObject({
    status: 'active',
    pursuit: { pursuit_id: 'first' },
  })
  const [goal] = await goals.standingGoalList(user.id)
  // An active goal can't be confirmed as complete; it would have to be awaiting that.
  await expect(goals.standingGoalConfirmCompletion(goal!)).rejects.toThrow('is not awaiting')
})
