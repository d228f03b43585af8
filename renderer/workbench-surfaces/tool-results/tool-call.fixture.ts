import type { ToolCallView } from './types/calls.ts'

/** A call that has ended well, unless told otherwise. */
export function aCall(name: string, fields: Partial<ToolCallView> = {}): ToolCallView {
  return {
    id: 'call',
    kind: 'tool',
    toolCallId: 'tool-call',
    runId: 'run',
    occurredAt: 1,
    name,
    phase: 'complete',
    executionStatus: 'complete',
    error: false,
    ...fields,
  }
}
