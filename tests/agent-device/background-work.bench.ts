import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Measure } from '../../scripts/bench/harness.ts'
import { createConversation } from '../../scripts/talk/conversation.ts'
import { createAgentRuntimeDeviceCommandHandler } from '../../shell/commands/agent-runtime/command-handler.ts'
import { startBuiltAssistant } from './built-assistant.ts'

/** After each start of the device all private conversations are offered to the cloud, which may take a minute. */
export default async function (measure: Measure) {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  const assistant = await startBuiltAssistant(folder)
  try {
    const { runtime, controlPlane } = assistant
    const ids: string[] = []
    for (let index = 0; index < 600; index++) ids.push(await createConversation(assistant))
    const handler = createAgentRuntimeDeviceCommandHandler({ runtime, controlPlane, sendToRenderer: () => true })
    let offered = 0
    const acknowledge = controlPlane.acknowledgeRecoveredConversationCreation.bind(controlPlane)
    controlPlane.acknowledgeRecoveredConversationCreation = async (creation) => {
      await acknowledge(creation)
      offered += 1
    }
    async function readEach(conversationIds: string[]): Promise<void> {
      for (const conversationId of conversationIds) {
        await handler.handleCommand('agent_runtime_product_get_conversation', { conversationId })
      }
    }
    async function read(): Promise<number> {
      // A fresh process takes its time with the first ones.
      await readEach(ids.slice(100, 200))
      const start = performance.now()
      await readEach(ids.slice(0, 100))
      return performance.now() - start
    }
    await measure({
      name: '100 reads of a page while conversations are offered to the cloud',
      rounds: 7,
      async run() {
        await handler.handleCommand('agent_runtime_device_start', assistant.notes.session)
        for (offered = 0; offered === 0;) await delay(1)
        const time = await read()
        await handler.handleCommand('agent_runtime_device_stop')
        controlPlane.configureSession(assistant.notes.session!)
        await runtime.start()
        return time
      },
      peer: { name: 'in peace', run: read },
      limit: { ratio: 1.5 },
    })
  } finally {
    await assistant.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
}
