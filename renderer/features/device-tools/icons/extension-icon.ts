import { iconSlugAliases } from './icon-aliases.ts'
import { iconRegistry } from './icon-registry.ts'

/** The picture of an entry of the market: its own, if that comes by a safe road, else one of ours. */
export function resolveExtensionIconUrl(slug: string, address = ''): string | undefined {
  return safeAddress(address) ?? iconRegistry.get(iconSlugAliases.get(slug) ?? slug) ?? iconRegistry.get(`mcp-${slug}`)
}

function safeAddress(address: string): string | undefined {
  const url = URL.parse(address)
  return url?.protocol === 'https:' && !url.username && !url.password ? url.href : undefined
}
