/** What an agent's gateway has to offer before anything from the marketplace runs on it, or is made with it. */

export const MARKETPLACE_CONTRACT_VERSION = '1'

/**
 * "as const" keeps the order and the literal names; missing capabilities are reported in this
 * order.
 */
export const MARKETPLACE_RUNTIME_CAPABILITIES = ['skill.install', 'skill.activate', 'tool-server.connect'] as const
export const MARKETPLACE_AUTHORING_CAPABILITIES = ['skill.preview', 'skill.package'] as const

export interface MarketplaceManifest {
  readonly marketplaceContractVersion: string
  /**
   * Entries may be of any type. They are only searched for the needed names, so unknown ones do no
   * harm to compatibility.
   */
  readonly marketplaceCapabilities: readonly unknown[]
}

export interface MarketplaceCompatibilityOptions {
  /** Making something for the marketplace takes more than using it. */
  readonly authoring?: boolean
}

export interface MarketplaceCompatibility {
  readonly compatible: boolean
  readonly hasSameVersion: boolean
  /**
   * Filled even when the version differs, so that one check reports both reasons.
   */
  readonly missingCapabilities: readonly string[]
}

/**
 * Carries the whole result of the check, so a handler can read what is missing without parsing the
 * message.
 */
export class MarketplaceContractError extends Error {
  override readonly name = 'MarketplaceContractError'
  readonly code = 'MARKETPLACE_CONTRACT_UNMET'
  readonly compatibility: MarketplaceCompatibility

  constructor(compatibility: MarketplaceCompatibility) {
    const { hasSameVersion, missingCapabilities: missing } = compatibility
    const lacks = missing.length > 0 ? `it lacks ${missing.join(', ')}` : ''
    const differs = hasSameVersion ? '' : `it has another version than ${MARKETPLACE_CONTRACT_VERSION}`
    // Drops the reason that doesn't apply. With another version and no "skill.package", the
    // message ends in "it has another version than 1, and it lacks skill.package".
    const reasons = [differs, lacks].filter(Boolean).join(', and ')
    super(`The gateway doesn’t meet the contract of the marketplace: ${reasons}`)
    this.compatibility = compatibility
  }
}

export function marketplaceRuntimeCompatibility(
  { marketplaceContractVersion, marketplaceCapabilities }: MarketplaceManifest,
  { authoring = false }: MarketplaceCompatibilityOptions = {},
): MarketplaceCompatibility {
  // Authoring adds to the runtime capabilities instead of replacing them: five are needed with it,
  // three without.
  const needed = [...MARKETPLACE_RUNTIME_CAPABILITIES, ...(authoring ? MARKETPLACE_AUTHORING_CAPABILITIES : [])]
  const missingCapabilities = needed.filter((capability) => !marketplaceCapabilities.includes(capability))
  // Versions are compared as exact strings; a higher one isn't taken as compatible.
  const hasSameVersion = marketplaceContractVersion === MARKETPLACE_CONTRACT_VERSION
  return { compatible: hasSameVersion && missingCapabilities.length === 0, hasSameVersion, missingCapabilities }
}

export function assertMarketplaceRuntimeCompatibility(
  manifest: MarketplaceManifest,
  options?: MarketplaceCompatibilityOptions,
): void {
  // Throws for either reason; callers that want to decide for themselves use
  // marketplaceRuntimeCompatibility.
  const compatibility = marketplaceRuntimeCompatibility(manifest, options)
  if (!compatibility.compatible) throw new MarketplaceContractError(compatibility)
}
