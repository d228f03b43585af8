/*
 * Turns the words of a command line into one call on the agent. `talk` picks the command by its
 * first word, starts an assistant in the folder of the conversation, passes the other words on,
 * prints what comes back and closes the assistant, also after a failure. What has to outlast a
 * call lies in that folder, so calls with the same folder continue one another.
 */
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { inspectRuntimeProductReadiness } from '../../shell/agent-runtime-device/product-port/runtime-product-port.ts'
import { ROOT } from '../setup/own-node.mjs'
import { SetupError } from '../setup/processes.mjs'
import { type Assistant, startAssistant } from './assistant.ts'
import { answer, createConversation, say } from './conversation.ts'
import { connectModel } from './model.ts'
import { openTerminal } from './terminal.ts'

const USAGE = `Speaks with the agent without a window. Everything lies in a folder of its own.

npm run talk -- connect ADDRESS openai|anthropic MODEL   connects a model; the key comes from standard input
npm run talk -- say WORDS                                says something, in the newest conversation
npm run talk -- answer WORDS                             answers what the agent has asked
npm run talk -- new                                      begins another conversation
npm run talk -- list                                     lists the conversations
npm run talk -- status                                   tells whether the agent is ready
npm run talk -- stop                                     ends it`

/**
 * What a command answers is printed by `talk`; `undefined` prints nothing, which suits those that
 * write to the terminal themselves.
 */
const COMMANDS: Record<string, (assistant: Assistant, ...words: string[]) => Promise<unknown>> = {
  async status({ runtime, controlPlane, notes }) {
    const runtimeClient = runtime.runtimeServiceClient()
    const productContext = runtime.productContext()
    const { ready, blockers } = inspectRuntimeProductReadiness({ runtimeClient, productContext, controlPlane })
    const { process: device, startupTimingsMs } = runtime.status()
    return { ready, blockers, pid: device.pid, startupTimingsMs, model: notes.model?.model_id ?? null }
  },

  /** The key comes from standard input: among the arguments everybody on this machine could read it. */
  async connect(assistant, base_url = '', api_format = '', model_id = '') {
    // The model comes last, so checking it alone notices any missing word: `connect ADDRESS
    // openai` leaves it empty.
    if (!model_id) throw new SetupError(USAGE)
    if (process.stdin.isTTY) console.log('Paste the key, press Enter and then Ctrl+D.')
    // Reads until standard input ends, which is why a person has to press Ctrl+D after Enter.
    return connectModel(assistant, { model_id, provider: { base_url, api_format } }, await text(process.stdin))
  },

  new: createConversation,

  async say(assistant, ...words) {
    // `using` disposes of the terminal when the method ends, also when speaking throws.
    using terminal = openTerminal()
    // This is the imported function: a method written this way doesn't bind its own name, so
    // nothing calls itself.
    await say(assistant, words.join(' '), terminal)
  },

  /** To a question that was left open. Without words it is shown again. */
  async answer(assistant, ...words) {
    using terminal = openTerminal()
    await answer(assistant, words.join(' '), terminal)
  },

  async list({ port }) {
    const { conversations } = await port().listConversations({})
    return conversations.map(({ conversation_id, title, updated_at }) => ({ conversation_id, title, updated_at }))
  },

  // Drops whatever stopping answers, so that nothing is printed. `talk` still closes the assistant
  // afterwards.
  stop: ({ runtime }) => runtime.stop().then(() => undefined),
}

export async function talk([name = 'help', ...words]: string[]): Promise<void> {
  // Help and unknown names are dealt with before the assistant starts, so a typing mistake
  // launches no device.
  if (name === 'help') return console.log(USAGE)
  const command = COMMANDS[name]
  if (!command) throw new SetupError(`There is no "${name}".\n\n${USAGE}`)
  const assistant = await startAssistant(process.env.QUILLSTEAD_TALK_DIR ?? path.join(ROOT, '.cache/talk'))
  try {
    const reply = await command(assistant, ...words)
    if (reply !== undefined) console.log(reply)
  } finally {
    await assistant.close()
  }
}
