/*
 * Finds the short names under which tool calls appear in the interface. A call is offered to the
 * special cases first, and what none of them claims is named by the tool catalog. The one tool for
 * memory is named by its use, which is guessed from the words and fields of its arguments and its
 * answer. Reads in a row are summed up by the distinct files they were about. Nothing is kept
 * between calls.
 */
import { textOrEmpty } from '@quillstead/types/untested-values'
import {
  describeToolCall,
  describeToolName,
  normalizeCatalogToolKey,
  type ToolIconKind,
} from '../../features/device-tools/index.ts'
import { translate } from '../../shell/text/translate.ts'
import { presentationAuthoringLabel } from './families/presentation-authoring.ts'
import { skillResourceLabel } from './families/skill-resources.ts'
import { workspaceFileToolKind } from './families/workspace-files.ts'
import type { ToolCallView } from './types/calls.ts'
import { counted, joinParts, listSeparator } from './values/formats.ts'
import { lastSegment } from './values/names.ts'
import { dataRecord, firstTrimmedText } from './values/readers.ts'

/** What a step is called. */
export function toolCallLabel(call: ToolCallView): string {
  // An empty string means "not mine", so these are chained with `||`; with `??` the first empty
  // answer would end the search and leave the step without a name.
  return (
    presentationAuthoringLabel(call) ||
    skillResourceLabel(call) ||
    memoryToolLabel(call) ||
    describeToolCall(call).label
  )
}

/**
 * Goes by the name alone, so the names that depend on arguments or results, such as those of the
 * memory tool, are not found here.
 */
export function toolNameLabel(name: string): string {
  return describeToolName(name).label
}

export function toolIconKind(tool: string | ToolCallView): ToolIconKind {
  return (typeof tool === 'string' ? describeToolName(tool) : describeToolCall(tool)).iconKind
}

/** The memory has one tool for all that can be done with it. Empty for other tools. */
export function memoryToolLabel(call: ToolCallView): string {
  const key = normalizeCatalogToolKey(call.name)
  if (['memory_search', 'recall', 'session_search'].includes(key)) return translate('desktop.toolResults.memory.search')
  // The use completes the key of the translation, so each value that `memoryUse` can return needs
  // a text of its own under `memory`.
  return key === 'memory' ? translate(`desktop.toolResults.memory.${memoryUse(call)}`) : ''
}

/** What several reads in a row were about. Nothing for a single one, or when other tools are among them. */
export function fileReadSequenceSummary(calls: readonly ToolCallView[]): string | undefined {
  if (calls.length < 2 || calls.some((call) => workspaceFileToolKind(call) !== 'read')) return undefined
  const paths = new Set(
    calls.map(({ result, resultText, arguments: args }) => {
      // The path that the result reports goes before the one that was asked for. `resultText` is
      // looked at only when `result` is null or undefined.
      return firstTrimmedText(dataRecord(result ?? resultText)?.path, args?.path)
    }),
  )
  // Reads without a path have left an empty string in the set, which must not count as a file.
  paths.delete('')
  const [first, ...others] = paths
  if (!first) return undefined
  // Counts the calls, not the paths: two reads of `a/b.md` are "a/b.md · 2 parts". A read that
  // named no path is counted too.
  if (others.length === 0) return joinParts(first, counted('parts', calls.length))
  // A set keeps the order in which paths were first added, so these are the first two files that
  // were read.
  const names = [...paths].slice(0, 2).map(lastSegment).join(listSeparator())
  return joinParts(counted('readFiles', paths.size), paths.size > 2 ? `${names}…` : names)
}

/** Words that tell what a call of the memory does, in either language. */
const SAVING =
  /\b(save|write|upsert|add|update|remember|store|create|replace|saved|stored|remembered|entry\s+(added|replaced|updated|saved))\b|保存|写入|记住|沉淀|新增|更新|替换/
/**
 * An underscore counts as a letter for `\b`, so "search" is found in "memory search" but not in
 * "memory_search". The Chinese words stand outside the boundaries, which would not work for them.
 * Both patterns expect lower case, and having no `g` flag they keep no position between tests.
 */
const SEARCHING = /\b(search|query|retrieve|recall|read|lookup|find|list|get)\b|检索|搜索|查询|读取|查找|召回/

/**
 * Goes from the surest sign to the weakest: words that name the action, then the fields that are
 * filled, then the lists in the answer. "memory" is left when nothing tells.
 */
function memoryUse({ arguments: args = {}, result, resultText }: ToolCallView): 'save' | 'search' | 'memory' {
  const answer = dataRecord(result ?? resultText) ?? {}
  const hasText = (...names: string[]) => firstTrimmedText(...names.map((name) => args[name])) !== ''
  const words = [
    ...['action', 'operation', 'mode', 'type', 'command'].map((name) => args[name]),
    ...['action', 'operation', 'mode', 'type', 'message'].map((name) => answer[name]),
    resultText,
  ]
  // Joined by spaces, so that the end of one value and the start of the next don't form a word or
  // hide one.
  const said = words.map(textOrEmpty).join(' ').toLowerCase()
  // Saving is asked first and wins when both kinds of words occur: the action "update" with the
  // message "read 3 entries" is a save.
  if (SAVING.test(said)) return 'save'
  if (SEARCHING.test(said) || hasText('query', 'search', 'pattern', 'keyword', 'keywords')) return 'search'
  const isSaved = hasText('content', 'text', 'memory', 'entry', 'value')
  if (isSaved || Array.isArray(args.entries) || Array.isArray(answer.entries)) return 'save'
  // An empty list counts as well: a search that found nothing is still a search.
  return [answer.results, answer.memories, answer.items].some(Array.isArray) ? 'search' : 'memory'
}
