import { RunStatus } from '@quillstead/agent-protocol/runtime'
import type { ChatLine } from '../ledger/channel-rows.ts'
import type { ChannelAccountRow } from '../ledger/tables/channels.ts'

/** What the device says by itself in a messenger: in Chinese on Feishu, in English on Lark. */
export type Region = ChannelAccountRow['region']

type Text = Record<Region, string>

const PAIRING_CODE: Text = {
  feishu: '你的配对码是 {code}。请把它告诉这个助手的主人；对方在 Quillstead 中批准后，你的消息就会得到回复。',
  lark: 'Your pairing code is {code}. Tell it to the owner of this agent: once they let you in, in Quillstead, your messages will be answered.',
}

const LINES: Record<Exclude<ChatLine, `pairing_code ${string}`>, Text> = {
  decision_needed: {
    feishu: '继续之前，需要先在 Quillstead 窗口中作出决定。',
    lark: 'Before I can go on, something has to be decided in the window of Quillstead.',
  },
  new_conversation: {
    feishu: '好的，你的下一条消息将开始新的对话。',
    lark: 'All right: your next message begins a new conversation.',
  },
}

/** How the work on a message has ended, when there are no words of the agent's own. */
const ENDS: Partial<Record<RunStatus, Text>> = {
  [RunStatus.COMPLETED]: { feishu: '已完成。', lark: 'Done.' },
  [RunStatus.FAILED]: {
    feishu: '这条消息未能得到回复，原因可在 Quillstead 中查看。',
    lark: 'This couldn’t be answered. Quillstead says why.',
  },
  [RunStatus.CANCELLED]: { feishu: '这项工作已被停止。', lark: 'The work on this was stopped.' },
  [RunStatus.INTERRUPTED]: {
    feishu: '这项工作中途被打断了。如仍需要，请再发一次。',
    lark: 'The work on this was cut off. Send it again if you still need it.',
  },
}

const FILE_MISSING: Text = { feishu: '[未能获取文件“{name}”]', lark: '[The file “{name}” couldn’t be fetched]' }

export function lineText(line: ChatLine, region: Region): string {
  const [name, code = ''] = line.split(' ')
  if (name === 'pairing_code') return PAIRING_CODE[region].replace('{code}', code)
  return LINES[line as keyof typeof LINES][region]
}

export function endText(status: RunStatus, region: Region): string {
  return (ENDS[status] ?? ENDS[RunStatus.INTERRUPTED]!)[region]
}

/** Stands below the words of a message, for the agent and the user. */
export function missingFileText(name: string, region: Region): string {
  return FILE_MISSING[region].replace('{name}', () => name)
}
