import type { DesktopSessionRuntime } from '../../agent-runtime/readiness/session-runtime.ts'

/** What the gate asks of the page's `desktopSessionRuntime`. */
export type ReadGate = Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>

/** Whoever asks the agent about skills or tool servers waits here first, so that it is there. */
export async function ensureProductReadable(
  runtime: ReadGate,
  product: 'skill_product' | 'mcp_product',
  operation: string,
): Promise<void> {
  const { state, status } = runtime.getSnapshot()
  if (state === 'ready' && status?.ready !== false) return
  await runtime.ensureControlPlaneReadyForRead(`${product}:${operation}`)
}
