import { contentRecord, uuid } from './messages.fixture.ts'

/** Valid records of file queries for one conversation, as changed by `part`. */

export const TARGET = { conversation_id: uuid(1) }

export const reference = {
  schema: 'quillstead.file-reference.v1',
  ...TARGET,
  scope: 'conversation',
  source: { kind: 'artifact', artifact_id: uuid(2) },
  revision: 'r1',
} as const

/** Of a file among the project's or the work's resources. */
export function resourceReference(number: number, scope: 'project' | 'work' = 'project') {
  return { ...reference, scope, source: { kind: 'resource', node_id: uuid(number) } } as const
}

export function fileEntry(part: object = {}) {
  return {
    file_ref: reference,
    name: 'Report.txt',
    is_directory: false,
    media_type: 'text/plain',
    byte_length: 5,
    native_workspace_id: null,
    modified_at_ms: -1,
    associated_at_ms: null,
    semantic_kind: null,
    availability: 'available',
    ...part,
  }
}

/** Content that may be opened. */
export function fileContent(number: number, part: object = {}) {
  return { ...contentRecord(number), ...part }
}
