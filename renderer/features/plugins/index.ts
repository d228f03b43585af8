/** What others take of the plug-ins on this device. */
export { getCanvasWriterStatus, installCanvasWriterCompanion } from './canvas-writer.ts'
export {
  isDeviceCapabilityEnabled,
  refreshDeviceCapabilityContributions,
  useDeviceCapabilityContributions,
  type DeviceCapabilityContribution,
} from './device-capabilities.ts'
export type { McpClient } from './mcp/mcp-client.ts'
export type { McpServerConfig } from './mcp/mcp-create-request.ts'
export type {
  ConnectionTestResult,
  McpManagementSnapshot,
  McpServerRecord,
  McpTool,
  McpToolAccessChange,
  RequiredEnvironment,
} from './mcp/mcp-records.ts'
export type { McpWatcher } from './mcp/mcp-watch.ts'
export type { PluginManager } from './plugin-manager.ts'
export { applyPluginIntegrationStatus, derivePluginState } from './plugin-state.ts'
export { localizePluginCatalogEntry } from './plugin-texts.ts'
export type {
  CapabilityOperation,
  PluginConnectionMode,
  PluginIntegrationSnapshot,
  PluginState,
  SkillMarketDetail,
  SkillMarketFile,
  SkillMarketItem,
} from './records.ts'
export {
  createOwnedPluginManager,
  pluginManager,
  runtimeSkillCatalog,
  runtimeSkillLibrary,
  skillChanges,
  skillPreviewClient,
} from './runtime.ts'
export { describeSkillFailure } from './skills/skill-failure.ts'
export type { RuntimeLibrarySkill } from './skills/runtime-library-skill.ts'
export type { ImportedSkill, RuntimeSkillCatalog, SkillArchiveImport } from './skills/runtime-skill-catalog.ts'
export type { RuntimeSkillLibrary } from './skills/runtime-skill-library.ts'
export { isOutdatedPreview } from './skills/skill-preview.ts'
export type { SkillPreviewClient, SkillPreviewCommitResult, SkillPreviewInspection } from './skills/skill-preview.ts'
export type { SkillPreviewRecord } from './skills/skill-preview-record.ts'
