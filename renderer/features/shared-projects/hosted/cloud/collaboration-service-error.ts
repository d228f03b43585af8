import { translate } from '../../../../shell/text/translate.ts'

/** The collaboration service has refused something, or couldn't be asked. The message is for the user. */
export class CollaborationServiceError extends Error {
  override readonly name = 'CollaborationServiceError'
  /** Of the answer; 0 without one that can be used. */
  readonly status: number
  /** What was to be written may have been written: nobody writes it again without looking first. */
  readonly outcomeUnknown: boolean

  constructor(failure: ServiceFailure, { status = 0, outcomeUnknown = false, cause }: FailureFacts = {}) {
    super(MESSAGES[failure](), { cause })
    this.status = status
    this.outcomeUnknown = outcomeUnknown
  }
}

export type ServiceFailure = keyof typeof MESSAGES

interface FailureFacts {
  status?: number
  outcomeUnknown?: boolean
  cause?: unknown
}

const MESSAGES = {
  signedOut: () => translate('sharedProject.serviceSignedOut', {}, '请先登录'),
  loginMissing: () => translate('sharedProject.serviceLoginMissing', {}, '请重新登录后连接项目'),
  loginOver: () => translate('sharedProject.serviceLoginOver', {}, '登录已失效'),
  loginChanged: () => translate('sharedProject.serviceLoginChanged', {}, '登录状态已改变，请刷新项目'),
  noAccess: () => translate('sharedProject.serviceNoAccess', {}, '项目不存在或访问权限已失效'),
  /** Its owner has stopped sharing it. */
  ended: () => translate('sharedProject.serviceEnded', {}, '此项目已停止共享'),
  refused: () => translate('sharedProject.serviceRefused', {}, '协作操作未完成，请刷新状态'),
  unavailable: () => translate('sharedProject.serviceUnavailable', {}, '协作服务暂不可用'),
  invalidReply: () => translate('sharedProject.serviceReplyInvalid', {}, '协作服务返回的内容不完整'),
  unclear: () => translate('sharedProject.serviceOutcomeUnknown', {}, '操作结果尚未确认，请先刷新状态，避免重复提交'),
  incomplete: () =>
    translate('sharedProject.serviceReplyIncomplete', {}, '操作已发送，但返回结果不完整。请先刷新状态，避免重复提交'),
}
