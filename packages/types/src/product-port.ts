import type { ProductArtifactDetail, ProductArtifactPage } from './artifacts.ts'
import type {
  ProductConversationCatalogChangeV2,
  ProductConversationCatalogPageV2,
  ProductConversationReadReceiptAck,
} from './conversation-catalog.ts'
import type {
  ConversationLifecycle,
  ProductCommandAck,
  ProductConversation,
  ProductConversationPage,
  ProductInteraction,
} from './conversations.ts'
import type { ProductCoordinationProjectPage, ProjectTaskPage } from './coordination-projects.ts'
import type { ProductLedgerRecord, ProductRecordPage } from './ledger-records.ts'
import type { ProductFilePort } from './product-file-port.ts'
import type { ContentRef, ProductRecord } from './product-record.ts'
import type {
  ArchiveConversationRequest,
  CancelRequest,
  CatalogListOptions,
  ContentAuthority,
  CreateConversationRequest,
  EditAndResubmitMessageRequest,
  EnqueueRunControlRequest,
  ForkConversationContextRequest,
  GuardedRequest,
  ReadReceiptRequest,
  RespondInteractionRequest,
  RespondWebInteractionRequest,
  ResumeRunRequest,
  RetractMessageRequest,
  RetryRunRequest,
  SetConversationTitleRequest,
  SubmitMessageRequest,
} from './product-requests.ts'
import type { ProductProjection, ProductProjectionWindow, ProductReadBootstrap } from './projection.ts'
import type {
  ProductEditCheckpointReceipt,
  ProductEditTerminalReceipt,
  ProductFileEditSession,
  ProductResourceChangeSetReceipt,
  ProductResourceMutationReceipt,
  ProductResourcePage,
} from './resources.ts'
import type {
  ChangeStandingGoalStatusRequest,
  ConfirmStandingGoalCompletionRequest,
  CreateStandingGoalRequest,
  DeleteStandingGoalRequest,
  ProductStandingGoal,
  ProductStandingGoalList,
  ReplaceStandingGoalRequest,
  ResumeStandingGoalWaitRequest,
} from './standing-goals.ts'
import type { WorkspaceActivityPage } from './workspace-activity.ts'

/**
 * What the page reads of the agent runtime and asks of it. Aborted reads reject with the signal's reason. Writes carry
 * a key: the same key again never does the same thing twice.
 */
export interface AgentRuntimeProductPort
  extends
    ConversationPort,
    MessagePort,
    RunPort,
    ArtifactPort,
    ResourcePort,
    ContentPort,
    RecordPort,
    CatalogPort,
    StandingGoalPort {
  readonly files: ProductFilePort
}

/** The lists of which only the device on this computer has all. */
export interface DesktopCatalogPort {
  listConversations(options?: object): Promise<ProductConversationPage>
  workspaceActivity(workspaceIds: readonly string[]): Promise<WorkspaceActivityPage>
  listConversationCatalogV2(options: CatalogListOptions): Promise<ProductConversationCatalogPageV2>
  listCoordinationProjects(options?: object): Promise<ProductCoordinationProjectPage>
}

export interface ReadOptions {
  signal?: AbortSignal
}

