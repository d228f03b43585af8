/** The name of a tool that comes from elsewhere, such as "mcp__figma__get_metadata". */
export interface NamespacedToolName {
  readonly namespace: 'mcp' | 'plugin'
  readonly provider: string
  readonly tool: string
}

export function parseNamespacedToolName(value: unknown): NamespacedToolName | undefined {
  const [, namespace, provider = '', tool = ''] = /^(mcp|plugin)__(.+?)__(.+)$/is.exec(String(value ?? '').trim()) ?? []
  if (!namespace || !provider.trim() || !tool.trim()) return undefined
  return { namespace: namespace.toLowerCase() as 'mcp' | 'plugin', provider: provider.trim(), tool: tool.trim() }
}

/** By which tools are compared, whatever their version: "device.workspace.file.read@3" is "device_workspace_file_read". */
export function normalizeCatalogToolKey(name: string): string {
  return name
    .trim()
    .replace(/@\d+$/, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '_')
}

/** "get_metadata" is "Get metadata". */
export function readableToolName(name: string): string {
  const words = name
    .replace(/@\d+$/, '')
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[\s_.-]+/g, ' ')
    .trim()
  return words.charAt(0).toUpperCase() + words.slice(1)
}
