import { desktopSessionRuntime, invokeAgentCommand } from '../../agent-runtime/runtime.ts'
import { listenDesktopEvent } from '../../shell/bridge/desktop-bridge.ts'
import { createMcpClient } from './mcp/mcp-client.ts'

/** What the page has of the agent's skills, tool servers and plug-ins, each once. */

/** By this they all reach the agent. */
export const agentAccess = {
  invoke: invokeAgentCommand,
  listen: listenDesktopEvent,
  runtime: desktopSessionRuntime,
}

export const mcpRuntimeClient = createMcpClient(agentAccess)
