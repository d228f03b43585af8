/** Why a file can't be attached. By the code, pages say it in their user's language. */
export class AttachmentError extends Error {
  readonly code: keyof typeof MESSAGES

  constructor(code: keyof typeof MESSAGES) {
    super(MESSAGES[code])
    this.code = code
  }
}

const MESSAGES = {
  ATTACHMENT_EMPTY: '附件内容为空，无法保存',
  ATTACHMENT_NOT_A_FILE: '附件路径不是文件',
  ATTACHMENT_SELECTION_EXPIRED: '附件选择已失效，请重新选择',
}
