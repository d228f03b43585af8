/*
 * Collects what agents report while they work on a tool call, and lets components follow it.
 * `addOutput`, `markCompleted` and `restoreFromHistory` all go through `#change`, which puts a new
 * state object into a reactive map; the computed values read that map and so follow the call they
 * were made for. States and their lists of outputs are never altered in place. Besides the version
 * in each state, one counter for the whole store rises with every change and every clearing.
 */
import { computed, type ComputedRef, shallowReactive, shallowRef } from 'vue'
import type { TaskAgentOutput } from '../messages/chat-message.ts'

/** What another agent has said and done for a tool call. Replaced whole with every change. */
export interface TaskAgentState {
  readonly outputs: readonly TaskAgentOutput[]
  readonly isStreaming: boolean
  /** Counts the changes. */
  readonly version: number
  readonly agentId?: string
  readonly agentName?: string
}

export type TaskAgentMetadata = Pick<TaskAgentState, 'agentId' | 'agentName'>

/**
 * A call counts as streaming from its first output on. This object is shared as the starting point
 * and is only ever spread, not written to.
 */
const NEW_STATE: TaskAgentState = { outputs: [], isStreaming: true, version: 0 }

/** The work of agents that work for another, by the tool call that has begun it. */
export class TaskAgentOutputsStore {
  /**
   * Shallow: Vue notices a state being set or deleted, but not a write inside one. That is why
   * changes replace the state.
   */
  readonly #states = shallowReactive(new Map<string, TaskAgentState>())
  readonly #version = shallowRef(0)

  /**
   * Agent id and name are taken over only if filled, so a later output without them doesn't erase
   * them. An output that arrives after completion is added without turning streaming on again.
   */
  addOutput(toolCallId: string, output: TaskAgentOutput): void {
    const { agent_id: agentId, agent_name: agentName } = output
    this.#change(toolCallId, (state) => ({
      outputs: withOutput(state.outputs, output),
      ...(agentId && { agentId }),
      ...(agentName && { agentName }),
    }))
  }

  getOutputs(toolCallId: string): readonly TaskAgentOutput[] {
    return this.getState(toolCallId)?.outputs ?? []
  }

  getState(toolCallId: string): TaskAgentState | undefined {
    return this.#states.get(toolCallId)
  }

  useOutputs(toolCallId: string): ComputedRef<readonly TaskAgentOutput[]> {
    // Also works before the first output: reading a missing key of a reactive map is tracked, so
    // adding that key updates the value.
    return computed(() => this.getOutputs(toolCallId))
  }

  useMetadata(toolCallId: string): ComputedRef<TaskAgentMetadata & { isStreaming: boolean }> {
    return computed(() => {
      // A call without a state reads as not streaming, unlike `NEW_STATE`.
      const { agentId, agentName, isStreaming = false } = this.getState(toolCallId) ?? {}
      return { agentId, agentName, isStreaming }
    })
  }

  hasOutputs(toolCallId: string): boolean {
    return this.getOutputs(toolCallId).length > 0
  }

  markCompleted(toolCallId: string): void {
    // Without the check, completing an unknown call would create an empty state for it.
    if (this.#states.has(toolCallId)) this.#change(toolCallId, () => ({ isStreaming: false }))
  }

  restoreFromHistory(
    toolCallId: string,
    outputs: readonly TaskAgentOutput[],
    { agentId, agentName }: TaskAgentMetadata = {},
  ): void {
    const known = { ...(agentId && { agentId }), ...(agentName && { agentName }) }
    this.#change(toolCallId, () => ({ outputs: [...outputs], isStreaming: false, ...known }))
  }

  /**
   * The next state for this call starts again at version 1, while the counter of the store keeps
   * rising.
   */
  clear(toolCallId: string): void {
    this.#states.delete(toolCallId)
    this.#version.value += 1
  }

  clearAll(): void {
    this.#states.clear()
    this.#version.value += 1
  }

  getGlobalVersion(): number {
    return this.#version.value
  }

  #change(toolCallId: string, change: (state: TaskAgentState) => Partial<TaskAgentState>): void {
    const state = this.#states.get(toolCallId) ?? NEW_STATE
    // The version comes last, so a change can't override it. A first output takes it from 0 to 1,
    // a second to 2.
    this.#states.set(toolCallId, { ...state, ...change(state), version: state.version + 1 })
    this.#version.value += 1
  }
}

/** Some outputs say more about an earlier one, whose place they take. */
function withOutput(outputs: readonly TaskAgentOutput[], output: TaskAgentOutput): readonly TaskAgentOutput[] {
  const { type, tool_call_status: status } = output
  const isSameCall = (other: TaskAgentOutput) =>
    other.type === type && other.tool_call_status?.tool_call_id === status?.tool_call_id

  if (type === 'tool_call_start' && status?.tool_call_id) {
    // A repeated start takes the place of the first one, so the call keeps its position among the
    // outputs.
    const index = outputs.findIndex(isSameCall)
    if (index >= 0) return outputs.with(index, output)
  }
  if (type === 'tool_call_executing' && status?.tool_call_id && status.raw_arguments) {
    // Looks for an earlier output of the same type, not for the start. The new status fields are
    // laid over the old ones; without a match the index is -1, `earlier` is undefined and the
    // output is appended below.
    const index = outputs.findLastIndex(isSameCall)
    const earlier = outputs[index]
    if (earlier) {
      return outputs.with(index, { ...earlier, tool_call_status: { ...earlier.tool_call_status, ...status } })
    }
  }
  const last = outputs.at(-1)
  // Joins neighbouring texts only: "Hel" and "lo" become "Hello", but a tool call between them
  // leaves two texts.
  if (type === 'text' && last?.type === 'text') {
    const content = (last.content ?? '') + (output.content ?? '')
    return outputs.with(-1, { ...last, content, timestamp: output.timestamp ?? last.timestamp })
  }
  return [...outputs, output]
}
