import type { McpServerRecord } from './mcp/mcp-records.ts'

/** A server that belongs to the plug-in for Figma, unless said otherwise. */
export function pluginServer(name: string, part: Partial<McpServerRecord> = {}): McpServerRecord {
  return {
    id: `mcp:${name}`,
    name,
    displayName: name,
    description: '',
    source: 'Quillstead',
    transport: 'http',
    authType: 'none',
    command: '',
    args: [],
    url: 'http://127.0.0.1:3845/mcp',
    requiredEnvironment: [],
    missingEnvironment: [],
    postInstall: '',
    needsInstall: false,
    installed: true,
    enabled: true,
    toolFilterConfigured: true,
    enabledTools: [],
    environmentKeys: [],
    connected: true,
    runtimeState: 'ready',
    discoveredToolCount: 7,
    lastErrorCode: '',
    lastError: '',
    lastErrorDetail: '',
    origin: 'quillstead_plugin',
    ownerType: 'plugin',
    ownerId: 'figma',
    ownerVersion: '2.0.1',
    raw: {
      runtimeServer: {},
      revision: 1,
      credentialRevision: 0,
      credentialVaultState: 'not_configured',
      authorizationConfigured: false,
    },
    ...part,
  }
}
