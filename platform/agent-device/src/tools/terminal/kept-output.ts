import { createPlainText } from './plain-text.ts'

/** What is worth reading of an output, however long it gets. */
export interface KeptOutput {
  add(bytes: Uint8Array): void
  /** Whether its last line has begun, but not ended: a question, or the place where the next command is typed. */
  isWithinLine(): boolean
  /** What came since the last time. */
  take(): string
}

const BEGINNING = 8 * 1024
const END = 16 * 1024
const MAX_ERRORS = 40
const MAX_ERROR = 400
const MAX_LINE = 64 * 1024

/** Most is to be learnt from how it began and ended. Of the rest those lines stay that tell of errors. */
export function createKeptOutput(): KeptOutput {
  const plain = createPlainText()
  /** A progress bar writes it again and again, so it is read at its end only. */
  let lastLine: Uint8Array = new Uint8Array()
  let isLineTold = false
  let [beginning, end, leftOut] = ['', '', 0]
  let errors: string[] = []

  function keep(text: string): void {
    if (text !== '') isLineTold = !text.endsWith('\n')
    end += text
    if (beginning === '' && end.length > BEGINNING) {
      const length = end.lastIndexOf('\n', BEGINNING) + 1 || BEGINNING
      beginning = end.slice(0, length)
      end = end.slice(length)
    }
    if (end.length > 2 * END) leaveOut(end.length - END)
  }

  function leaveOut(length: number): void {
    const lineEnd = end.indexOf('\n', length - 1) + 1
    const part = end.slice(0, lineEnd > 0 && lineEnd < length + MAX_ERROR ? lineEnd : length)
    end = end.slice(part.length)
    leftOut += part.length
    const telling = part.split('\n').filter(tellsOfError)
    errors.push(...telling.slice(0, MAX_ERRORS - errors.length).map((line) => line.slice(0, MAX_ERROR)))
  }

  return {
    add(bytes) {
      const all = Buffer.concat([lastLine, bytes])
      const lineEnd = all.length > MAX_LINE ? all.length : all.lastIndexOf('\n') + 1
      if (lineEnd > 0) keep(plain(all.subarray(0, lineEnd)))
      const rest = all.subarray(lineEnd)
      lastLine = rest.subarray(Math.max(0, rest.lastIndexOf('\r', -2)))
    },

    isWithinLine: () => isLineTold || createPlainText()(lastLine).trim() !== '',

    take() {
      keep(plain(lastLine))
      lastLine = new Uint8Array()
      if (end.length > END) leaveOut(end.length - END)
      const text = leftOut > 0 ? [beginning, ...gap(leftOut, errors), end].join('\n') : beginning + end
      ;[beginning, end, leftOut, errors] = ['', '', 0, []]
      return text.toWellFormed()
    },
  }
}

function gap(leftOut: number, errors: readonly string[]): string[] {
  if (errors.length === 0) return [`[${leftOut} characters left out]`]
  return [`[${leftOut} characters left out, but for these lines:]`, ...errors, '[And at the end:]']
}

function tellsOfError(line: string): boolean {
  return ERROR.test(line.replaceAll(NO_ERROR, '')) && !PASSED.test(line)
}

const ERROR =
  /\b(errors?|err!|fail(s|ed|ures?)?|fatal|panic(ked)?|traceback|not ok|undefined reference)\b|\w(Error|Exception)\b|^\s*[×✗✘✖]/i
const NO_ERROR = /\b(0|no|without) (errors?|fail\w*)/gi
const PASSED = /^\s*(pass|ok\b|[✓✔√])/i
