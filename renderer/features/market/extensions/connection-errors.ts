/*
 * Turns an error code of a failed sign-in into text for the user. A code from the table is
 * translated under its own name, with the table's text as fallback; any other code gets one
 * general message.
 */
import { ownMember } from '@quillstead/types/json-object'
import { translate, translateValue } from '../../../shell/text/translate.ts'

/** Why the user couldn't be signed in to an outside service, by the code that the market's service gives. */
export function connectionErrorText(code: string | null): string {
  // A missing code is looked up as an empty string, which isn't in the table, so null ends at the
  // general message.
  const fallback = ownMember(CONNECTION_ERRORS, code ?? '')
  if (code && fallback)
    return translateValue('desktop.skillMarket.extension.connectionError', code, undefined, fallback)
  return translate('desktop.skillMarket.extension.authorizationFailed', undefined, '授权未完成，请重试。')
}

/**
 * A new code needs an entry here, or else the user sees only the general message.
 */
const CONNECTION_ERRORS: Readonly<Record<string, string>> = {
  invalid_provider_response: '未能读取服务方返回的授权结果，请重新授权。',
  personal_application_owner_mismatch: '请使用创建此个人机器人的飞书账号授权。',
  authorization_offline_access_required: '请重新授权并允许持续访问，以便在其他设备上使用此连接。',
  personal_application_required: '请连接你自己的飞书机器人和账号。',
  application_update_required: '请先更新飞书应用，再连接个人账户。',
  authorization_expired: '本次授权已失效，请重新连接。',
  authorization_reconnect_required: '本次授权已失效，请重新连接。',
  authorization_denied: '你已取消授权，可以重新连接。',
  application_activation_changed: '账户已连接，但伙伴授权状态已变化，请刷新后重新连接。',
  authorization_network_blocked: '当前网络无法安全连接此服务，请调整网络后重新连接。',
  authorization_network_unavailable: '暂时无法连接此服务，请检查网络后重试。',
}
