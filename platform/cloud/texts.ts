/** What the service says to people, in the two languages whose texts the application writes out. */

export type Language = 'en' | 'zh'
export type Text = Record<Language, string>

export function preferredLanguage(acceptLanguage: string | undefined): Language {
  return /^\s*zh\b/i.test(acceptLanguage ?? '') ? 'zh' : 'en'
}

/** Every way to say no, by the code that callers get: with the HTTP status and the words for the user. */
export const REFUSALS = {
  stranger: refusal(403, 'This service belongs to Quillstead.', '此服务仅供 Quillstead 使用。'),
  not_found: refusal(404, 'There is nothing at this address.', '此地址没有内容。'),
  incomplete_request: refusal(400, 'This request is incomplete.', '请求内容不完整。'),
  request_too_large: refusal(413, 'This request is too large.', '请求内容过大。'),
  not_available_here: refusal(422, "This isn't available on this computer's own service.", '本机服务不提供此功能。'),
  unavailable: refusal(503, 'The service is unavailable at the moment.', '服务暂时不可用。'),
  // With a status of the 500s pages would take the whole service for lost.
  disk_full: refusal(422, 'The disk is full.', '磁盘已满。'),
  fault: refusal(500, 'Something has gone wrong in the service.', '服务出现错误。'),

  signed_out: refusal(401, 'Please sign in again.', '请重新登录。'),
  login_over: refusal(400, 'This sign-in is over. Please sign in again.', '登录已失效，请重新登录。'),
  wrong_sign_in: refusal(400, 'The email or the password is wrong.', '邮箱或密码不正确。'),
  account_exists: refusal(400, 'This email already has an account. Please sign in.', '该邮箱已注册，请直接登录。'),
  account_missing: refusal(400, 'This email has no account yet.', '该邮箱尚未注册。'),
  password_exists: refusal(400, 'This account already has a password.', '该账户已设置密码。'),
  wrong_old_password: refusal(400, 'The current password is wrong.', '当前密码不正确。'),

  email_invalid: refusal(400, 'Enter a valid email address.', '请输入正确的邮箱地址'),
  email_stays: refusal(400, "The email address of an account can't be changed.", '账户的邮箱地址不可更改。'),
  username_length: refusal(400, 'A username has 3 to 50 characters.', '用户昵称长度需为 3-50 个字符'),
  username_characters: refusal(
    400,
    'A username may hold letters, digits, underscores and Chinese characters only.',
    '用户昵称只能包含字母、数字、下划线和中文',
  ),
  password_length: refusal(400, 'A password has 6 to 50 characters.', '密码长度需为 6-50 位'),
  password_characters: refusal(400, 'A password needs both letters and digits.', '密码必须同时包含字母和数字'),
  password_mismatch: refusal(400, 'The two passwords differ.', '两次输入的密码不一致'),

  code_wrong: refusal(400, 'This code is wrong.', '验证码不正确。'),
  code_over: refusal(400, 'This code no longer holds. Please ask for a new one.', '验证码已失效，请重新获取。'),
  code_too_soon: refusal(400, 'Please wait a minute before you ask for another code.', '请一分钟后再获取验证码。'),
  code_paused: refusal(
    400,
    'Too many wrong codes have been entered for this address. Please try again in an hour.',
    '该邮箱的错误验证码次数过多，请一小时后重试。',
  ),
  flow_unknown: refusal(404, 'This sign-in is over. Please start again.', '此次登录已结束，请重新开始。'),
  flow_not_verified: refusal(400, 'Enter the code first.', '请先输入验证码。'),

  device_unknown: refusal(404, 'This account has no such device.', '该账户没有此设备。'),
  actor_changed: refusal(409, 'This device belongs to another account.', '此设备属于其他账户。'),

  channel_refused: refusal(
    422,
    'Feishu or Lark refuses this App ID and secret. Please check both.',
    '飞书或 Lark 拒绝了此 App ID 和密钥，请检查后重试。',
  ),
  channel_unreachable: refusal(424, "Feishu or Lark can't be reached at the moment.", '暂时无法连接飞书或 Lark。'),
  // With a status of the 500s pages would take the whole service for lost.
  channel_unavailable: refusal(
    424,
    "The agent on this computer isn't ready for messengers yet. Please try again in a moment.",
    '本机助手尚未准备好连接消息平台，请稍后重试。',
  ),
  channel_unknown: refusal(404, 'This is gone. Please look again.', '此内容已不存在，请刷新后重试。'),
  channel_changed: refusal(409, 'This has changed meanwhile. Please look again.', '内容已发生变化，请刷新后重试。'),

  template_unavailable: refusal(
    424,
    "The agent on this computer isn't ready for templates yet. Please try again in a moment.",
    '本机助手尚未准备好提供模板，请稍后重试。',
  ),
  template_unknown: refusal(404, 'This template is gone. Please look again.', '此模板已不存在，请刷新后重试。'),
  template_too_large: refusal(413, 'A template has 128 MB at most.', '模板文件不能超过 128 MB。'),

  preference_changed: refusal(
    409,
    'This setting has been changed elsewhere. Please look again.',
    '此设置已在其他位置更改，请刷新后重试。',
  ),

  project_unknown: refusal(
    404,
    "This project doesn't exist, or you no longer belong to it.",
    '项目不存在或访问权限已失效。',
  ),
  not_owner: refusal(403, 'Only the owner of the project can do this.', '只有项目所有者可以执行此操作。'),
  member_changed: refusal(
    409,
    'This member has changed meanwhile. Please look again.',
    '成员信息已更改，请刷新后重试。',
  ),
  invitation_over: refusal(404, 'This invitation no longer holds.', '此邀请已失效。'),
  invitation_for_other: refusal(403, 'This invitation is for another account.', '此邀请属于其他账户。'),

  share_over: refusal(404, 'This link no longer opens anything.', '此分享链接已失效。'),
  upload_damaged: refusal(
    409,
    "What was to be shared hasn't arrived as it was announced. Please share it again.",
    '分享内容上传不完整，请重新分享。',
  ),
} satisfies Record<string, RefusalFacts>

