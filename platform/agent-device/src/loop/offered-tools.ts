import { errorTrace } from '../error-trace.ts'
import type { RunSheet } from '../ledger/run-journal.ts'
import type { DeviceLog } from '../surroundings.ts'
import type { Tool, ToolRound, ToolSource, ToolWords } from '../tool-contract/tool.ts'
import type { Workplace } from '../tool-contract/workplace.ts'
import { DELEGATION_KEY, DELEGATION_TOOL } from './delegation.ts'
import { QUESTION_TOOL } from './questions.ts'

/**
 * What the loop sees to by itself. Only whoever answers the user may have others work, and nobody can answer a question
 * in a messenger but by the next message.
 */
export function ownTools({ kind, chat, isShared }: RunSheet) {
  return [...(kind === 'delegation' || isShared ? [] : [DELEGATION_TOOL]), ...(chat ? [] : [QUESTION_TOOL])]
}

const OWN_NAMES: ReadonlySet<string> = new Set([DELEGATION_TOOL.name, QUESTION_TOOL.name])

/** What all sources have for a run. It may be something else at the next moment. */
export interface OfferedTools {
  for(sheet: RunSheet, workplace: Workplace, isNarrow?: boolean): readonly Tool[]
  instructions(sheet: RunSheet, workplace: Workplace): string[]
  reminders(sheet: RunSheet, workplace: Workplace): string[]
  /** Everything that has been offered so far, by key: results are told in the words of their tool. */
  readonly known: ReadonlyMap<string, ToolWords>
}

export function createOfferedTools(sources: readonly ToolSource[], log: DeviceLog): OfferedTools {
  const known = new Map<string, ToolWords>([[DELEGATION_KEY, DELEGATION_TOOL]])

  function askAll<Answer>({ isShared }: ToolRound, ask: (source: ToolSource) => readonly Answer[]): Answer[] {
    const asked = isShared ? sources.filter(({ servesMembers }) => servesMembers) : sources
    return asked.flatMap((source) => {
      try {
        return ask(source)
      } catch (error) {
        log.warn('tool_source_failed', errorTrace(error))
        return []
      }
    })
  }

  function wordsOf(
    sheet: RunSheet,
    workplace: Workplace,
    ask: (source: ToolSource, round: ToolRound) => string | null | undefined,
  ): string[] {
    const round = roundOf(sheet, workplace)
    return askAll(round, (source) => [ask(source, round) ?? '']).filter((words) => words !== '')
  }

  return {
    known,

    for(sheet, workplace, isNarrow = false) {
      const round = { ...roundOf(sheet, workplace), ...(isNarrow && { isNarrow }) }
      const byName = new Map<string, Tool>()
      for (const tool of askAll(round, (source) => source.tools(round))) {
        // Providers refuse a request with two alike, or with a name of another kind.
        const isUsable = NAME.test(tool.name) && !OWN_NAMES.has(tool.name) && !byName.has(tool.name)
        if (!isUsable) continue
        byName.set(tool.name, tool)
        known.set(tool.key, tool)
      }
      return [...byName.values()]
    },

    instructions: (sheet, workplace) => wordsOf(sheet, workplace, (source, round) => source.instructions?.(round)),
    reminders: (sheet, workplace) => wordsOf(sheet, workplace, (source, round) => source.reminder?.(round)),
  }
}

function roundOf(sheet: RunSheet, { folder }: Workplace): ToolRound {
  const { conversationId, runId, kind, isUnattended, chat, isShared, route } = sheet
  return {
    conversationId,
    runId,
    folder,
    canSee: route?.vision ?? false,
    pictureMaker: route?.pictureMaker,
    isSubAgent: kind === 'delegation',
    isUnattended,
    isForMessenger: chat !== undefined,
    isShared,
  }
}

const NAME = /^[\w-]{1,64}$/