export interface ConversationPort {
  createConversation(request: CreateConversationRequest, idempotencyKey: string): Promise<ProductCommandAck>
  getConversation(conversationId: string, options?: ReadOptions): Promise<ProductConversation>
  acknowledgeConversationSeenThrough(
    conversationId: string,
    request: ReadReceiptRequest,
  ): Promise<ProductConversationReadReceiptAck>
  listProjectTasks(
    projectId: string,
    conversationId: string,
    options?: Readonly<Record<string, unknown>>,
  ): Promise<ProjectTaskPage>
  archiveConversation(
    conversationId: string,
    request: ArchiveConversationRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  setConversationTitle(
    conversationId: string,
    request: SetConversationTitleRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  getConversationProjection(
    conversationId: string,
    preferredSnapshotId?: string,
    options?: ReadOptions,
  ): Promise<ProductProjection>
  /** Older history, in front of `before`. Sizes count messages, 100 at most. */
  getConversationProjectionWindow(
    conversationId: string,
    options: ReadOptions & { before?: string; limit?: number },
  ): Promise<ProductProjectionWindow>
  /** Everything that is needed to open a conversation, in one answer. */
  getConversationReadBootstrap(
    conversationId: string,
    options?: ReadOptions & { limit?: number; preferredSnapshotId?: string },
  ): Promise<ProductReadBootstrap>
  forkConversationContext(
    conversationId: string,
    request: ForkConversationContextRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  activateContextBranch(
    conversationId: string,
    branchId: string,
    request: GuardedRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
}

export interface MessagePort {
  submitMessage(
    conversationId: string,
    request: SubmitMessageRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  editAndResubmitMessage(
    conversationId: string,
    targetMessageId: string,
    request: EditAndResubmitMessageRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  retractMessage(
    conversationId: string,
    messageId: string,
    request: RetractMessageRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
}

export interface RunPort {
  retryRun(
    conversationId: string,
    sourceRunId: string,
    request: RetryRunRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  resumeRun(runId: string, request: ResumeRunRequest, idempotencyKey: string): Promise<ProductCommandAck>
  cancelRun(runId: string, request: CancelRequest, idempotencyKey: string): Promise<ProductCommandAck>
  enqueueRunControl(
    runId: string,
    request: EnqueueRunControlRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  getInteraction(interactionId: string): Promise<ProductInteraction>
  respondInteraction(
    interactionId: string,
    request: RespondInteractionRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
  cancelInteraction(interactionId: string, request: CancelRequest, idempotencyKey: string): Promise<ProductCommandAck>
  /** The device on this computer doesn't take these. */
  respondWebInteraction?(
    interactionId: string,
    request: RespondWebInteractionRequest,
    idempotencyKey: string,
  ): Promise<ProductCommandAck>
}

export interface ArtifactPort {
  getArtifact(artifactId: string): Promise<ProductArtifactDetail>
  listArtifacts(conversationId: string, options?: Readonly<Record<string, unknown>>): Promise<ProductArtifactPage>
}

/** The own files of conversations and projects, and their editing. */
export interface ResourcePort {
  listResourceChildren(
    conversationId: string,
    options?: Readonly<Record<string, unknown>>,
  ): Promise<ProductResourcePage>
  mutateResourceNode: ConversationWrite<ProductResourceMutationReceipt>
  createResourceFile: ConversationWrite<ProductResourceMutationReceipt>
  commitResourceChangeSet: ConversationWrite<ProductResourceChangeSetReceipt>
  beginFileEdit: ConversationWrite<ProductFileEditSession>
  resumeFileEdit(conversationId: string, sessionId: string): Promise<ProductFileEditSession>
  applyFileEdits: FileEditWrite<ProductEditCheckpointReceipt>
  finalizeFileEdit: FileEditWrite<ProductEditTerminalReceipt>
  abortFileEdit: FileEditWrite<ProductEditTerminalReceipt>
}

/** The shell tests these requests, each by its own rules. */
export type ResourceRequest = ProductRecord & Readonly<Record<string, unknown>>

type ConversationWrite<Receipt> = (
  conversationId: string,
  request: ResourceRequest,
  idempotencyKey: string,
) => Promise<Receipt>

type FileEditWrite<Receipt> = (
  conversationId: string,
  sessionId: string,
  request: ResourceRequest,
  idempotencyKey: string,
) => Promise<Receipt>

export interface ContentPort {
  /** Content comes as text or in base64. */
  putContent(
    request: ProductRecord & { media_type: string } & ({ utf8: string } | { base64: string }),
    idempotencyKey: string,
  ): Promise<ProductRecord & { content_ref: ContentRef }>
  /** Only services in the cloud take these two. */
  importContent(...details: readonly unknown[]): Promise<unknown>
  attachContent(...details: readonly unknown[]): Promise<unknown>
  /** `authority` says what entitles to the content; the device on this computer needs none. */
  readContent(
    reference: ContentRef,
    signal?: AbortSignal,
    conversationId?: string,
    authority?: ContentAuthority,
  ): Promise<Uint8Array>
}

export interface RecordPort {
  listRecords(conversationId: string, cursor: string, limit?: number, options?: ReadOptions): Promise<ProductRecordPage>
  /** Nothing happens before the first record is asked for. */
  subscribeRecords(
    conversationId: string,
    cursor: string,
    signal: AbortSignal,
    options?: { onConnected?: () => void },
  ): AsyncIterable<ProductLedgerRecord>
}

export interface CatalogPort {
  subscribeConversationCatalog(signal: AbortSignal): AsyncIterable<unknown>
  subscribeConversationCatalogV2(
    lifecycle: ConversationLifecycle,
    signal: AbortSignal,
  ): AsyncIterable<ProductConversationCatalogChangeV2>
}

/** Answers each time how the goal is now. */
export interface StandingGoalPort {
  listStandingGoals(conversationId: string): Promise<ProductStandingGoalList>
  getStandingGoal(conversationId: string, goalId: string): Promise<ProductStandingGoal>
  /** Only as a draft. A conversation has one unfinished goal at most. */
  createStandingGoal(
    conversationId: string,
    request: CreateStandingGoalRequest,
    idempotencyKey: string,
  ): Promise<ProductStandingGoal>
  replaceStandingGoal: GoalWrite<ReplaceStandingGoalRequest>
  changeStandingGoalStatus: GoalWrite<ChangeStandingGoalStatusRequest>
  confirmStandingGoalCompletion: GoalWrite<ConfirmStandingGoalCompletionRequest>
  /** What the agent has waited for is there. */
  resumeStandingGoalWait: GoalWrite<ResumeStandingGoalWaitRequest>
  deleteStandingGoal: GoalWrite<DeleteStandingGoalRequest, void>
}

type GoalWrite<Request, Answer = ProductStandingGoal> = (
  conversationId: string,
  goalId: string,
  request: Request,
  idempotencyKey: string,
) => Promise<Answer>
