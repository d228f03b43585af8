import type { translate } from '../../../shell/text/translate.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { ApprovalOperation, ConversationApproval } from '../../domain/snapshot.ts'

/** A request for leave as the user reads it. */
export interface ApprovalView {
  kind: ConversationApproval['kind']
  id: string
  sessionId: string
  runId?: string
  title: string
  description: string
  detail: string
  detailMode: ApprovalOperation['detailMode'] | 'choices' | 'input'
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
  const { approvalKind: kind = 'approval', approvalOperation: operation, approvalInputLabel: label } = entry
  return {
    kind,
    id: entry.approvalId ?? entry.id,
    sessionId: '',
    ...(entry.runId && { runId: entry.runId }),
    title: titleOf(entry, kind, t),
    description: kind === 'clarify' || operation ? '' : entry.text,
    detail:
      operation?.detail ?? (kind === 'secret' && label ? t('desktop.chat.approval.secretDetail', { env: label }) : ''),
    detailMode: operation?.detailMode ?? DETAIL_MODES[entry.approvalResponseMode ?? 'decision'],
    severity: kind === 'sudo' ? 'critical' : kind === 'clarify' ? 'info' : 'warning',
    updatedAt: entry.updatedAt,
    ...(entry.approvalChoices.length > 0 && { choices: [...entry.approvalChoices] }),
    ...(kind === 'secret' && label && { envVar: label }),
    payload: {},
  }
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
  if (entry.approvalTitle) return entry.approvalTitle
  if (kind === 'sudo') return t('desktop.chat.approval.sudoTitle')
  return t(kind === 'secret' ? 'desktop.chat.approval.secretTitle' : 'desktop.chat.approval.commandConfirmTitle')
}
