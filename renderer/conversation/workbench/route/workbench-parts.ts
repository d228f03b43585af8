/*
 * Narrows the workbench to what each region may use, with types derived from what useWorkbench
 * returns. Nothing here exists at runtime, and a key that disappears from that return value fails
 * to compile here. Larger regions are intersections over smaller ones, so a landing or decision
 * region can hand its own parts to a composer unchanged.
 */
import type { Workbench } from './use-workbench.ts'

// What each region of the screen has of the workbench. One that holds another has what that needs, too.

export type TimelineUnitParts = Pick<
  Workbench,
  | 'artifactOpenActions'
  | 'binding'
  | 'entryActions'
  | 'place'
  | 'questionAnswers'
  | 'routeState'
  | 'surfaceOrchestration'
  | 'timeline'
>

export type TimelineParts = TimelineUnitParts & Pick<Workbench, 'errors' | 'routeLoader'>

export type GoalParts = Pick<Workbench, 'place' | 'sending' | 'standingGoals'>

/**
 * Place and sending come in through GoalParts, so a change there reaches this type too.
 */
export type ActivityParts = GoalParts & Pick<Workbench, 'binding' | 'conversationSurfaces' | 'routeState'>

export type ComposerParts = Pick<
  Workbench,
  'agentWork' | 'binding' | 'capabilities' | 'errors' | 'place' | 'routeLoader' | 'routeState' | 'runtime' | 'sending'
>

export type LandingParts = ComposerParts & Pick<Workbench, 'landing'>

export type DecisionParts = ComposerParts &
  Pick<Workbench, 'attentionDock' | 'conversationSurfaces' | 'folderSharing' | 'missionPlans' | 'questionAnswers'>

export type SurfaceParts = Pick<
  Workbench,
  | 'artifactOpenActions'
  | 'conversationSurfaces'
  | 'errors'
  | 'resolvePreviewTarget'
  | 'sending'
  | 'surfaceContent'
  | 'surfaceOrchestration'
>

export type ControlsParts = Pick<
  Workbench,
  'capabilities' | 'conversationSurfaces' | 'folderSharing' | 'quickAccess' | 'routeLoader' | 'routeState'
>
