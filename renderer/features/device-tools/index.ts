/** What others take of the device's tools. */
export {
  getDeviceToolProviderStatus,
  setDeviceToolProviderState,
  type DeviceTool,
  type DeviceToolProviderStatus,
} from './device-tool-providers.ts'
export { capabilityToolEntries } from './labels/capability-tools.ts'
export type { ToolCatalogLabel, ToolIconKind, ToolTone } from './labels/label-types.ts'
export {
  describeStreamEvent,
  describeToolCall,
  describeToolName,
  hasCatalogedTool,
  resolveToolCatalogLabel,
  type ToolCatalogDescriptor,
} from './labels/tool-labels.ts'
export { normalizeCatalogToolKey, parseNamespacedToolName, readableToolName } from './labels/tool-names.ts'
export { findPluginMcpTool, toolsOfPlugin, type PluginTools } from './plug-ins/plugin-tools.ts'
