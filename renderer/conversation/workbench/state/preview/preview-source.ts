import { inject, type InjectionKey } from 'vue'
import type { LocationQuery } from 'vue-router'
import type { OtherWay } from '../../../../agent-runtime/session/turn-recall.ts'
import type { ComposerAttachment } from '../../../../agent-runtime/open-conversation/composer-attachments.ts'
import type { ComposerOperation } from '../../../../agent-runtime/open-conversation/conversation-controller.ts'
import type { StandingGoal } from '../../../../agent-runtime/goals/standing-goal.ts'
import type { ConversationCreationOptions } from '../../../../agent-runtime/open-conversation/creation-options.ts'
import type { ConversationEntry } from '../../../domain/entry.ts'
import type { MissionGraphApproval } from '../../../projections/mission-graph.ts'
import type { MissionGraphSummary } from '../../../projections/mission-summary.ts'
import type { ArtifactOpenActions } from '../../definitions/artifact-open-actions.ts'

/**
 * Shows the screen of a conversation in any state, without an agent behind it. The application itself provides none, so
 * its addresses below "/__vnext/" lead nowhere.
 */
export interface ConversationWorkbenchPreviewSource {
  /** The scene that the query asks for. */
  sceneOf(query: LocationQuery, options: { isNew: boolean }): PreviewScene
}

export interface PreviewScene {
  readonly creation: ConversationCreationOptions
  readonly entries: readonly ConversationEntry[]
  readonly otherWays?: readonly OtherWay[]
  /** A new conversation shows its entries in place of the landing. */
  readonly showsTimeline: boolean
  readonly missionGraph?: MissionGraphSummary
  readonly missionApproval?: MissionGraphApproval
  readonly goal?: StandingGoal
  readonly composerOperation?: ComposerOperation
  readonly syncState?: 'offline' | 'failed'
  readonly draft: string
  readonly attachments: readonly ComposerAttachment[]
  readonly artifactOpenActions?: ArtifactOpenActions
}

export const PREVIEW_SOURCE: InjectionKey<ConversationWorkbenchPreviewSource> = Symbol('conversation preview')

export function useConversationWorkbenchPreviewSource(): ConversationWorkbenchPreviewSource | undefined {
  return inject(PREVIEW_SOURCE, undefined)
}
