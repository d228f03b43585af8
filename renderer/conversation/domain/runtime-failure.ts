import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject, type Untested } from '@quillstead/types/json-object'
import { translate } from '../../shell/text/translate.ts'
import { ConversationApplicationError, type ConversationErrorCode } from './errors.ts'

/** What a failure of the agent runtime tells of itself. Codes are in upper case. */
export interface RuntimeFailureFields {
  readonly code?: string
  readonly runtimeCode?: string
  readonly runtimeCategory?: string
  readonly message?: string
  readonly retryable: boolean
  readonly retryAfterMs?: number
  readonly correlationId?: string
  readonly resourceRef?: unknown
  readonly details?: unknown
}

/** Makes one kind of error of whatever was thrown. What the agent runtime hasn't told may go by itself. */
export function toConversationApplicationError(
  error: unknown,
  fallbackMessage: string,
  { phase }: { phase?: string } = {},
): ConversationApplicationError {
  if (error instanceof ConversationApplicationError) return error
  const failure = readRuntimeFailure(error)
  if (!failure) {
    return new ConversationApplicationError('owner_unavailable', fallbackMessage, { retryable: true, cause: error })
  }
  const { message = fallbackMessage, runtimeCategory, retryAfterMs, correlationId, resourceRef, details } = failure
  const { code, retryable, text, isNoFault } = judge(failure)
  return new ConversationApplicationError(code, message, {
    retryable,
    publicMessage: text && publicMessageOf(text, isNoFault ? undefined : correlationId),
    diagnostics: withoutAbsent({
      phase,
      ownerCode: failure.code,
      runtimeCode: failure.runtimeCode ?? failure.code,
      runtimeCategory,
      retryAfterMs,
      correlationId,
      resourceRef,
      details,
    }),
    cause: error,
  })
}

/** Answers nothing for what doesn't come from the agent runtime. */
export function readRuntimeFailure(value: unknown): RuntimeFailureFields | undefined {
  if (!isJsonObject(value)) return undefined
  const failure: Untested<RuntimeFailureFields> = value
  const code = normalizeRuntimeCode(failure.code)
  const runtimeCode = normalizeRuntimeCode(failure.runtimeCode)
  if (!runtimeCode && !isRuntimeFailureCode(code)) return undefined
  const correlationId = trimmedText(failure.correlationId)
  return withoutAbsent<RuntimeFailureFields>({
    code,
    runtimeCode,
    runtimeCategory: normalizeRuntimeCode(failure.runtimeCategory),
    message: trimmedText(failure.message),
    retryable: failure.retryable === true,
    retryAfterMs: wholeNumber(failure.retryAfterMs),
    correlationId: correlationId && /^[\w:.-]{1,256}$/.test(correlationId) ? correlationId : undefined,
    resourceRef: failure.resourceRef ?? undefined,
    details: failure.details ?? undefined,
  })
}

interface Judgement {
  code: ConversationErrorCode
  retryable?: true
  text?: keyof typeof CHINESE
  /** Nothing is wrong: somebody was faster. */
  isNoFault?: true
}

const BY_CODE = new Map<string | undefined, Judgement>([
  ['RUNTIME_SNAPSHOT_INVALID', { code: 'runtime_admission_rejected', text: 'configurationInvalid' }],
  ['DEVICE_EXECUTION_GRANT_DENIED', { code: 'runtime_admission_rejected', text: 'accountNotAuthorized' }],
  ['PARTICIPANT_NOT_AUTHORIZED', { code: 'owner_rejected', text: 'deviceNotAuthorized' }],
  ['WORKSPACE_SHARED', { code: 'owner_rejected', text: 'workspaceShared' }],
  ['INTERACTION_NOT_PENDING', { code: 'owner_rejected', text: 'alreadyAnswered', isNoFault: true }],
  ['RUN_TERMINAL', { code: 'owner_rejected', text: 'alreadyEnded' }],
  ['CANCELLED', { code: 'cancelled' }],
  ['DEADLINE_EXCEEDED', { code: 'timeout', retryable: true, text: 'timeout' }],
])

/** The first rule that fits decides. */
function judge({ code, runtimeCode = code, runtimeCategory, retryable }: RuntimeFailureFields): Judgement {
  const byCode = BY_CODE.get(runtimeCode)
  if (byCode) return byCode
  if (runtimeCategory === 'TIMEOUT') return { code: 'timeout', retryable: true, text: 'timeout' }
  if (runtimeCategory === 'NOT_FOUND') return { code: 'not_found' }
  if (runtimeCategory === 'AUTHORIZATION' || runtimeCategory === 'POLICY' || !retryable) {
    return { code: 'owner_rejected', text: 'notAllowed' }
  }
  return { code: 'owner_unavailable', retryable: true }
}

/** For readers of Chinese, and until the page has its texts. */
const CHINESE = {
  configurationInvalid: '本地 Agent 运行配置无效，消息尚未开始执行。请重启桌面端后重试。',
  accountNotAuthorized: '当前登录账号不具备此租户的执行权限，消息尚未开始执行。',
  deviceNotAuthorized: '当前设备没有执行此会话的授权，消息尚未开始执行。',
  workspaceShared: '此工作区已共享。在共享结束前，请在共享项目中与 Agent 协作。',
  alreadyAnswered: '已被回答',
  alreadyEnded: '任务已经结束。',
  timeout: 'Agent Runtime 响应超时，消息尚未开始执行。',
  notAllowed: '当前运行配置或权限不允许此操作，已有内容已保留。请检查配置后重试，或重新发送需求。',
}

/** With the failure's id, by which the support finds it. */
function publicMessageOf(name: keyof typeof CHINESE, id: string | undefined): string {
  const message = translate(`desktop.vnext.conversation.failures.${name}`, {}, CHINESE[name])
  if (!id) return message
  return translate('desktop.vnext.conversation.failures.withDiagnosticId', { message, id }, '{message} 诊断 ID：{id}')
}

function isRuntimeFailureCode(code: string | undefined): boolean {
  return code !== undefined && /^(AGENT_RUNTIME_|DEVICE_|PARTICIPANT_NOT_AUTHORIZED$)/.test(code)
}

function normalizeRuntimeCode(value: unknown): string | undefined {
  const code = trimmedText(value)?.toUpperCase()
  return code && /^[A-Z][A-Z0-9_]{1,95}$/.test(code) ? code : undefined
}

function wholeNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isSafeInteger(number) && number >= 0 ? number : undefined
}

function trimmedText(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined
}
