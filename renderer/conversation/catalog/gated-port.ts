/*
 * Puts a wait for the device's control plane before each catalog call, then hands arguments and
 * results through unchanged. When that wait fails, the client isn't called and the caller gets the
 * error.
 */
import type { DesktopAgentRuntimeClient } from '../../agent-runtime/port/desktop-client.ts'
import type { DesktopSessionRuntime } from '../../agent-runtime/readiness/session-runtime.ts'
import type { ConversationCatalogPort } from './catalog-records.ts'

/** The catalog of the agent's device, which starts for whoever asks. */
export function createGatedCatalogPort(
  client: Pick<DesktopAgentRuntimeClient, keyof ConversationCatalogPort>,
  runtime: Pick<DesktopSessionRuntime, 'ensureControlPlaneReadyForRead'>,
): ConversationCatalogPort {
  return {
    async listConversationCatalogV2(options) {
      await runtime.ensureControlPlaneReadyForRead('conversation_catalog:list')
      return client.listConversationCatalogV2(options)
    },
    async acknowledgeConversationSeenThrough(conversationId, request) {
      await runtime.ensureControlPlaneReadyForRead('conversation_catalog:acknowledge')
      return client.acknowledgeConversationSeenThrough(conversationId, request)
    },
    // As a generator it does nothing, not even wait for readiness, until somebody starts to
    // iterate.
    async *subscribeConversationCatalogV2(lifecycle, signal) {
      await runtime.ensureControlPlaneReadyForRead('conversation_catalog:subscribe')
      // The subscriber may have left during the wait; then the stream ends without the client
      // being asked.
      if (!signal.aborted) yield* client.subscribeConversationCatalogV2(lifecycle, signal)
    },
  }
}
