import type { DeviceModelRoute } from '@quillstead/types/product-requests'

/** The user's connections to model providers, as the application last told the vault. */
export interface ConnectionList {
  /** All that are in use. Whatever else names a connection, it has ended. */
  connectionIds: readonly string[]
  /** To the model of new conversations. Null when no model can be used. */
  defaultRoute: (DeviceModelRoute & { context_window?: number }) | null
}

/** What the application asks of the vault, a line of JSON each. The answer's line carries the same id. */
export interface VaultRequest {
  id: number
  command: { action: string; [field: string]: unknown }
}

export type VaultReply = { id: number; value: unknown } | { id: number; error: { code: string; message: string } }
