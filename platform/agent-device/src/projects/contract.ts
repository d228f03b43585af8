import type { LocalHostedLanePurpose } from '@quillstead/agent-protocol/local_hosted_client'
import type { Conversations } from '../conversations.ts'
import type { SharedProjectRow } from '../ledger/project-tables.ts'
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
}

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
