import type { MessageInitShape } from '@bufbuild/protobuf'
import type {
  HostedDeviceResourceReply,
  HostedDeviceResourceRequest,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import type {
  WorkspaceTransferReplySchema,
  WorkspaceTransferRequest,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import type { LocalHostedLanePurpose } from '@quillstead/agent-protocol/local_hosted_client'
import type { LENDING } from '../../wire/relay-messages.ts'
import type { Conversations } from '../conversations.ts'
import type { KeptTexts } from '../files/kept-texts.ts'
import type { SlidePreviews } from '../files/slide-previews.ts'
import type { RunRequest } from '../ledger/run-admission.ts'
import type { SharedProjectRow } from '../ledger/tables/shared-projects.ts'
import type { ProjectMember, ProjectStore } from './project-store.ts'

/** What a device does that is the home of a shared project, for its owner's own pages and for members alike. */
export interface Home {
  /** Whoever it is for has been told by the relay, or is the owner. Nothing in a record changes that. */
  open(purpose: LocalHostedLanePurpose, principalId: string): Lane
}

export type CreateHome = (options: HomeOptions) => Home

export interface HomeOptions {
  project: SharedProjectRow
  ledger: Conversations
  store: ProjectStore
  members: ProjectMembers
  /** Other homes on this device, for whoever asks about several projects at once. */
  neighbour?(projectId: string): Omit<HomeOptions, 'ledger'> | undefined
  parts?: HomeParts
  /** What is in documents and presentations. Without it they can only be downloaded. */
  documents?: { texts: KeptTexts; slides: SlidePreviews }
  /** Gets what nobody expected. The member learns only that something isn't available. */
  onUnexpected?(error: unknown): void
}

/** Pages open only the first three kinds. */
export type LanePurpose = LocalHostedLanePurpose | typeof LENDING

/** Carries records between one member and the home. */
export interface Lane {
  /** False while too many records wait: the same one must be offered again. Throws once the lane is closed. */
  send(record: Uint8Array): boolean
  /** One at a time. Rejects once the lane is closed. */
  receive(): Promise<Uint8Array>
  close(): void
}

/** Who may do what at this moment. It is asked anew at each request. */
export interface ProjectMembers {
  /** The owner is one too, and may do everything. */
  find(principalId: string): ProjectMember | undefined
}

/** Whatever is missing here is refused as not available. */
export interface HomeParts {
  /** Versions, uploads and publications. Whoever uploads or publishes has been asked for the right to. */
  files?(visitor: Visitor): Answerer<WorkspaceTransferRequest, { result: WorkspaceTransferResult }>
  runs?: SharedRuns
  /** What the devices of members lend. */
  resources?(visitor: Visitor): Answerer<HostedDeviceResourceRequest, HostedDeviceResourceReply>
}

/** One member on one lane. */
export interface Visitor {
  readonly projectId: string
  readonly principalId: string
  /** At this moment. */
  mayEditFiles(): boolean
}

/** Answers the requests of one kind, several at a time. Refuses by a `HomeRefusal` with a code of that kind. */
export interface Answerer<Request extends { operation: unknown }, Reply extends { result: unknown }> {
  answer(operation: Request['operation']): Promise<Reply['result']>
  /** The lane is closed. What it has begun is let go of. */
  close(): void
}

export type WorkspaceTransferResult = NonNullable<MessageInitShape<typeof WorkspaceTransferReplySchema>['result']>

/** The agent's work for members, which runs on the home. */
export interface SharedRuns {
  /** With which model and leave it works. Without a model the run fails with a sentence that all members read. */
  requestFor(conversationId: string): Omit<RunRequest, 'participantId'>
}

/** Answered to a member as a failure with this code. */
export class HomeRefusal extends Error {
  override readonly name = 'HomeRefusal'
  readonly code: number

  constructor(code: number) {
    super(`The home refuses: ${code}`)
    this.code = code
  }
}

/** Of conversations and files alike. */
export const REFUSAL = {
  invalid: 1,
  notAllowed: 2,
  /** This transfer or snapshot isn't open. */
  closed: 3,
  tooMuch: 4,
  changed: 5,
  notAvailable: 6,
} as const
