import { ConversationApplicationError, type ConversationErrorCode } from '../../conversation/domain/errors.ts'
import { translate } from '../../shell/text/translate.ts'

/** A command that isn't carried out, with a reason that the user may read. `message` is for the log. */
export function refusal(
  code: ConversationErrorCode,
  reason: keyof typeof CHINESE,
  { message = CHINESE[reason], ...options }: { message?: string; retryable?: boolean; cause?: unknown } = {},
): ConversationApplicationError {
  const publicMessage = translate(`desktop.vnext.conversation.failures.${reason}`, {}, CHINESE[reason])
  return new ConversationApplicationError(code, message, { ...options, publicMessage })
}

/** For readers of Chinese, and until the page has its texts. */
const CHINESE = {
  emptyMessage: '消息内容和附件不能同时为空',
  emptyGoal: '目标内容不能为空',
  notSupported: '当前桌面端暂不支持此操作',
  modelUnreachable: '当前连接无法使用该模型。请在设置中检查连接，或选择其他模型。',
  noLongerRunning: '助手已不在处理此任务。',
  severalRunning: '助手正在分多处处理此任务，请逐一停止。',
  messageGone: '该消息已不在此会话中。',
  branchWhileRunning: '助手仍在处理任务，请等待其完成或先停止，再创建分支。',
  branchUnavailable: '只能从打开此会话后出现的消息创建分支。',
  presenceRequired: '只有桌面端用户在场时才能响应审批',
  webReplyUnavailable: '当前产品表面没有 Web Interaction 回复权限',
}
