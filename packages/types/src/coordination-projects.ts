import type { ProductRecord } from './product-record.ts'
import type { ProjectTaskTarget } from './project-task-target.ts'

/** A piece of work that one conversation controls and that may be shared out as tasks. */
export interface ProductCoordinationProject extends ProductRecord {
  project_id: string
  tenant_id: string
  owner_principal_id: string
  title: string
  revision: string
  controller_assignment?: ProjectControllerAssignment
  coordination_lease?: ProjectCoordinationLease
  created_at: string
  updated_at: string
  archived_at?: string
}

/** Which conversation is to control a project. */
export interface ProjectControllerAssignment {
  assignment_id: string
  conversation_id: string
  starts_at: string
  expires_at?: string
  superseded_at?: string
  superseded_by?: string
}

/** Which conversation holds a project now. A higher fencing token outdates every command under a lower one. */
export interface ProjectCoordinationLease {
  lease_id: string
  holder_conversation_id: string
  fencing_token: string
  acquired_at: string
  expires_at: string
}

export interface ProductCoordinationProjectPage extends ProductRecord {
  projects: ProductCoordinationProject[]
  next_cursor?: { updated_at: string; project_id: string }
}

export interface ProjectTaskPage {
  project: ProductCoordinationProject
  tasks: ProjectTask[]
  next_cursor?: { work_item_id: string; project_revision: string }
}

export interface ProjectTask {
  /** At the revision and under the lease that the page's project has. */
  target: ProjectTaskTarget
  objective: string
  status: ProjectTaskStatus
  owner_conversation_id?: string
}

export type ProjectTaskStatus =
  | 'queued'
  | 'ready'
  | 'active'
  | 'blocked'
  | 'verifying'
  | 'completed'
  | 'superseded'
  | 'cancelled'
