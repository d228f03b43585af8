/** What others take of the plug-ins on this device. */
export {
  isDeviceCapabilityEnabled,
  refreshDeviceCapabilityContributions,
  useDeviceCapabilityContributions,
  type DeviceCapabilityContribution,
} from './device-capabilities.ts'
export type { McpServerRecord } from './mcp/mcp-records.ts'
export type {
  CapabilityOperation,
  PluginConnectionMode,
  PluginIntegrationSnapshot,
  PluginState,
  SkillMarketDetail,
  SkillMarketItem,
} from './records.ts'
