import { type WordOf, wordOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/local_runtime'
import { isJsonObject, membersOrNone, type Untested } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'

/** A tool server that the agent has, as lists show it. Texts that say nothing are empty. */
export interface McpServerRecord {
  /** "mcp:" and the name. */
  readonly id: string
  readonly name: string
  /** The name in words. */
  readonly displayName: string
  readonly description: string
  readonly source: string
  readonly transport: 'stdio' | 'http' | 'unknown'
  readonly authType: 'none' | 'oauth' | 'bearer'
  readonly command: string
  readonly args: readonly string[]
  readonly url: string
  /** What a server wants to know before it can be installed. Those of the agent are. */
  readonly requiredEnvironment: readonly RequiredEnvironment[]
  readonly missingEnvironment: readonly string[]
  readonly postInstall: string
  readonly needsInstall: boolean
  readonly installed: boolean
  readonly enabled: boolean
  /** Without a filter the agent may use every tool. */
  readonly toolFilterConfigured: boolean
  readonly enabledTools: readonly string[]
  readonly environmentKeys: readonly string[]
  readonly connected: boolean
  /** The agent's own servers never say that they are connecting. */
  readonly runtimeState: McpRuntimeState | 'connecting'
  readonly discoveredToolCount: number
  readonly lastErrorCode: string
  readonly lastError: string
  readonly lastErrorDetail: string
  readonly origin: 'custom' | 'quillstead_plugin' | 'quillstead_mcp'
  readonly ownerType: string
  readonly ownerId: string
  readonly ownerVersion: string
  readonly raw: {
    readonly runtimeServer: object
    /** Counts the user's changes. Whoever changes something must have seen the latest. */
    readonly revision: number
    readonly credentialRevision: number
    readonly credentialVaultState: string
    readonly authorizationConfigured: boolean
  }
}

export interface RequiredEnvironment {
  readonly name: string
  readonly prompt: string
  readonly required: boolean
  readonly secret: boolean
  readonly defaultValue: string
}

export type McpRuntimeState = WordOf<typeof device.McpRuntimeState> | 'unknown'

export interface McpTool {
  readonly name: string
  readonly description: string
}

/** Everything about one server at one moment. */
export interface McpManagementSnapshot {
  readonly server: McpServerRecord
  /** Another server of the same name has another one. */
  readonly instanceId: string
  readonly configurationRevision: bigint
  /** A snapshot with a lower one is older. */
  readonly snapshotRevision: bigint
  /** 0: nobody has been told of any tools yet. */
  readonly inventoryRevision: bigint
  readonly transportRevision: bigint
  readonly observationRevision: bigint
  readonly tools: readonly McpTool[]
  readonly lastProbeAt: number | null
  readonly lastSuccessAt: number | null
  readonly probeState: McpRuntimeState | null
  readonly promptCount: number | null
  readonly resourceCount: number | null
}

/** What came of trying a connection. */
export interface ConnectionTestResult {
  readonly ok: boolean
  readonly connected: boolean
  readonly state: string
  readonly tools: readonly McpTool[]
  readonly toolCount: number
  readonly promptCount: number
  readonly resourceCount: number
  readonly expectedTools: readonly string[]
  readonly errorCode: string
  readonly message: string
  readonly diagnostic: string
}

/** Which tools the agent may use from now on. It counts only while nobody else has changed the server. */
export interface McpToolAccessChange {
  readonly instanceId: string
  /** Stays the same when the change is sent again. */
  readonly operationId: string
  readonly expectedRevision: bigint
  readonly expectedInventoryRevision: bigint
  readonly changes: ReadonlyArray<{ readonly toolName: string; readonly enabled: boolean }>
}

const ORIGINS: Readonly<Record<number, McpServerRecord['origin']>> = {
  [device.McpOrigin.PLUGIN]: 'quillstead_plugin',
  [device.McpOrigin.CATALOG]: 'quillstead_mcp',
}
const TRANSPORTS: Readonly<Record<number, McpServerRecord['transport']>> = {
  [device.McpTransportKind.STDIO]: 'stdio',
  [device.McpTransportKind.STREAMABLE_HTTP]: 'http',
}
const AUTHORIZATIONS: Readonly<Record<number, McpServerRecord['authType']>> = {
  [device.McpAuthorizationKind.OAUTH]: 'oauth',
  [device.McpAuthorizationKind.BEARER]: 'bearer',
}

export function decodeMcpServer(server: unknown): McpServerRecord {
  if (!isJsonObject(server)) throw new Error('The MCP server response is unavailable')
  const message: Untested<device.McpServer> = server
  const name = trimmedText(message.name)
  if (!name) throw new Error('The MCP name is unavailable')
  const origin = ORIGINS[Number(message.origin)] ?? 'custom'
  const isCustom = origin === 'custom'
  const stdio = membersOrNone<device.McpStdioTransport>(message.stdio)
  const http = membersOrNone<device.McpStreamableHttpTransport>(message.streamableHttp)
  return {
    id: `mcp:${name}`,
    name,
    displayName: wordsOf(name),
    description: isCustom
      ? 'Custom MCP server configured for this Quillstead runtime.'
      : 'Quillstead-managed MCP runtime binding.',
    source: isCustom ? 'Custom connection' : 'Quillstead',
    transport: TRANSPORTS[Number(message.transportKind)] ?? 'unknown',
    authType: AUTHORIZATIONS[Number(message.authorizationKind)] ?? 'none',
    command: trimmedText(stdio.command),
    args: textsOf(stdio.arguments),
    url: trimmedText(http.url),
    requiredEnvironment: [],
    missingEnvironment: [],
    postInstall: '',
    needsInstall: false,
    installed: true,
    enabled: message.enabled === true,
    toolFilterConfigured: message.toolFilterConfigured === true,
    enabledTools: textsOf(message.enabledTools),
    environmentKeys: textsOf(message.environmentKeys),
    connected: message.connected === true,
    runtimeState: runtimeStateOf(message.runtimeState),
    discoveredToolCount: countOf(message.discoveredToolCount),
    lastErrorCode: trimmedText(message.lastErrorCode),
    lastError: trimmedText(message.lastError),
    lastErrorDetail: trimmedText(message.lastErrorDetail),
    origin,
    ownerType: trimmedText(message.ownerType),
    ownerId: trimmedText(message.ownerId),
    ownerVersion: trimmedText(message.ownerVersion),
    raw: {
      runtimeServer: server,
      revision: countOf(message.revision),
      credentialRevision: countOf(message.credentialRevision),
      credentialVaultState: wordOf(device.McpCredentialVaultState, Number(message.credentialVaultState)) ?? 'unknown',
      authorizationConfigured: message.authorizationConfigured === true,
    },
  }
}

/** What a change of the server must expect. */
export function revisionOf({ raw }: McpServerRecord): bigint {
  const revision = raw.revision || countOf((raw.runtimeServer as Untested<device.McpServer>).revision)
  if (revision < 1) throw new Error('The MCP server revision is unavailable')
  return BigInt(revision)
}

export function decodeMcpSnapshot(snapshot: unknown): McpManagementSnapshot {
  const message = membersOrNone<device.McpManagementSnapshot>(snapshot)
  if (!isJsonObject(message.server)) return refuseSnapshot()
  const server: Untested<device.McpServer> = message.server
  const instanceId = trimmedText(message.instanceId)
  const snapshotRevision = wholeOf(message.snapshotRevision)
  if (!/^[\da-f]{32}$/.test(instanceId) || snapshotRevision < 1n) refuseSnapshot()
  return {
    server: decodeMcpServer(server),
    instanceId,
    configurationRevision: wholeOf(server.revision),
    snapshotRevision,
    inventoryRevision: wholeOf(message.inventoryRevision),
    transportRevision: wholeOf(message.transportRevision),
    observationRevision: wholeOf(message.observationRevision),
    tools: (message.tools ?? []) as device.McpTool[],
    lastProbeAt: numberOrNull(message.lastProbeAtUnixMs),
    lastSuccessAt: numberOrNull(message.lastSuccessAtUnixMs),
    probeState: message.probeState == null ? null : runtimeStateOf(message.probeState),
    promptCount: numberOrNull(message.promptCount),
    resourceCount: numberOrNull(message.resourceCount),
  }
}

export function decodeMcpProbe(reply: unknown): ConnectionTestResult {
  const message = membersOrNone<device.McpProbeResponse>(reply)
  if (!isJsonObject(message.server)) throw new Error('The MCP server response is unavailable')
  const server: Untested<device.McpServer> = message.server
  const found = (Array.isArray(message.tools) ? message.tools : [])
    .filter(isJsonObject)
    .map((tool: Untested<device.McpTool>) => ({
      name: trimmedText(tool.name),
      description: trimmedText(tool.description),
    }))
    .filter(({ name }) => name)
  const connected = server.connected === true
  return {
    ok: connected,
    connected,
    state: runtimeStateOf(server.runtimeState),
    tools: found,
    toolCount: countOf(server.discoveredToolCount) || found.length,
    promptCount: countOf(message.promptCount),
    resourceCount: countOf(message.resourceCount),
    expectedTools: textsOf(server.enabledTools),
    errorCode: trimmedText(server.lastErrorCode),
    message: trimmedText(server.lastError),
    diagnostic: trimmedText(server.lastErrorDetail),
  }
}

/** Without the empty ones. */
export function textsOf(values: unknown): string[] {
  return Array.isArray(values) ? values.map(trimmedText).filter(Boolean) : []
}

function refuseSnapshot(): never {
  throw new Error('Invalid MCP management snapshot')
}

function wordsOf(name: string): string {
  const words = name.split(/[-_]/).filter(Boolean)
  return words.map((word) => word.replace(/^./su, (first) => first.toUpperCase())).join(' ')
}

function runtimeStateOf(code: unknown): McpRuntimeState {
  return wordOf(device.McpRuntimeState, Number(code)) ?? 'unknown'
}

/** 64-bit numbers arrive as bigints. */
function countOf(value: unknown): number {
  const count = typeof value === 'bigint' ? Number(value) : value
  return Number.isSafeInteger(count) && Number(count) > 0 ? Number(count) : 0
}

function wholeOf(value: unknown): bigint {
  if (typeof value === 'bigint') return value
  return Number.isSafeInteger(value) ? BigInt(value as number) : refuseSnapshot()
}

function numberOrNull(value: unknown): number | null {
  return value == null ? null : Number(value)
}
