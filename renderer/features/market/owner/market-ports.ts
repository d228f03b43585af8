import type { McpServerRecord, PluginIntegrationSnapshot, SkillMarketDetail } from '../../plugins/index.ts'
import type { SkillImportOperation } from '../service/skill-import-operation.ts'

/** What a market may offer besides. Screens leave out what needs one that isn't there; the desktop has none of them. */

/** The skills of the account, on all of its devices. */
export interface SkillLibraryPort {
  list(signal: AbortSignal): Promise<readonly AccountLibrarySkill[]>
  inspect(skill: AccountLibrarySkill, signal: AbortSignal): Promise<SkillMarketDetail>
  readResource(skill: AccountLibrarySkill, path: string, signal: AbortSignal): Promise<Uint8Array>
  setAvailability(
    skill: AccountLibrarySkill,
    availability: { readonly saved: boolean; readonly installed: boolean; readonly enabled: boolean },
    signal: AbortSignal,
  ): Promise<void>
}

export interface AccountLibrarySkill {
  readonly skillId: string
  readonly skillVersionId: string
  /** Counts the changes of availability. */
  readonly pointerVersion: string
  readonly installed: boolean
  readonly enabled: boolean
}

/** Brings archives of the user into the skills of the account. */
export interface SkillArchiveUploadPort {
  /** Undefined when the user chose none. What was picked has to be released. */
  pick(signal: AbortSignal): Promise<SkillArchiveSelection | undefined>
  release(selection: SkillArchiveSelection): void
  upload(selection: SkillArchiveSelection, commandId: string, signal: AbortSignal): Promise<UploadedSkillOperation>
  /** Undefined when the service never got the command. */
  observe(commandId: string, signal: AbortSignal): Promise<UploadedSkillOperation | undefined>
  resume(commandId: string, signal: AbortSignal): Promise<UploadedSkillOperation>
  /** The newest first. */
  list(
    cursor: string | undefined,
    signal: AbortSignal,
  ): Promise<{ readonly operations: readonly UploadedSkillOperation[]; readonly cursor?: string }>
  newCommandId(): string
}

export interface SkillArchiveSelection {
  readonly displayName: string
  readonly sha256: string
}

export type UploadedSkillOperation = SkillImportOperation & { readonly archiveSha256: string }

/** Whether one agent of the account may use a skill. */
export interface SkillAgentAccessPort {
  read(skill: AgentSkill, signal: AbortSignal): Promise<boolean>
  enable(skill: AgentSkill, signal: AbortSignal): Promise<void>
  disable(skill: AgentSkill, signal: AbortSignal): Promise<void>
}

export type AgentSkill = Pick<AccountLibrarySkill, 'skillId' | 'skillVersionId'>

/** Which tools of a server one agent of the account may use. */
export interface McpAgentAccessPort {
  read(server: McpServerRecord, signal: AbortSignal): Promise<McpAgentAccessRecord>
  save(record: McpAgentAccessRecord, toolNames: readonly string[], signal: AbortSignal): Promise<McpAgentAccessRecord>
  setToolEnabled?(
    record: McpAgentAccessRecord,
    toolName: string,
    enabled: boolean,
    signal: AbortSignal,
  ): Promise<McpAgentAccessRecord>
}

export interface McpAgentAccessRecord {
  readonly enabled: boolean
  /** The server and its tools are still those that the user chose from. */
  readonly current: boolean
  /** The server is on and connected on the device. */
  readonly canEnable: boolean
  readonly tools: ReadonlyArray<{
    readonly name: string
    readonly description: string
    readonly selected: boolean
    /** The device allows it to any agent. */
    readonly hostEnabled: boolean
  }>
}

/** Plug-ins on another device of the user. */
export interface PluginDeviceManagementPort {
  supports(pluginId: string, connectionId: string): boolean
  read(pluginId: string, connectionId: string, signal: AbortSignal): Promise<PluginDeviceStatus>
  install(status: PluginDeviceStatus, signal: AbortSignal): Promise<PluginDeviceStatus>
  setEnabled(status: PluginDeviceStatus, enabled: boolean, signal: AbortSignal): Promise<PluginDeviceStatus>
}

export interface PluginDeviceStatus {
  readonly installed?: boolean
  readonly enabled?: boolean
  readonly version?: string
  /** Accepted, but the device hasn't followed yet. */
  readonly activationPending: boolean
  readonly canInstall: boolean
  readonly canUpdate: boolean
  readonly canEnable: boolean
  readonly canDisable: boolean
}

/** Connects plug-ins to accounts of the user. */
export interface IntegrationConnectionsPort {
  read(target: IntegrationTarget, signal: AbortSignal): Promise<PluginIntegrationSnapshot>
  connect(
    target: IntegrationTarget,
    command: { readonly clientCommandId: string; readonly existingAccountId?: string },
    signal: AbortSignal,
  ): Promise<PluginIntegrationSnapshot>
  disable(target: IntegrationTarget, commandId: string, signal: AbortSignal): Promise<PluginIntegrationSnapshot>
  newCommandId(): string
}

export interface IntegrationTarget {
  readonly pluginId: string
  readonly connectionId: string
}
