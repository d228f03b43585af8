/*
 * Finds the tools of built-in plug-ins and gives them texts in the user's language. One way in
 * starts from a plug-in's id and lists all its tools, the other from the server and tool in a
 * namespaced name. Both end in the same lookup, where the plug-in's own texts are the fallback.
 */
import { translateValue } from '../../../shell/text/translate.ts'
import { builtinPluginDefinitions } from './builtin-plugins.ts'
import type { PluginDefinition, PluginToolPresentation } from './plugin-definition.ts'

/** What names of tools need to know of a plug-in. */
export type PluginWithTools = Pick<
  PluginDefinition,
  'id' | 'localizationKey' | 'displayName' | 'connections' | 'toolPresentations'
>

/**
 * Only the tool's display name and description are localized. Those of the plug-in and the
 * connection are taken from the definition as they stand.
 */
export interface PluginMcpTool {
  readonly pluginId: string
  readonly pluginDisplayName: string
  readonly connectionId: string
  readonly connectionDisplayName: string
  readonly toolName: string
  readonly displayName: string
  readonly description: string
}

/** What a built-in plug-in offers the agent, in the user's language. */
export function toolsOfPlugin(id: string): PluginToolPresentation[] {
  const plugin = builtinPluginDefinitions.find((one) => one.id === id)
  return plugin ? plugin.toolPresentations.map((tool) => localizedTool(plugin, tool)) : []
}

/** The tool of a built-in plug-in's server, in the user's language. The first plug-in with that server decides. */
export function findPluginMcpTool(
  serverName: string,
  toolName: string,
  plugins: readonly PluginWithTools[] = builtinPluginDefinitions,
): PluginMcpTool | undefined {
  const server = serverKey(serverName)
  for (const plugin of plugins) {
    const connection = plugin.connections.find((one) => one.kind === 'mcp' && serverKey(one.mcp.serverName) === server)
    if (!connection) continue
    // The tool's name is trimmed and lowered but its punctuation counts, unlike that of the
    // server.
    const tool = plugin.toolPresentations.find(({ name }) => name === toolName.trim().toLowerCase())
    // The server is known, so later plug-ins aren't asked, even if one of them has such a tool.
    if (!tool) return undefined
    const { name, displayName, description } = localizedTool(plugin, tool)
    return {
      pluginId: plugin.id,
      pluginDisplayName: plugin.displayName,
      connectionId: connection.id,
      connectionDisplayName: connection.displayName,
      toolName: name,
      displayName,
      description,
    }
  }
  return undefined
}

function localizedTool({ localizationKey }: PluginWithTools, tool: PluginToolPresentation): PluginToolPresentation {
  const { name, displayName, description } = tool
  const textOf = (member: 'name' | 'description', fallback: string) => {
    const path = [localizationKey, 'tools', name.replaceAll(/\W/g, '_'), member]
    return translateValue('desktop.skillMarket.plugin.catalog', path, undefined, fallback)
  }
  return { name, displayName: textOf('name', displayName), description: textOf('description', description) }
}

/**
 * Makes "quillstead-figma-desktop" and "Quillstead_Figma_Desktop" the same key.
 */
function serverKey(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_]+/g, '_')
    .replace(/^_+|_+$/g, '')
}
