import { translate, type MessageKey } from '../../../shell/text/translate.ts'

/** What the home says by the same number in every answer. The page uses these numbers for its own refusals too. */
export const FAILURE = {
  invalid: 1,
  notAllowed: 2,
  /** A transfer or a snapshot that isn't open. */
  closed: 3,
  tooMuch: 4,
  changed: 5,
  notAvailable: 6,
  /** Of publications: another one was faster. */
  tryAgain: 7,
} as const

/** The home refused a request about the project or its conversations, or answered something else. */
export class SharedProjectError extends Error {
  override readonly name = 'SharedProjectError'
  readonly code: number

  constructor(code: number, message = messageOf(code)) {
    super(message)
    this.code = code
  }
}

/** A transfer of the project's files failed. */
export class WorkspaceTransferError extends Error {
  override readonly name = 'WorkspaceTransferError'
  readonly code: number

  constructor(code: number, message = messageOf(code)) {
    super(message)
    this.code = code
  }
}

/** Something that a member's device lends couldn't be used. */
export class DeviceResourceError extends Error {
  override readonly name = 'DeviceResourceError'
  readonly code: number

  constructor(code: number) {
    super(translate(`sharedProject.${code === 1 ? 'resourceAccessDenied' : 'resourceReadUnavailable'}`))
    this.code = code
  }
}

const MESSAGES: Record<number, MessageKey> = {
  [FAILURE.invalid]: 'sharedProject.failureInvalid',
  [FAILURE.notAllowed]: 'sharedProject.failureNotAllowed',
  [FAILURE.closed]: 'sharedProject.failureClosed',
  [FAILURE.tooMuch]: 'sharedProject.failureTooMuch',
  [FAILURE.changed]: 'sharedProject.failureChanged',
  [FAILURE.notAvailable]: 'sharedProject.failureNotAvailable',
  [FAILURE.tryAgain]: 'sharedProject.failureTryAgain',
}

function messageOf(code: number): string {
  return translate(MESSAGES[code] ?? 'sharedProject.operationFailed')
}
