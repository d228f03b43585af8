import { TEST_MODEL } from '@quillstead/test-model-provider/server'
import type { ModelConnectionRecord } from '@quillstead/types/model-connections'
import type { RuntimeProductPort } from '../../shell/agent-runtime-device/product-port/runtime-product-port.ts'
import type { Application } from './signed-in-application.ts'

/** As a page names the model of a message. */
export function routeOf({ connection_id, credential_ref, base_url, api_mode }: ModelConnectionRecord) {
  return {
    route_kind: 'device_direct',
    connection_id,
    model_id: TEST_MODEL,
    credential_ref,
    vision: false,
    provider: { base_url, api_format: api_mode },
  }
}

/** What users do in a conversation, by way of the window's bridge. */
export function portOver({ agent }: Pick<Application, 'agent'>): RuntimeProductPort {
  const port: Partial<RuntimeProductPort> = {
    createConversation: (request, idempotencyKey) => agent('product_create_conversation', { request, idempotencyKey }),
    getConversation: (conversationId) => agent('product_get_conversation', { conversationId }),
    getConversationProjection: (conversationId) => agent('product_get_projection', { conversationId }),
    submitMessage: (conversationId, request, idempotencyKey) =>
      agent('product_submit_message', { conversationId, request, idempotencyKey }),
    retryRun: (conversationId, sourceRunId, request, idempotencyKey) =>
      agent('product_retry_run', { conversationId, sourceRunId, request, idempotencyKey }),
  }
  return port as RuntimeProductPort
}
