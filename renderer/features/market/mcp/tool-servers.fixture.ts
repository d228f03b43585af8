/*
 * Makes complete records and snapshots for tests, and a market in memory that works on them. The
 * two builders fill in defaults which a test overrides in part. The market keeps one snapshot for
 * each server name and replaces it on a change, so that later lists and reads show the result.
 */
import type { McpManagementSnapshot, McpServerRecord } from '../../plugins/index.ts'
import type { McpMarketRuntime } from './use-mcp-market.ts'

/** A server of the user's own that is connected, unless said otherwise. */
export function toolServer(name: string, part: Partial<McpServerRecord> = {}): McpServerRecord {
  // `part` is laid over this one level deep: a `raw` given there replaces the whole object.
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
  // Revisions start at 1, so a test can send an older one as well as a newer one.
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

/** Keeps tool servers as the agent does. */
export function scriptToolServers(snapshots: readonly McpManagementSnapshot[]): McpMarketRuntime['capabilityMarket'] {
  const servers = new Map(snapshots.map((snapshot) => [snapshot.server.name, snapshot]))
  // Never settles: watching stays open without news, and a test of a server stays under way.
  const never = () => new Promise<never>(() => {})

  // Makes a new snapshot and raises both revisions, as the controller ignores a snapshot with a
  // lower one than it holds. The name has to be known, or this throws.
  function change(name: string, part: Partial<McpServerRecord>): McpManagementSnapshot {
    const { server, snapshotRevision, configurationRevision, ...rest } = servers.get(name)!
    const changed = {
      ...rest,
      server: { ...server, ...part },
      snapshotRevision: snapshotRevision + 1n,
      configurationRevision: configurationRevision + 1n,
    }
    servers.set(name, changed)
    return changed
  }

  return {
    listMcp: async () => [...servers.values()].map(({ server }) => server),
    // Each answer is read anew.
    inspectMcp: async ({ name }) => {
      const snapshot = servers.get(name)!
      return { ...snapshot, server: { ...snapshot.server } }
    },
    watchMcp: never,
    testMcp: never,
    async updateMcpToolAccess({ name }, { changes }) {
      const { server, tools } = servers.get(name)!
      // Without a filter all tools are allowed, so the first choice starts from all of them.
      // Taking `print` from `read`, `write` and `print` leaves two; starting from `enabledTools`
      // would leave none.
      const allowed = new Set(server.toolFilterConfigured ? server.enabledTools : tools.map((tool) => tool.name))
      for (const { toolName, enabled } of changes) allowed[enabled ? 'add' : 'delete'](toolName)
      // From the first change on the list counts, even when it is empty.
      return change(name, { enabledTools: [...allowed], toolFilterConfigured: true })
    },
    // Answers nothing, as the new server is found by reading the list. The config is ignored, and
    // the tools are those of the first scripted server.
    async addMcp(name) {
      const displayName = name.replaceAll('-', ' ')
      servers.set(name, snapshotOf(toolServer(name, { displayName }), { tools: snapshots[0]?.tools ?? [] }))
    },
    async setMcpEnabled({ name }, enabled) {
      // Connects or disconnects at once, in the record only. The `probeState` of the snapshot
      // stays as it was.
      change(name, { enabled, connected: enabled })
    },
    async removeMcp({ name }) {
      servers.delete(name)
    },
    // A test that gets here by mistake sees a failure instead of waiting.
    installMcp: () => Promise.reject(new Error('Nothing is offered here')),
    authorizeMcp: () => Promise.reject(new Error('None of them wants it')),
  }
}
