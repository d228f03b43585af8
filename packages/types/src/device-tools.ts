/** What lets the agent use something of this computer, each by a component of its own. */
export type DeviceTool = 'computer_use' | 'browser_use'

/** What the pages read of a component's state. Flags that are absent say nothing. */
export interface DeviceToolProviderStatus {
  /** False: it can't run on this device. */
  supported?: boolean
  installed?: boolean
  provisioned?: boolean
  enabled?: boolean
  compatible?: boolean
  activation_pending?: boolean
  /** A decimal text; who changes the state says which one they have seen. */
  configuration_revision?: string
  permission_ready?: boolean
  operation_ok?: boolean
  authorization_status_available?: boolean
  protocol_ready?: boolean
  host_identity_ready?: boolean
  /** Why it can't be used. */
  error?: string | null
  current_version?: string | null
  latest_version?: string | null
  latest_tag?: string | null
  checked_latest?: boolean
  update_available?: boolean
  blocked_update_required?: boolean
  update_check_error?: string | null
  /** Platform and architecture, joined by a hyphen. */
  native_target?: string | null
  native_material?: NativeMaterial | null
}

/** Which published component is installed. */
export interface NativeMaterial {
  readonly component_id: string
  readonly version: string
  readonly archive_sha256: string
}
