import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ContentAuthority } from '@quillstead/types/product-requests'
import { contentRefOf } from './wire-readers.ts'

/** What entitles to the contents that the record names. */
export function ledgerRecordAuthority(record: ProductLedgerRecord): ContentAuthority {
  const { record_id, conversation_seq, home_epoch } = record
  return { kind: 'ledger_record', record_id, conversation_seq, home_epoch }
}

/** The contents that will be read once the record is applied. */
export function listRecordContentRefs({ payload }: ProductLedgerRecord): ContentRef[] {
  if (payload.kind === 'output_frame') {
    return payload.content_ref && !payload.inline_utf8 ? [payload.content_ref] : []
  }
  const fields = CONTENT_FIELDS.get(payload.event_type) ?? []
  const references = fields.map((field) => contentRefOf(payload.data[field])).filter((one) => one !== undefined)
  return payload.event_type === 'artifact_version_committed' ? references.filter(isDocument) : references
}

/** Artifacts may be files of any kind and size. Those are read by whoever opens them. */
export function isDocument({ media_type }: ContentRef): boolean {
  return /^text\/markdown\b|[/+]json\b/i.test(media_type)
}

const CONTENT_FIELDS = new Map([
  ['message_imported', ['content_ref', 'projection_ref']],
  ['message_accepted', ['content_ref']],
  ['message_committed', ['content_ref']],
  ['message_partially_committed', ['content_ref']],
  ['tool_invocation_requested', ['request_ref']],
  ['tool_invocation_succeeded', ['result_ref']],
  ['tool_invocation_failed', ['diagnostic_result_ref']],
  ['interaction_requested', ['prompt_ref']],
  ['artifact_version_committed', ['content_ref']],
  ['note_segment_committed', ['content_ref']],
  ['coordination_context_projected', ['payload_ref']],
  ['delegation_context_projected', ['objective_ref']],
])
