/*
 * Names the events, commands and schema version for each stream that subscriptionStream can open.
 * An entry holds the commands to subscribe, activate and unsubscribe, and the member of a delivery
 * in which the item is found.
 */
import type { StreamKind } from './subscription-stream.ts'

/** What the shell streams to pages. */

const CATALOG: StreamKind = {
  name: 'Agent Runtime Conversation catalog',
  mismatch: 'Agent Runtime Conversation catalog stream schema mismatch',
  event: 'agent-runtime-conversation-catalog',
  schemaVersion: 'quillstead.desktop.agent-runtime-conversation-catalog-stream.v1',
  item: 'change',
  subscribe: 'agent_runtime_product_subscribe_conversation_catalog',
  activate: 'agent_runtime_product_activate_conversation_catalog_subscription',
  unsubscribe: 'agent_runtime_product_unsubscribe_conversation_catalog',
}

/**
 * Both catalogs share their event, schema version, activation and ending; the second differs in
 * how it subscribes and in its mismatch message. A change to CATALOG therefore reaches both.
 */
export const DESKTOP_STREAMS = {
  records: {
    name: 'Agent Runtime record',
    mismatch: 'Agent Runtime record stream schema mismatch',
    event: 'agent-runtime-records',
    schemaVersion: 'quillstead.desktop.agent-runtime-record-stream.v1',
    item: 'record',
    subscribe: 'agent_runtime_product_subscribe_records',
    activate: 'agent_runtime_product_activate_records_subscription',
    unsubscribe: 'agent_runtime_product_unsubscribe_records',
  },
  catalog: CATALOG,
  catalogV2: {
    ...CATALOG,
    mismatch: 'Agent Runtime Conversation Catalog V2 stream schema mismatch',
    subscribe: 'agent_runtime_product_subscribe_conversation_catalog_v2',
  },
} satisfies Record<string, StreamKind>
