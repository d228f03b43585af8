import { isJsonObject } from '@quillstead/types/json-object'
import type { SurfaceInput } from '../surfaces/surface-types.ts'

/** Whether a tool call that starts an agent on the command line has opened the panel. Its terminal comes soon. */
export function isWaitingForCliAgent({ payload }: SurfaceInput): boolean {
  const activation = payload?.terminalActivation
  if (!isJsonObject(activation) || activation.kind !== 'cli_agent_invoked') return false
  return [activation.runId, activation.toolCallId].every((id) => typeof id === 'string' && id.trim() !== '')
}
