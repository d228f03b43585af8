import type {
  CommandExecutionContext,
  ConversationCommand,
  ConversationCommandAck,
  ConversationCommandPort,
} from '../commands/conversation-command.ts'

/** Hands commands that only move the page to whoever moves it, and all others to the conversation. */
export class ConversationCommandRouter implements ConversationCommandPort {
  readonly #session: ConversationCommandPort
  readonly #navigation: ConversationCommandPort

  constructor(session: ConversationCommandPort, navigation: ConversationCommandPort) {
    this.#session = session
    this.#navigation = navigation
  }

  async execute(command: ConversationCommand, context: CommandExecutionContext): Promise<ConversationCommandAck> {
    const isNavigation = command.type === 'activity.open' || command.type === 'surface.open'
    return (isNavigation ? this.#navigation : this.#session).execute(command, context)
  }
}
