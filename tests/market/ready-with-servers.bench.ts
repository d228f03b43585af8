/*
 * Measures how long the agent takes to start with tool servers set up, against one that has none.
 * Both assistants are built alike in folders of their own, and the servers are added to just one
 * of them. Both are then stopped, because each round times a start from the stopped state and
 * stops the agent again for the next.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { McpOrigin } from '@quillstead/agent-protocol/local_runtime'
import type { Measure } from '../../scripts/bench/harness.ts'
import type { Assistant } from '../../scripts/talk/assistant.ts'
import { createAgentRuntimeDeviceCommandHandler } from '../../shell/commands/agent-runtime/command-handler.ts'
import { startBuiltAssistant } from '../agent-device/built-assistant.ts'
import { EXAMPLE_SERVER } from './example-server.ts'

const SERVERS = 20

/** Nobody waits for tool servers when the agent starts. */
export default async function (measure: Measure) {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  const connected = await startBuiltAssistant(path.join(folder, 'connected'))
  const bare = await startBuiltAssistant(path.join(folder, 'bare'))
  try {
    const client = connected.runtime.runtimeServiceClient()
    const value = { command: process.execPath, arguments: [EXAMPLE_SERVER, 'stdio'] }
    // Enabled, as a server that is switched off would tell nothing about the start.
    const server = { transport: { case: 'stdio', value }, origin: McpOrigin.CUSTOM, enabled: true } as const
    for (let index = 0; index < SERVERS; index++) await client.mcpCreate({ ...server, name: `server-${index}` })
    // Made once for each assistant and kept in a map, since every round needs the same one again.
    const stops = new Map([connected, bare].map((assistant) => [assistant, stopperOf(assistant)]))
    for (const stop of stops.values()) await stop()

    const timeStart = (assistant: Assistant) => async () => {
      // The session is handed over anew before each start, and before the clock runs, so it isn't
      // part of the time.
      assistant.controlPlane.configureSession(assistant.notes.session!)
      const start = performance.now()
      await assistant.runtime.start()
      const time = performance.now() - start
      // Stopping comes after the time was taken and is awaited, so the next start doesn't overlap
      // with it.
      await stops.get(assistant)!()
      return time
    }
    await measure({
      name: `The agent is ready with ${SERVERS} tool servers`,
      rounds: 9,
      run: timeStart(connected),
      peer: { name: 'without any', run: timeStart(bare) },
      limit: { ratio: 1.5 },
    })
  } finally {
    // The agents are closed before their folder is removed, as they may still hold files in it.
    // The retries give the system time to let go.
    await connected.close()
    await bare.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
}

function stopperOf({ runtime, controlPlane }: Assistant): () => Promise<unknown> {
  const handler = createAgentRuntimeDeviceCommandHandler({ runtime, controlPlane, sendToRenderer: () => true })
  return () => handler.handleCommand('agent_runtime_device_stop')
}
