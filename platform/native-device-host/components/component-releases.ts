/** What every source of components is told about this installation. */
export interface ComponentSourceOptions {
  resourcePath: (...segments: string[]) => string
  applicationVersion: string
  installationId: () => Promise<string>
  fetch: typeof fetch
  allowDevelopmentOrigins: boolean
  /** Empty when packaged: then only the built-in keys count. */
  developmentTrustStorePath: string
}

export interface ComponentRelease {
  componentId: string
  version: string
}

export interface ComponentReleaseSource {
  /** The releases that a device process needs for these providers. */
  runtimeBootstrap(
    providerIds: readonly string[],
    product: { productId: string; mcpComponents: readonly ComponentRelease[] },
  ): Promise<readonly ComponentRelease[]>
}

/** Servers of the market that are delivered as components. */
export const MARKET_MCP_COMPONENTS: readonly ComponentRelease[] = Object.freeze([])

export function createComponentReleaseSource(
  _options: ComponentSourceOptions & { stateRoot: string },
): ComponentReleaseSource {
  return { runtimeBootstrap: async () => [] }
}
