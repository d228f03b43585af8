// The agent without windows: npm run talk -- status | connect ADDRESS openai|anthropic MODEL | new | list | say WORDS |
// approve | deny | stop. It keeps everything in a folder of its own.
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { inspectRuntimeProductReadiness } from '../shell/agent-runtime-device/product-port/runtime-product-port.ts'
import { ROOT } from './setup/own-node.mjs'
import { type Assistant, startAssistant } from './talk/assistant.ts'
import { createConversation, decide, say } from './talk/conversation.ts'
import { connectModel } from './talk/model.ts'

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
    return connectModel(assistant, { model_id, provider: { base_url, api_format } }, await text(process.stdin))
  },

  new: createConversation,
  say: (assistant, ...words) => say(assistant, words.join(' ')),
  approve: (assistant) => decide(assistant, 'approve'),
  deny: (assistant) => decide(assistant, 'deny'),

  async list({ port }) {
    const { conversations } = await port().listConversations({})
    return conversations.map(({ conversation_id, title, updated_at }) => ({ conversation_id, title, updated_at }))
  },

  stop: ({ runtime }) => runtime.stop().then(() => undefined),
}

const [name = 'status', ...words] = process.argv.slice(2)
const command = COMMANDS[name]
if (!command) throw new Error(`There is no "${name}", only ${Object.keys(COMMANDS).join(', ')}`)
const assistant = await startAssistant(process.env.QUILLSTEAD_TALK_DIR ?? path.join(ROOT, '.cache/talk'))
try {
  const answer = await command(assistant, ...words)
  if (answer !== undefined) console.log(answer)
} finally {
  await assistant.close()
}
