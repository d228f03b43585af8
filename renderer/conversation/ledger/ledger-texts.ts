/*
 * Gives the projection's own texts by name, with a built-in Chinese text for each. `ledgerText`
 * hands `translate` the prefixed name, the parameters and the Chinese text. The table at the end
 * is also the list of valid names.
 */
import { type TextParams, translate } from '../../shell/text/translate.ts'

/** What the projection itself says to the user, in the language of the page at that moment. */
export function ledgerText(name: LedgerText, params?: TextParams): string {
  // 'questions.confirm' becomes 'desktop.vnext.conversation.questions.confirm'. The table stands
  // further down and is read only when the function runs, so no call may come before this module
  // has finished loading.
  return translate(`desktop.vnext.conversation.${name}`, params, CHINESE[name])
}

/**
 * A new text needs just an entry in the table. When an entry is renamed or removed, uses of its
 * old name fail the type check.
 */
export type LedgerText = keyof typeof CHINESE

/** For readers of Chinese, and until the page has its texts. */
const CHINESE = {
  'questions.confirm': '确认',
  'questions.decline': '拒绝',

  'questions.memory.title': '保存到长期记忆？',
  'questions.memory.accountTitle': '保存到账号长期记忆？',
  'questions.memory.agentTitle': '保存到当前伙伴的长期记忆？',
  'questions.memory.forAccount': '这项记忆将在你账号的后续对话中使用。',
  'questions.memory.forAgent': '这项记忆仅用于当前伙伴的后续对话。',
  'questions.memory.onlyThisVersion':
    '本次仅授权下方这版已评估的记忆。内容、范围或目标版本变化后，需要重新审批。是否保存成功，以执行结果为准。',
  'questions.memory.content': '记忆内容',
  'questions.memory.conditions': '适用条件：',
  'questions.memory.purpose': '记忆用途：{purpose}',

  'questions.conditions.entry': '{label}：{value}',
  'questions.conditions.nature': '资料性质',
  'questions.conditions.note': '说明',
  'questions.conditions.scope': '适用范围',
  'questions.conditions.source': '来源',
  'questions.conditions.yes': '是',
  'questions.conditions.no': '否',
  'questions.conditions.notSet': '未设置',
  'questions.conditions.emptyList': '空列表',
  'questions.conditions.emptyObject': '空对象',
  'questions.conditions.emptyText': '空文本',

  'toolCalls.verifying': '正在核验工具结果，请勿重复执行',
  'toolCalls.resultUnknown': '工具结果状态未知，已停止自动重试',

  'results.title': 'Quillstead 产出物',
  'results.failed': 'Quillstead 产出物生成失败',
  'results.note.untitled': '未命名笔记',
  'results.note.writing': '正在生成笔记',
  'results.note.creationCancelled': '笔记创建已取消',
  'results.note.creationFailed': '笔记创建失败',
  'results.note.changeCancelled': '笔记修改已取消',
  'results.note.changeFailed': '笔记修改失败',
  'results.note.writingCancelled': '笔记生成已取消',
  'results.note.writingInterrupted': '笔记生成已中断，可从持久化进度恢复',
  'results.note.writingFailed': '笔记生成未能完成',
} as const
