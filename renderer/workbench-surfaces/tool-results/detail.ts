/*
 * Finds the short text that stands beside a step. Readers for special kinds of tools are asked
 * first, and a general reader takes the calls that none of them answers. That one takes a stated
 * reason or a telling argument, cleans it, and then either keeps it as written or looks for a
 * translation.
 */
import { normalizeCatalogToolKey } from '../../features/device-tools/index.ts'
import { translateValue } from '../../shell/text/translate.ts'
import { conversationFileToolDetail } from './families/conversation-files.ts'
import { decisionDetail } from './families/decisions.ts'
import { presentationDetailText } from './families/presentation-authoring.ts'
import { sandboxToolDetail } from './families/sandbox.ts'
import { skillResourceDetail } from './families/skill-resources.ts'
import { workspaceFileToolDetail } from './families/workspace-files.ts'
import { toolIconKind } from './labels.ts'
import { runReasonText } from './run-reasons.ts'
import type { ToolCallView } from './types/calls.ts'
import { firstTrimmedText } from './values/readers.ts'

/** What stands beside a step: the file, the question or the command that it is about. May be empty. */
export function toolCallDetailText(call: ToolCallView): string {
  // Only null or undefined passes the call on. An empty text is an answer and ends the search, so
  // using || here would let later readers fill a detail that was meant to be empty.
  return (
    decisionDetail(call) ??
    presentationDetailText(call) ??
    conversationFileToolDetail(call) ??
    sandboxToolDetail(call) ??
    skillResourceDetail(call) ??
    workspaceFileToolDetail(call) ??
    generalDetail(call)
  )
}

/** The argument that says most of a call. */
function toolArgumentDetail(name: string, args: ToolCallView['arguments']): string {
  // The icon decides before the key does: a terminal tool is asked for its command even if its key
  // contains a word such as read.
  const key = normalizeCatalogToolKey(name)
  const names = toolIconKind(name) === 'terminal' ? COMMANDS : TELLING_ARGUMENTS.find(([words]) => words.test(key))?.[1]
  return firstTrimmedText(
    ...(names ?? ['action', 'operation', 'title', 'name', 'description']).map((one) => args?.[one]),
  )
}

const COMMANDS = ['command', 'cmd', 'code', 'input', 'text']

/**
 * The first row that matches wins. A key with both read and browser is asked for path first and
 * url last, and never for href.
 */
const TELLING_ARGUMENTS: ReadonlyArray<[RegExp, readonly string[]]> = [
  [/read|document|parse|write|edit/, ['path', 'file_path', 'filename', 'target', 'url']],
  [/search/, ['query', 'pattern', 'keyword', 'keywords']],
  [/browser|fetch/, ['url', 'href', 'target']],
]

function generalDetail(call: ToolCallView): string {
  const key = normalizeCatalogToolKey(call.name)
  // The reason of the run goes before the arguments.
  const said = withoutPrompt(
    firstTrimmedText(runReasonText(call.detail ?? ''), toolArgumentDetail(call.name, call.arguments)),
  )
  // The prefix has to go first, as the quotes are looked for at the very ends: Recall: "old notes"
  // becomes old notes.
  const text =
    key === 'session_search'
      ? said
          .replace(/^recall *: */i, '')
          .replace(/^["“”]|["“”]$/g, '')
          .trim()
      : said
  // Paths, queries, addresses and commands are the user's or the tool's own words, so they are
  // neither lowercased nor translated.
  const isOwnWord =
    toolIconKind(call) === 'terminal' || /read|document|parse|write|edit|search|browser|fetch|image|vision/.test(key)
  return isOwnWord
    ? withoutProtocol(text)
    : translateValue('desktop.toolResults.actions', text.toLowerCase(), undefined, text)
}

/** Addresses begin with their site. */
function withoutProtocol(text: string): string {
  return text.replace(/^https?:\/\/(?=[^/])/i, '').replace(/^([^/]+)\/$/, text.includes('://') ? '$1' : '$&')
}

/** On one line, without what a shell writes before a command. */
function withoutPrompt(text: string): string {
  // Line breaks become single spaces, so a $ prompt before ls and -a on two lines gives ls -a.
  return text
    .replace(/^\$\s*/, '')
    .replace(/^>\s*/, '')
    .replace(/\s+/g, ' ')
    .trim()
}
