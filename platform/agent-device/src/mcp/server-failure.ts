/** Why a server can't be used. Pages have words of their own for each code. */
export type ServerFailureCode = keyof typeof SENTENCES

const SENTENCES = {
  command_not_found:
    'There is no such command on this computer. Arguments don’t belong to the command: they have a field of their own, ' +
    'one a line.',
  server_ended: 'The program has ended before it answered. What it said last may tell why.',
  connection_lost: 'The connection to the server is lost. It is tried again when it is needed.',
  external_runtime_unavailable:
    'Nothing answers at this address of your computer. Start the program that the server belongs to.',
  server_unreachable: 'The server can’t be reached. Check the address and your connection to the network.',
  server_moved: 'This address leads to another one. Enter the address that the server really has.',
  not_a_tool_server: 'What answers is no tool server. Check the address or the command.',
  sign_in_required: 'The server wants a sign-in, which isn’t possible in this version.',
  answer_too_large: 'The server has sent more at once than can be taken.',
  server_silent: 'The server doesn’t answer. Try again, or start it anew.',
  configuration_unreadable:
    'The connection’s settings can’t be opened any more. Remove the connection and add it again.',
} as const

export class ServerFailure extends Error {
  override readonly name = 'ServerFailure'
  readonly code: ServerFailureCode
  /** The end of the program's error output. It often quotes keys, so it is never written down. */
  readonly detail: string

  constructor(code: ServerFailureCode, detail = '') {
    super(SENTENCES[code])
    this.code = code
    this.detail = detail
  }
}
