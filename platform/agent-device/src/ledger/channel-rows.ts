import { randomUUID } from 'node:crypto'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import type { Store } from '../storage/store.ts'
import type { ChannelAnswerRow, ChannelMessageRow } from './tables/channels.ts'
import type { RunRow } from './tables/conversations.ts'

/** What the device says by itself to somebody in a messenger. */
export type ChatLine = `pairing_code ${string}` | 'decision_needed' | 'new_conversation'

/** Where it goes, and either the run that it tells of or a line. */
export type NewChatAnswer = Pick<ChannelAnswerRow, 'account' | 'thread' | 'reply_to'> &
  ({ run: string } | { line: ChatLine })

export function addChatAnswer(store: Store, answer: NewChatAnswer, at: number): void {
  store.run(
    `INSERT INTO channel_answer (id, account, thread, reply_to, run, line, created_at, tries, try_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, 0, 0)`,
    randomUUID(),
    answer.account,
    answer.thread,
    answer.reply_to,
    'run' in answer ? answer.run : null,
    'line' in answer ? answer.line : null,
    at,
  )
}

/** Whoever has written from a messenger hears there what has come of it, however the work on it has ended. */
export function answerChatWithRun(store: Store, runId: string, at: number): void {
  const message = chatMessageOf(store, runId)
  if (!message) return
  const { account, thread, message: reply_to } = message
  // Nothing is to be decided any more.
  const outdated = "DELETE FROM channel_answer WHERE account = ? AND reply_to = ? AND line = 'decision_needed'"
  store.run(outdated, account, reply_to)
  addChatAnswer(store, { account, thread, reply_to, run: runId }, at)
}

/** They also hear, once, that the work waits for the user. */
export function tellChatOfWait(store: Store, runId: string, reason: RunWaitReason, at: number): void {
  if (!FOR_THE_USER.has(reason)) return
  const { parent } = store.first<Pick<RunRow, 'parent'>>('SELECT parent FROM run WHERE id = ?', runId)!
  if (parent !== null) return tellChatOfWait(store, parent, reason, at)
  const message = chatMessageOf(store, runId)
  if (!message || message.has_asked) return
  const { number, account, thread, message: reply_to } = message
  store.run('UPDATE channel_message SET has_asked = 1 WHERE number = ?', number)
  addChatAnswer(store, { account, thread, reply_to, line: 'decision_needed' }, at)
}

const FOR_THE_USER: ReadonlySet<RunWaitReason> = new Set([
  RunWaitReason.APPROVAL,
  RunWaitReason.INPUT,
  RunWaitReason.RECOVERY_REQUIRED,
])

function chatMessageOf(store: Store, runId: string): ChannelMessageRow | undefined {
  return store.first<ChannelMessageRow>(
    'SELECT channel_message.* FROM run JOIN channel_message ON channel_message.id = run.message WHERE run.id = ?',
    runId,
  )
}
