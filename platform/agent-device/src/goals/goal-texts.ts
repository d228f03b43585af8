import type { StandingGoal } from '@quillstead/agent-protocol/standing_goal'

/** Beside whatever the agent is told in the conversation, however long that gets. */
export function instructionsAbout(goal: StandingGoal): string {
  return [
    'The user has set a goal for this conversation. You work towards it step by step, also by yourself.',
    ...definitionOf(goal),
  ].join('\n\n')
}

/** What the agent is told to do next, in place of a message of the user's. */
export function nextStep(found: string): string {
  return [
    'The goal isn’t reached yet. Go on by yourself, as far as you get in one go. The user doesn’t read along now: ask ' +
      'only for what you can’t find out or decide.',
    ...section('What is known of the last step', found === '' ? [] : [found]),
  ].join('\n\n')
}

/** What somebody needs to judge how far the agent has come. */
export function questionAbout(goal: StandingGoal, found: string, workDone: string): string {
  const { evidenceRequirements, minimumEvidenceItems, failureConditions } = goal.completion!
  return [
    ...definitionOf(goal),
    ...section('It has failed when', failureConditions),
    ...section(`Evidence that must be there, ${minimumEvidenceItems} items at least`, evidenceRequirements),
    ...section('What was found after the step before', found === '' ? [] : [found]),
    `What was said and done since the goal was set, the latest at the end:\n\n${workDone}`,
  ].join('\n\n')
}

function definitionOf({ objective, constraints, completion }: StandingGoal): string[] {
  return [
    `The goal:\n${Buffer.from(objective).toString()}`,
    ...section('On the way there', constraints),
    ...section('It is reached when', completion!.successCriteria),
  ]
}

function section(title: string, items: readonly string[]): string[] {
  return items.length === 0 ? [] : [`${title}:\n${items.map((item) => `- ${item}`).join('\n')}`]
}
