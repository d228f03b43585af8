import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import type { LedgerPosition } from '@quillstead/types/product-record'
import type { DeviceModelRoute } from '@quillstead/types/product-requests'
import type { AttachmentRef, ProductReadBootstrap } from '@quillstead/types/projection'
import type { ConversationId } from '../../conversation/domain/identifiers.ts'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import type { ProjectionLogger, RuntimeDurableProjection } from '../../conversation/ledger/durable-projection.ts'
import type { LedgerProjectionState } from '../../conversation/ledger/projection-types.ts'
import type { ModelSelection } from '../../model-connections/model-records.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'
import type { AttachmentImporter } from '../commands/conversation-command.ts'
import type { StandingGoalDraft } from '../goals/standing-goal-client.ts'
import type { StandingGoal } from '../goals/standing-goal.ts'

/** What the commands of a conversation work with: the session that keeps it open. */
export interface SessionContext {
  readonly conversationId: string
  readonly port: SessionPort
  readonly options: RuntimeConversationSessionOptions
  /** Begins every line of the session in the log. */
  readonly label: string
  readonly durable: Pick<RuntimeDurableProjection, 'open' | 'refresh' | 'recordAdmission' | 'view'>
  readonly projector: Pick<LedgerProjectionState, 'messages' | 'runs' | 'activeRunIds'>
  /** What messages of the conversation have brought already, by content id. */
  readonly knownAttachmentRefs: ReadonlyMap<string, AttachmentRef>
  /** Made anew. */
  projection(): ConversationSnapshot
  /** The one that was made last, if there is one. */
  lastProjection(): ConversationSnapshot
  /** The end of the ledger, as far as the session knows it at this moment. */
  expectedCursor(): LedgerPosition
  /** Refuses what is meant for another conversation, and what nobody waits for any more. */
  guard(command: { readonly conversationId: ConversationId }, cancellation: Cancellation): void
}

export type SessionPort = Pick<
  AgentRuntimeProductPort,
  | 'getConversation'
  | 'listRecords'
  | 'submitMessage'
  | 'retractMessage'
  | 'cancelRun'
  | 'resumeRun'
  | 'retryRun'
  | 'respondInteraction'
  | 'respondWebInteraction'
  | 'cancelInteraction'
  | 'putContent'
  | 'forkConversationContext'
  | 'activateContextBranch'
>

export interface RuntimeConversationSessionOptions {
  /** Begins the keys that the session makes itself. */
  idempotencyPrefix: string
  crypto: { randomUuid(): string; sha256(text: string): Promise<string> }
  attachmentImporter: AttachmentImporter
  /** Who answers questions of the agent here: the user at this device, or one who reaches it over the web. */
  interactionResponseAuthority: 'device_user_presence' | 'web_user_input'
  /** Without it no goal starts. */
  standingGoals?: GoalStarter
  /** Finds how the device reaches a model of the user's own. Without it only others can be chosen. */
  modelSelectionRoute?: { resolve(selection: ModelSelection): Promise<DeviceModelRoute> }
  onFileSourcesChanged?(conversationId: string): void
  /** Hands over what has been read of the conversation already, once. */
  takeInitialReadBootstrap?(): ProductReadBootstrap | undefined
  diagnosticLabel?: string
  logger?: ProjectionLogger
}

export interface GoalStarter {
  ensureDraft(draft: StandingGoalDraft): Promise<StandingGoal>
  /** From now on the agent pursues the goal, beginning with this run. */
  activateWithRun(goal: StandingGoal, runId: string): Promise<StandingGoal>
}
