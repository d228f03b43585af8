/*
 * Remembers which tool results were written to in place, so that showing a message again copies
 * just those. Writers change a result and mark its call under the message's index; the marks are
 * then read by `deepCopyToolResults` and removed by `clearDirtyState`, in that order. Marking
 * doesn't schedule a flush: the chat store picks the marks up when it next flushes.
 */
import type { ChatToolResult, TaskAgentOutput } from '../messages/chat-message.ts'

type ToolResults = Record<string, ChatToolResult>

interface DirtyCalls {
  /** Their result has changed as a whole. */
  fullDirty: Set<string>
  /** The agent behind them has said more. */
  outputsDirty: Set<string>
}

/**
 * Knows which results of tools have been changed in place, by the place of their message. Only those are copied when the
 * message is shown again.
 */
export class ToolResultDirtyTracker {
  /**
   * A mark belongs to a place in the list, not to a message, so the marks have to be cleared when
   * the list is emptied.
   */
  readonly #messages = new Map<number, DirtyCalls>()

  markFullDirty(index: number, toolCallId: string): void {
    const { fullDirty, outputsDirty } = this.#callsOf(index)
    // A call is in one set at most, and a full change outranks new outputs; `markOutputsDirty`
    // keeps to the same rule.
    outputsDirty.delete(toolCallId)
    fullDirty.add(toolCallId)
  }

  markOutputsDirty(index: number, toolCallId: string): void {
    const { fullDirty, outputsDirty } = this.#callsOf(index)
    if (!fullDirty.has(toolCallId)) outputsDirty.add(toolCallId)
  }

  hasDirtyData(index: number): boolean {
    // Entries arise only when something is marked, so having one is enough.
    return this.#messages.has(index)
  }

  getDirtyMessageIndices(): number[] {
    return [...this.#messages.keys()]
  }

  clearDirtyState(index: number): void {
    this.#messages.delete(index)
  }

  clearAllDirtyState(): void {
    this.#messages.clear()
  }

  reset(): void {
    this.clearAllDirtyState()
  }

  /** The same results, with copies in place of those that have changed. */
  deepCopyToolResults(index: number, results: ToolResults | undefined): ToolResults | undefined {
    // Without marks the very same object comes back, so its identity shows that nothing has
    // changed. Otherwise the marked results and each of their agent outputs are copied one level
    // deep, the others are shared, and a marked id without a result is skipped. The marks
    // themselves remain.
    const calls = this.#messages.get(index)
    if (!results || !calls) return results
    const copy = { ...results }
    for (const id of [...calls.fullDirty, ...calls.outputsDirty]) {
      const result = results[id]
      if (!result) continue
      const outputs = result.task_agent_outputs?.map((output) => ({ ...output }))
      copy[id] = { ...result, ...(outputs && { task_agent_outputs: outputs }) }
    }
    return copy
  }

  initializeToolResult(
    results: ToolResults,
    toolCallId: string,
  ): ChatToolResult & { task_agent_outputs: TaskAgentOutput[] } {
    // Writes into the record it is given: a missing result is created there, and an existing list
    // of outputs is kept.
    const result = (results[toolCallId] ??= {})
    return Object.assign(result, { task_agent_outputs: result.task_agent_outputs ?? [] })
  }

  addTaskAgentOutput(index: number, results: ToolResults, toolCallId: string, output: TaskAgentOutput): void {
    this.initializeToolResult(results, toolCallId).task_agent_outputs.push(output)
    this.markOutputsDirty(index, toolCallId)
  }

  updateToolResult(index: number, results: ToolResults, toolCallId: string, fields: Partial<ChatToolResult>): void {
    // Only the named fields are overwritten, but one given as undefined overwrites too.
    Object.assign((results[toolCallId] ??= {}), fields)
    this.markFullDirty(index, toolCallId)
  }

  #callsOf(index: number): DirtyCalls {
    const known = this.#messages.get(index)
    if (known) return known
    const calls = { fullDirty: new Set<string>(), outputsDirty: new Set<string>() }
    this.#messages.set(index, calls)
    return calls
  }
}

/**
 * Writers must mark on this instance, because it is the one that `useChatStore` reads.
 */
export const toolResultDirtyTracker = new ToolResultDirtyTracker()
