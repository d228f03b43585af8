/** A file's text as editors take it, and the way back to how the file writes it. */
export interface TextForm {
  readonly text: string
  toFile(text: string): string
}

/** Editors get no byte order mark, and only LF where every break is CRLF. Mixed breaks stay as they are. */
export function textFormOf(fileText: string): TextForm {
  const mark = fileText.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  const body = fileText.slice(mark.length)
  const isWindows = body.includes('\r\n') && !LONE_BREAK.test(body)
  return {
    text: isWindows ? body.replaceAll('\r\n', '\n') : body,
    toFile: (text) => mark + (isWindows ? text.replaceAll(/\r?\n/g, '\r\n') : text),
  }
}

const BYTE_ORDER_MARK = '\uFEFF'
const LONE_BREAK = /\r(?!\n)|(?<!\r)\n/
