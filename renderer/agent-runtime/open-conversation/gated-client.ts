import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import type { DesktopSessionRuntime } from '../readiness/session-runtime.ts'

/** What an open conversation asks of the agent again and again, while that may go and come back. */
const GATED = [
  'getConversation',
  'getConversationReadBootstrap',
  'submitMessage',
  'retractMessage',
  'cancelRun',
  'resumeRun',
  'retryRun',
  'respondInteraction',
  'cancelInteraction',
  'forkConversationContext',
] as const satisfies readonly (keyof AgentRuntimeProductPort)[]

type Gate = Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>

/** Starts the agent for whoever needs it, when it isn't there, and has them wait for it. */
export async function ensureAgentReady(runtime: Gate, operation: string): Promise<void> {
  const { state, status } = runtime.getSnapshot()
  if (state === 'ready' && status?.ready !== false) return
  await runtime.ensureControlPlaneReadyForRead(`conversation:${operation}`)
}

export function gatedClient<Client extends AgentRuntimeProductPort>(client: Client, runtime: Gate): Client {
  const gated = GATED.map((name) => {
    const ask = client[name] as (...values: unknown[]) => Promise<unknown>
    const askWhenReady = async (...values: unknown[]) => {
      await ensureAgentReady(runtime, name)
      return ask(...values)
    }
    return [name, askWhenReady]
  })
  return {
    ...client,
    ...(Object.fromEntries(gated) as Pick<Client, (typeof GATED)[number]>),
    async *subscribeRecords(...[conversationId, cursor, signal, options]) {
      await ensureAgentReady(runtime, 'subscribeRecords')
      if (!signal.aborted) yield* client.subscribeRecords(conversationId, cursor, signal, options)
    },
  } satisfies AgentRuntimeProductPort
}