export type RefusalCode = keyof typeof REFUSALS

interface RefusalFacts {
  status: number
  text: Text
}

export const CODE_OVER_PAGE: Text = {
  en: "This computer's own sign-in service sends no email: the code is shown over this page.",
  zh: '本机登录服务不发送邮件，验证码已显示在本页面上方。',
}

export const CODE_WITH_HOST: Text = {
  en: 'This service sends no email: whoever runs it sees the code and can tell you.',
  zh: '此服务不发送邮件。验证码显示在运行该服务的人那里，请向其索取。',
}

export const EARLIER_CODE_HOLDS: Text = {
  en: 'The code that was shown a moment ago still holds.',
  zh: '刚才显示的验证码仍然有效。',
}

/** For whoever opens an invitation in a browser. */
export const INVITATION_IN_BROWSER: Text = {
  en: 'To accept this invitation, copy its link and paste it under "Join a project" in Quillstead.',
  zh: '如需接受邀请，请复制此链接，并在 Quillstead 的“加入项目”中粘贴。',
}

/** For whoever opens a link to a shared file that shows nothing any more. */
export const LINK_OVER = {
  title: { en: 'This link has ended', zh: '此链接已失效' },
  text: {
    en: 'Nothing is shared here any more. If you still need it, ask whoever sent you the link.',
    zh: '这里的内容已不再分享。如果仍然需要，请联系发给你链接的人。',
  },
}

export const SHARED_PAGE_FAILED = {
  title: { en: "This can't be shown at the moment", zh: '暂时无法显示此内容' },
  text: { en: 'Please try again in a while.', zh: '请稍后重试。' },
}

/** How long it takes at most until an account is gone. */
export const ERASURE_TIME: Text = { en: 'less than a minute', zh: '不到一分钟' }

export const PASSWORD_RESET: Text = { en: 'Your password has been changed.', zh: '密码重置成功' }

function refusal(status: number, en: string, zh: string): RefusalFacts {
  return { status, text: { en, zh } }
}
