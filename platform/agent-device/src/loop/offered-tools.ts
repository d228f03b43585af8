import { errorTrace } from '../error-trace.ts'
import type { RunSheet } from '../ledger/run-journal.ts'
import type { DeviceLog } from '../surroundings.ts'
import type { Tool, ToolRound, ToolSource } from '../tools/tool.ts'
import type { Workplace } from '../tools/workplace.ts'
import { QUESTION_TOOL } from './questions.ts'

/** What all sources have for a run. It may be something else at the next moment. */
export interface OfferedTools {
  for(sheet: RunSheet, workplace: Workplace): readonly Tool[]
  /** Everything that has been offered so far, by key: results are told in the words of their tool. */
  readonly known: ReadonlyMap<string, Tool>
}

export function createOfferedTools(sources: readonly ToolSource[], log: DeviceLog): OfferedTools {
  const known = new Map<string, Tool>()

  function toolsOf(source: ToolSource, round: ToolRound): readonly Tool[] {
    try {
      return source.tools(round)
    } catch (error) {
      log.warn('tool_source_failed', errorTrace(error))
      return []
    }
  }

  return {
    known,
    for({ conversationId, runId, kind, route }, { folder }) {
      const isSubAgent = kind === 'delegation'
      const round = { conversationId, runId, folder, canSee: route?.vision ?? false, isSubAgent }
      const byName = new Map<string, Tool>()
      for (const tool of sources.flatMap((source) => toolsOf(source, round))) {
        // Providers refuse a request with two alike, or with a name of another kind.
        const isUsable = NAME.test(tool.name) && tool.name !== QUESTION_TOOL.name && !byName.has(tool.name)
        if (!isUsable) continue
        byName.set(tool.name, tool)
        known.set(tool.key, tool)
      }
      return [...byName.values()]
    },
  }
}

const NAME = /^[\w-]{1,64}$/
