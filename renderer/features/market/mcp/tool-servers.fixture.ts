import type { McpManagementSnapshot, McpServerRecord } from '../../plugins/index.ts'

/** A server of the user's own that is connected, unless said otherwise. */
export function toolServer(name: string, part: Partial<McpServerRecord> = {}): McpServerRecord {
  return {
    id: `mcp:${name}`,
    name,
    displayName: name,
    description: '',
    source: 'Custom connection',
    transport: 'http',
    authType: 'none',
    command: '',
    args: [],
    url: `https://${name}.example/mcp`,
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
    discoveredToolCount: 0,
    lastErrorCode: '',
    lastError: '',
    lastErrorDetail: '',
    origin: 'custom',
    ownerType: '',
    ownerId: '',
    ownerVersion: '',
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

export function snapshotOf(server: McpServerRecord, part: Partial<McpManagementSnapshot> = {}): McpManagementSnapshot {
  return {
    server,
    instanceId: '0'.repeat(32),
    configurationRevision: 1n,
    snapshotRevision: 1n,
    inventoryRevision: 1n,
    transportRevision: 1n,
    observationRevision: 1n,
    tools: [],
    lastProbeAt: null,
    lastSuccessAt: null,
    probeState: 'ready',
    promptCount: 0,
    resourceCount: 0,
    ...part,
  }
}
