import type { DescMessage, MessageInitShape } from '@bufbuild/protobuf'
import type { ProjectWorkspaceScope } from '@quillstead/agent-protocol/common'
import type {
  HostedProjectExecuteRequest,
  HostedProjectExecuteResponseSchema,
  LocalHostedLanePurpose,
  LocalReplicaSummarySchema,
} from '@quillstead/agent-protocol/local_hosted_client'
import type { Lane } from '../contract.ts'

/** A project that a page of this device has open, whoever's it is. */
export interface LocalProject {
  readonly projectId: string
  /** Who is signed in. */
  readonly principalId: string
  readonly scope: ProjectWorkspaceScope
  /** Fails at once when its home can't be reached. */
  openLane(purpose: LocalHostedLanePurpose): Promise<Lane>
}

/**
 * What this device keeps of projects and lends to them: consents, replicas, folders for other editors and resources.
 * Each capability answers the actions of a page that are its own; what nobody answers is refused as not available.
 */
export interface LocalCapability {
  actions: LocalActions
  /** The copies that the device keeps of a project. Told with each state of the client. */
  replicasOf?(project: LocalProject): Omit<Fields<typeof LocalReplicaSummarySchema>, 'projectHandle'>[]
}

export type LocalActions = {
  [Name in LocalActionName]?: (value: LocalAction<Name>, page: LocalPage) => LocalResult | Promise<LocalResult>
}

/** The page that asks. */
export interface LocalPage {
  readonly principalId: string
  /** By its handle. Fails unless it is open. */
  project(handle: string): LocalProject
}

type Action = Exclude<HostedProjectExecuteRequest['action'], { case: undefined }>
type LocalAction<Name> = Extract<Action, { case: Name }>['value']
export type LocalActionName = Exclude<
  Action['case'],
  'openProject' | 'openLane' | 'sendRecord' | 'closeLane' | 'closeProject' | 'homeActivityAccess'
>
/** The part of the response that belongs to the action. */
export type LocalResult = Omit<Fields<typeof HostedProjectExecuteResponseSchema>, 'state' | 'handle'>

/** Of a message that isn't made yet. */
export type Fields<Schema extends DescMessage> = Exclude<MessageInitShape<Schema>, { $typeName: string }>
