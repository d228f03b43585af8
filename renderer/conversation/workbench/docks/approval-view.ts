import type { translate } from '../../../shell/text/translate.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { ApprovalOperation, ConversationApproval } from '../../domain/snapshot.ts'
import {
  describeAction,
  describeTask,
  isDescribed,
  lastingLabel,
  lastingNote,
  questionTitle,
  whatHappens,
} from '../definitions/asked-leave.ts'

/** A request for leave as the user reads it. */
export interface ApprovalView {
  kind: ConversationApproval['kind']
  id: string
  sessionId: string
  runId?: string
  title: string
  description: string
  detail: string
  detailMode: ApprovalOperation['detailMode'] | 'address' | 'choices' | 'input'
  /** What the agent says that it is for. */
  purpose?: string
  /** What to know before it is allowed for longer, and how the button for that names it. */
  lastingNote?: string
  lastingLabel?: string
  severity?: ApprovalSeverity
  updatedAt: number
  choices?: string[]
  /** The environment variable that the secret is for. */
  envVar?: string
  payload: object
}

export type ApprovalSeverity = 'critical' | 'info' | 'warning'
export type ApprovalDecision = 'allow-once' | 'allow-session' | 'deny'

export function approvalView(entry: ConversationEntry, t: typeof translate): ApprovalView {
  const { approvalKind: kind = 'approval', approvalInputLabel: label } = entry
  const operation = operationOf(entry)
  const isLasting = offersSession(entry)
  return {
    kind,
    id: entry.approvalId ?? entry.id,
    sessionId: '',
    ...(entry.runId && { runId: entry.runId }),
    title: titleOf(entry, kind, t),
    description: kind === 'clarify' ? '' : operation ? whatHappens(entry, t) : entry.text,
    detail:
      operation?.detail ?? (kind === 'secret' && label ? t('desktop.chat.approval.secretDetail', { env: label }) : ''),
    detailMode: operation?.detailMode ?? DETAIL_MODES[entry.approvalResponseMode ?? 'decision'],
    ...(entry.approvalOperation?.purpose && { purpose: entry.approvalOperation.purpose }),
    severity: kind === 'sudo' ? 'critical' : kind === 'clarify' ? 'info' : 'warning',
    ...(isLasting && { lastingNote: lastingNote(entry, t), lastingLabel: lastingLabel(entry, t) }),
    updatedAt: entry.updatedAt,
    ...(entry.approvalChoices.length > 0 && { choices: [...entry.approvalChoices] }),
    ...(kind === 'secret' && label && { envVar: label }),
    payload: {},
  }
}

/** What the agent would do. Its own words for that may leave out where links lead. */
function operationOf({
  approvalOperation: operation,
  approvalLeave: leave,
  text,
}: ConversationEntry): Pick<ApprovalView, 'detail' | 'detailMode'> | undefined {
  if (leave?.address) return { detail: URL.parse(leave.address)?.href ?? leave.address, detailMode: 'address' }
  if (leave?.task) return { detail: describeTask(leave.task), detailMode: 'code' }
  const action = leave?.action && describeAction(leave.action)
  return leave && isDescribed(leave) ? { detail: action || text, detailMode: 'code' } : operation
}

/** Whether the same action may be allowed for as long as the agent runs. */
export function offersSession({ approvalChoices }: ConversationEntry): boolean {
  return approvalChoices.some((choice) => /^(allow-)?session$/i.test(choice))
}

/** In one line, as a sentence is read. */
export function inOneLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim()
}

const DETAIL_MODES = { choice: 'choices', text: 'input', secret: 'input', decision: 'text' } as const

function titleOf(entry: ConversationEntry, kind: ApprovalView['kind'], t: typeof translate): string {
  if (kind === 'clarify') return entry.text || t('desktop.chat.approval.clarifyFallback')
  const title = questionTitle(entry, t) || entry.approvalTitle
  if (title) return title
  if (kind === 'sudo') return t('desktop.chat.approval.sudoTitle')
  return t(kind === 'secret' ? 'desktop.chat.approval.secretTitle' : 'desktop.chat.approval.commandConfirmTitle')
}
