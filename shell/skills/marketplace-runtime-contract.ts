/*
 * Adapts the capabilities a gateway reports to the manifest that the marketplace contract package
 * judges. One function returns the verdict and the other throws when it is negative; both go
 * through the same conversion, so they can't read a gateway differently.
 */
import {
  assertMarketplaceRuntimeCompatibility,
  type MarketplaceCompatibility,
  type MarketplaceCompatibilityOptions,
  type MarketplaceManifest,
  marketplaceRuntimeCompatibility,
} from '@quillstead/marketplace-contracts/marketplace-contract'
import { normalizeObject, text } from '../environment/shared-helpers.ts'

export {
  MARKETPLACE_AUTHORING_CAPABILITIES,
  MARKETPLACE_CONTRACT_VERSION,
  MARKETPLACE_RUNTIME_CAPABILITIES,
  MarketplaceContractError,
} from '@quillstead/marketplace-contracts/marketplace-contract'

/** Whether an agent's gateway can do what the marketplace needs. Ordinary conversations never ask. */
export function marketplaceGatewayCompatibility(
  capabilities: unknown,
  options?: MarketplaceCompatibilityOptions,
): MarketplaceCompatibility {
  return marketplaceRuntimeCompatibility(marketplaceManifestFromGatewayCapabilities(capabilities), options)
}

export function assertMarketplaceGatewayCompatibility(
  capabilities: unknown,
  options?: MarketplaceCompatibilityOptions,
): void {
  assertMarketplaceRuntimeCompatibility(marketplaceManifestFromGatewayCapabilities(capabilities), options)
}

/** Gateways write these names in one way, and the shell's own manifest in the other. */
export function marketplaceManifestFromGatewayCapabilities(capabilities: unknown): MarketplaceManifest {
  const told = normalizeObject(capabilities)
  // The first value that is an array wins, and the two are never merged. A gateway with
  // `marketplaceCapabilities: 'all'` and a proper list under the other spelling is judged by that
  // list; with no list at all it counts as having no capabilities.
  const lists = [told.marketplaceCapabilities, told.marketplace_capabilities]
  return {
    marketplaceContractVersion: text(told.marketplaceContractVersion) || text(told.marketplace_contract_version),
    marketplaceCapabilities: lists.find((list) => Array.isArray(list)) ?? [],
  }
}
