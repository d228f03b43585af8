import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { decodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import { hold } from '@quillstead/test-model-provider/turns'
import type { Measure } from '../../scripts/bench/harness.ts'
import { createConversation } from '../../scripts/talk/conversation.ts'
import { connectModel } from '../../scripts/talk/model.ts'
import { startBuiltAssistant } from './built-assistant.ts'

export default async function (measure: Measure) {
  process.env['QUILLSTEAD_AGENT_DEVICE_LINGER_MS'] = '0'
  const folder = await mkdtemp(path.join(tmpdir(), 'first-text-'))
  const provider = await createTestModelProvider({ format: 'openai', turns: () => [hold(), 'Hello'] })
  const assistant = await startBuiltAssistant(folder)
  const address = { base_url: provider.baseUrl, api_format: 'openai' }
  await connectModel(assistant, { model_id: TEST_MODEL, provider: address }, 'key')
  const port = assistant.port()
  const id = await createConversation(assistant)

  /** Lets the provider speak, once it has been asked and somebody listens. */
  async function speak(asked: number): Promise<number> {
    while (provider.requests.length <= asked) await new Promise((resolve) => setTimeout(resolve, 2))
    provider.release()
    return performance.now()
  }

  try {
    await measure({
      name: 'First text of an answer, from the provider to the shell',
      async run() {
        const asked = provider.requests.length
        const { latest_cursor } = await port.getConversation(id)
        const message = {
          schema_version: 'quillstead.product.agent.v1',
          message_id: randomUUID(),
          expected_cursor: decodeAgentLedgerCursor(latest_cursor),
          content: { kind: 'text', text: 'Hello' },
          attachment_refs: [],
          requested_model_class: TEST_MODEL,
          reasoning_summary: true,
          permission_mode: 'trusted',
          model_selection: assistant.notes.model,
        }
        const records = port.subscribeRecords(id, latest_cursor)
        await port.submitMessage(id, message, message.message_id)
        const spokenAt = speak(asked)
        for await (const { payload } of records) {
          if (payload.kind === 'output_frame') return performance.now() - (await spokenAt)
        }
      },
      peer: {
        name: 'without a device between',
        async run() {
          const asked = provider.requests.length
          const body = JSON.stringify({ model: TEST_MODEL, messages: [] })
          const headers = { authorization: 'Bearer key' }
          const answer = await fetch(`${provider.baseUrl}/chat/completions`, { method: 'POST', headers, body })
          const spokenAt = speak(asked)
          for await (const chunk of answer.body!) {
            if (Buffer.from(chunk).includes('Hello')) return performance.now() - (await spokenAt)
          }
        },
      },
      limit: { added: 50 },
    })
  } finally {
    await assistant.close()
    await provider.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
}
