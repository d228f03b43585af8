/** What names of tools need to know of a plug-in. */
export interface PluginTools {
  readonly id: string
  readonly displayName: string
  /** The servers whose tools are the plug-in's. */
  readonly connections: ReadonlyArray<{
    readonly id: string
    readonly displayName: string
    readonly serverName: string
  }>
  readonly tools: ReadonlyArray<{ readonly name: string; readonly displayName: string; readonly description: string }>
}

export interface PluginMcpTool {
  readonly pluginId: string
  readonly pluginDisplayName: string
  readonly connectionId: string
  readonly connectionDisplayName: string
  readonly toolName: string
  readonly displayName: string
  readonly description: string
}

/** The plug-ins that come with the application. There are none yet. */
const BUILT_IN_PLUGINS: readonly PluginTools[] = []

/** What a built-in plug-in offers the agent. */
export function toolsOfPlugin(id: string): PluginTools['tools'] {
  return BUILT_IN_PLUGINS.find((plugin) => plugin.id === id)?.tools ?? []
}

/** The tool of a built-in plug-in's server. The first plug-in with that server decides. */
export function findPluginMcpTool(
  serverName: string,
  toolName: string,
  plugins: readonly PluginTools[] = BUILT_IN_PLUGINS,
): PluginMcpTool | undefined {
  const server = serverKey(serverName)
  for (const { id, displayName, connections, tools } of plugins) {
    const connection = connections.find((one) => serverKey(one.serverName) === server)
    if (!connection) continue
    const tool = tools.find(({ name }) => name === toolName.trim().toLowerCase())
    return (
      tool && {
        pluginId: id,
        pluginDisplayName: displayName,
        connectionId: connection.id,
        connectionDisplayName: connection.displayName,
        toolName: tool.name,
        displayName: tool.displayName,
        description: tool.description,
      }
    )
  }
  return undefined
}

function serverKey(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_]+/g, '_')
    .replace(/^_+|_+$/g, '')
}
