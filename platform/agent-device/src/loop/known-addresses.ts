import { ApprovalDecision } from '@quillstead/agent-protocol/tool_records'
import { readMessage } from '../content/user-words.ts'
import type { RunJournal, RunSheet, ToolCallSheet } from '../ledger/run-journal.ts'
import { ACT_KEY } from '../tools/browser/browser-tools.ts'
import { isLocalSite } from '../tools/web/site-leave.ts'
import { belongTogether, mentionsSite, namesAddress } from '../tools/web/site-names.ts'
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

  const calls = runs.flatMap(({ toolCalls }) => toolCalls)
  const isLinked = calls.some((call) => {
    const page = readPage(journal, call)
    if (!page || !namesAddress(page.content, address) || mentionsSite(page.url, address)) return false
    return isApproved(call) || isAllowedSite(page.url) || isNamed(page.url)
  })
  if (!isLinked) return false
  // Which of its links are followed can spell to a site whatever the agent has read elsewhere. One alone says little.
  const followed = calls.flatMap((call) => (isApproved(call) ? [] : (addressOpened(journal, call) ?? [])))
  const isAnother = followed.some((one) => one !== address && !isNamed(one) && belongTogether(one, address))
  if (isAnother && calls.some(hasReadElsewhere)) return false
  // A site may not lead into the user's own network.
  return !(await isLocalSite(address))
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

function addressOpened(journal: RunJournal, { toolKey, hasBegun, request }: ToolCallSheet): string | null {
  if (!hasBegun || (toolKey !== FETCH_KEY && toolKey !== ACT_KEY)) return null
  const { url } = parseObject(journal.load(request)) as { url?: unknown }
  return typeof url === 'string' ? url : null
}

/** Whether the agent knows anything by a call that didn't come from the web. */
function hasReadElsewhere({ toolKey, status }: ToolCallSheet): boolean {
  return status === 'completed' && !TELLS_NOTHING_ELSE.test(toolKey)
}

const TELLS_NOTHING_ELSE = /^(web\.|device\.browser\.|plan\.|system\.time\.|tool\.catalog\.)/

function isApproved({ answer }: ToolCallSheet): boolean {
  return answer === ApprovalDecision.APPROVE || answer === ApprovalDecision.APPROVE_SESSION
}
