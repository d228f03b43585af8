import { ApprovalDecision } from '@quillstead/agent-protocol/tool_records'
import { readMessage } from '../content/user-words.ts'
import type { RunJournal, RunSheet, ToolCallSheet } from '../ledger/run-journal.ts'
import { isLocalSite } from '../tools/web/site-leave.ts'
import { mentionsSite, namesAddress } from '../tools/web/site-names.ts'
import { FETCH_KEY } from '../tools/web/web-fetch-tool.ts'
import { QUESTION_KEY } from './questions.ts'
import { parseObject } from './tool-results.ts'

/** So far it is looked back. Who means something older can say yes to it. */
const MAX_RUNS = 200

/**
 * Whether the user has written an address in the conversation, or a page links to it that they have named or allowed.
 * Nothing that the agent has read elsewhere is told to a site by it.
 */
export async function isKnownAddress(
  journal: RunJournal,
  { runId }: RunSheet,
  address: string,
  isAllowedSite: (address: string) => boolean,
): Promise<boolean> {
  const runs = [...journal.upTo(runId).take(MAX_RUNS)]
  const said = runs.flatMap((run) => wordsOfUser(journal, run))
  const isNamed = (other: string): boolean => said.some((words) => namesAddress(words, other))
  if (isNamed(address)) return true

  const isLinked = runs
    .flatMap(({ toolCalls }) => toolCalls)
    .some((call) => {
      const page = readPage(journal, call)
      if (!page || !namesAddress(page.content, address) || mentionsSite(page.url, address)) return false
      return isApproved(call) || isAllowedSite(page.url) || isNamed(page.url)
    })
  // A site may not lead into the user's own network.
  return isLinked && !(await isLocalSite(address))
}

function wordsOfUser(journal: RunJournal, { kind, chat, message, toolCalls }: RunSheet): string[] {
  if (kind !== 'answer' || chat) return []
  const answers = toolCalls
    .filter(({ toolKey, answer }) => toolKey === QUESTION_KEY && typeof answer === 'object')
    .map(({ answer }) => parseObject(journal.load(answer as Exclude<typeof answer, ApprovalDecision | undefined>)))
  const written = answers.map((answer) => ('text' in answer && typeof answer.text === 'string' ? answer.text : ''))
  return [readMessage(journal, message.content).text, ...written]
}

function readPage(journal: RunJournal, call: ToolCallSheet): { url: string; content: string } | null {
  if (call.toolKey !== FETCH_KEY || call.status !== 'completed' || !call.result) return null
  const { url } = parseObject(journal.load(call.request)) as { url: string }
  const { content } = parseObject(journal.load(call.result)) as { content?: string }
  return { url, content: content ?? '' }
}

function isApproved({ answer }: ToolCallSheet): boolean {
  return answer === ApprovalDecision.APPROVE || answer === ApprovalDecision.APPROVE_SESSION
}
