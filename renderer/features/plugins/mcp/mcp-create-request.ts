import { McpAuthorizationKind, McpOrigin } from '@quillstead/agent-protocol/local_runtime'
import { trimmedText } from '@quillstead/types/untested-values'
import { textsOf } from './mcp-records.ts'

/** How a new server is reached, and whom it belongs to. */
export interface McpServerConfig {
  /** Counts more than a command. */
  readonly url?: string
  readonly command?: string
  readonly args?: readonly string[]
  readonly authType?: string
  readonly auth?: string
  readonly enabled?: boolean
  /** Without a list, the user chooses the tools of a custom server, and all of another may be used. */
  readonly tools?: { readonly include?: readonly string[] }
  readonly environment?: Readonly<Record<string, unknown>>
  readonly bearerToken?: string
  readonly oauthAccessToken?: string
  /** Sends credentials even where all are empty. */
  readonly credentialsConfigured?: boolean
  readonly quillstead?: McpOwnership
}

/** For a server that came with something. The version may stand under any of its names. */
export interface McpOwnership {
  readonly owner_type?: string
  readonly ownerType?: string
  readonly owner_id?: string
  readonly ownerId?: string
  readonly manifest_version?: string
  readonly manifestVersion?: string
  readonly owner_version?: string
  readonly ownerVersion?: string
  readonly connection_id?: string
}

const ORIGINS: Partial<Record<string, McpOrigin>> = { plugin: McpOrigin.PLUGIN, mcp: McpOrigin.CATALOG }
const AUTHORIZATION_KINDS: Partial<Record<string, McpAuthorizationKind>> = {
  oauth: McpAuthorizationKind.OAUTH,
  bearer: McpAuthorizationKind.BEARER,
}

/** What the device is asked to make. */
export function createRequestOf(name: string, config: McpServerConfig) {
  const transport = transportOf(config)
  const credentials = credentialsOf(config)
  const owner = ownerOf(config.quillstead)
  const include = config.tools && Object.hasOwn(config.tools, 'include') ? config.tools.include : undefined
  return {
    name: name.trim(),
    transport,
    authorizationKind:
      AUTHORIZATION_KINDS[trimmedText(config.authType || config.auth).toLowerCase()] ?? McpAuthorizationKind.NONE,
    ...owner,
    enabled: config.enabled !== false,
    toolFilterConfigured: include !== undefined || owner.origin === McpOrigin.CUSTOM,
    enabledTools: sortedNames(include ?? []),
    ...(credentials && { credentials }),
  }
}

/** Each name once. */
export function sortedNames(names: readonly string[]): string[] {
  return [...new Set(textsOf(names))].toSorted()
}

function transportOf(config: McpServerConfig) {
  const url = trimmedText(config.url)
  const command = trimmedText(config.command)
  if (url) return { case: 'streamableHttp', value: { url } } as const
  if (command) return { case: 'stdio', value: { command, arguments: textsOf(config.args) } } as const
  throw new Error('MCP transport configuration is required')
}

function credentialsOf({ environment = {}, bearerToken, oauthAccessToken, credentialsConfigured }: McpServerConfig) {
  const encoder = new TextEncoder()
  const variables = Object.entries(environment)
    .map(([name, value]) => ({ name: name.trim(), value: String(value ?? '') }))
    .filter(({ name, value }) => name && value)
    .toSorted((one, other) => one.name.localeCompare(other.name))
  const tokens = { bearerToken: trimmedText(bearerToken), oauthAccessToken: trimmedText(oauthAccessToken) }
  if (credentialsConfigured !== true && variables.length === 0 && !tokens.bearerToken && !tokens.oauthAccessToken) {
    return undefined
  }
  return {
    environment: variables.map(({ name, value }) => ({ name, value: encoder.encode(value) })),
    bearerToken: encoder.encode(tokens.bearerToken),
    oauthAccessToken: encoder.encode(tokens.oauthAccessToken),
  }
}

function ownerOf(ownership: McpOwnership = {}) {
  const ownerType = trimmedText(ownership.owner_type) || trimmedText(ownership.ownerType)
  const ownerId = trimmedText(ownership.owner_id) || trimmedText(ownership.ownerId)
  const { manifest_version, manifestVersion, owner_version, ownerVersion: version } = ownership
  const ownerVersion = [manifest_version, manifestVersion, owner_version, version].map(trimmedText).find(Boolean) ?? ''
  if (!ownerType && !ownerId && !ownerVersion) return { origin: McpOrigin.CUSTOM, ownerType, ownerId, ownerVersion }
  if (!ownerId || !ownerVersion) throw new Error('Quillstead MCP ownership requires owner_id and manifest_version')
  const origin = ORIGINS[ownerType]
  if (!origin) throw new Error(`Unsupported Quillstead MCP owner type: ${ownerType || '(empty)'}`)
  return { origin, ownerType, ownerId, ownerVersion }
}
