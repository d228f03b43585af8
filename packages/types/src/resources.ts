import type { ContentRef, ProductRecord } from './product-record.ts'

/** Who resources belong to: the project of a conversation, or the conversation itself when it has none. */
export type ResourceScope =
  | { project_id: string; conversation_scope_id?: undefined }
  | { conversation_scope_id: string; project_id?: undefined }

/** A folder, or a file whose content is an artifact. */
export interface ProductResourceNode {
  node_id: string
  is_result: boolean
  parent_node_id?: string
  /** Where a node in the trash was before. */
  original_parent_node_id?: string
  name: string
  kind: 'folder' | 'file'
  lifecycle: 'active' | 'trashed'
  file_artifact_id?: string
  sort_key: string
  actor_principal_id: string
  source_conversation_id?: string
  source_invocation_id?: string
  source_tool_key?: string
  created_at: string
  updated_at: string
  revision: string
}

export type ProductResourcePage = ProductRecord &
  ResourceScope & {
    revision: string
    nodes: ProductResourceNode[]
    next_offset?: number
  }

/** Receipts say `duplicate` when the same request was carried out before. */
export type ProductResourceMutationReceipt = ProductRecord &
  ResourceScope & {
    node: ProductResourceNode
    previous_revision: string
    revision: string
    duplicate: boolean
  }

export type ProductResourceChangeSetReceipt = ProductRecord &
  ResourceScope & {
    previous_revision: string
    revision: string
    /** In the order of the change set. */
    mutations: ResourceChangeSetMutation[]
    duplicate: boolean
  }

export interface ResourceChangeSetMutation {
  mutation_key: string
  node: ProductResourceNode
  artifact_version_id?: string
  file_version?: string
}

export type FileEditState = 'open' | 'finalizing' | 'committed' | 'aborted' | 'conflicted' | 'expired'

/** A file that is being edited, up to its latest checkpoint. */
export type ProductFileEditSession = ProductRecord &
  ResourceScope & {
    session_id: string
    file_node_id: string
    file_artifact_id: string
    base_version: string
    state: FileEditState
    session_revision: string
    /** The number that the next operation must carry. */
    next_sequence: string
    checkpoint_ref: ContentRef
    format_adapter: string
    expires_at: string
  }

export interface ProductEditCheckpointReceipt extends ProductRecord {
  session_id: string
  operation_id: string
  sequence: string
  session_revision: string
  next_sequence: string
  checkpoint_ref: ContentRef
  duplicate: boolean
}

export interface ProductEditTerminalReceipt extends ProductRecord {
  session_id: string
  state: FileEditState
  session_revision: string
  artifact_version_id?: string
  file_version?: string
  duplicate: boolean
}
