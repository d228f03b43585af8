/*
 * Builds the page's shared clients for tool servers, skills and plug-ins as the module loads, and
 * joins them to the agent and the desktop. The constants depend on those above them: the catalog
 * needs the change notifier, and the library and the plug-in skill sync need the catalog. Every
 * manager made here works on these same instances and differs from others only in its ownership
 * check.
 */
import { desktopSessionRuntime, invokeAgentCommand } from '../../agent-runtime/runtime.ts'
import { askDesktop, listenDesktopEvent } from '../../shell/bridge/desktop-bridge.ts'
import {
  getDeviceToolProviderStatus,
  setDeviceToolProviderState,
  updateDeviceToolProvider,
} from '../device-tools/index.ts'
import { getCanvasWriterStatus } from './canvas-writer.ts'
import { refreshDeviceCapabilityContributions } from './device-capabilities.ts'
import { createMcpClient } from './mcp/mcp-client.ts'
import type { AssertOwner } from './owned-calls.ts'
import { createPluginManager, type PluginManager } from './plugin-manager.ts'
import { createPluginSkillSync } from './plugin-skills.ts'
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

/**
 * The catalog and the preview client get this very object; with one of their own, their changes
 * would pass by whoever listens to the exported one.
 */
export const skillChanges = createSkillChanges()
const skillAccess = { ...agentAccess, changes: skillChanges }
export const runtimeSkillCatalog = createRuntimeSkillCatalog(skillAccess)
export const runtimeSkillLibrary = createRuntimeSkillLibrary(runtimeSkillCatalog)
export const skillPreviewClient = createSkillPreviewClient(skillAccess)

const syncPluginSkills = createPluginSkillSync({
  catalog: runtimeSkillCatalog,
  // The archives come from the desktop bridge, not through the agent's `invoke`.
  prepareArchives: (plugin) => askDesktop('desktop_prepare_quillstead_plugin_skill_archives', plugin),
})

/** Refuses everything as soon as `assertOwner` fails. */
export function createOwnedPluginManager(assertOwner: AssertOwner): PluginManager {
  // Each call makes a new manager. A check that never throws, like the one below, refuses nothing.
  return createPluginManager(assertOwner, {
    mcp: mcpRuntimeClient,
    getProviderStatus: getDeviceToolProviderStatus,
    setProviderState: setDeviceToolProviderState,
    updateProvider: updateDeviceToolProvider,
    getCanvasWriterStatus,
    syncSkills: syncPluginSkills,
    refreshCapabilities: refreshDeviceCapabilityContributions,
  })
}

/** For whoever lives only as long as the sign-in. */
export const pluginManager = createOwnedPluginManager(() => {})
