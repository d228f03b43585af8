import type { RunJournal, ToolCallSheet } from '../ledger/run-journal.ts'
import type { ToolWords } from '../tool-contract/tool.ts'
import { parseObject } from './tool-results.ts'

/** So often a model makes the same call with the same result before it is told, and before its run ends. */
export const MANY_REPETITIONS = 10
export const MAX_REPETITIONS = 13

/**
 * Calls that are made again and again, with how often by then, since any other has brought something new. Whoever waits
 * for something has to look again.
 */
export function repetitionsIn(
  journal: RunJournal,
  tools: ReadonlyMap<string, ToolWords>,
  calls: readonly ToolCallSheet[],
): ReadonlyMap<ToolCallSheet, number> {
  /** Also for the user. */
  function hasWaited({ toolKey, status, request, result, answer }: ToolCallSheet): boolean {
    if (typeof answer === 'object') return true
    const waits = status === 'completed' ? tools.get(toolKey)?.waits : undefined
    return waits?.(parseObject(journal.load(request)), parseObject(journal.load(result!))) ?? false
  }

  const repetitions = new Map<ToolCallSheet, number>()
  const known = new Set<string>()
  let latest = new Map<string, { call: ToolCallSheet; times: number }>()
  for (const call of calls) {
    const content = [call.toolKey, call.request.contentId?.value, call.result?.contentId?.value].join(' ')
    if (!known.has(content)) latest = new Map()
    known.add(content)
    const times = (latest.get(content)?.times ?? 0) + 1
    latest.set(content, { call, times })
    const isMany = times >= MANY_REPETITIONS && ![...latest.values()].some((one) => hasWaited(one.call))
    if (isMany) repetitions.set(call, times)
  }
  return repetitions
}
