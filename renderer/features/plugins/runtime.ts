import { desktopSessionRuntime, invokeAgentCommand } from '../../agent-runtime/runtime.ts'
import { listenDesktopEvent } from '../../shell/bridge/desktop-bridge.ts'
import { createMcpClient } from './mcp/mcp-client.ts'
import { createRuntimeSkillCatalog } from './skills/runtime-skill-catalog.ts'
import { createRuntimeSkillLibrary } from './skills/runtime-skill-library.ts'
import { createSkillChanges } from './skills/skill-changes.ts'
import { createSkillPreviewClient } from './skills/skill-preview.ts'

/** What the page has of the agent's skills, tool servers and plug-ins, each once. */

/** By this they all reach the agent. */
export const agentAccess = {
  invoke: invokeAgentCommand,
  listen: listenDesktopEvent,
  runtime: desktopSessionRuntime,
}

export const mcpRuntimeClient = createMcpClient(agentAccess)

export const skillChanges = createSkillChanges()
const skillAccess = { ...agentAccess, changes: skillChanges }
export const runtimeSkillCatalog = createRuntimeSkillCatalog(skillAccess)
export const runtimeSkillLibrary = createRuntimeSkillLibrary(runtimeSkillCatalog)
export const skillPreviewClient = createSkillPreviewClient(skillAccess)
