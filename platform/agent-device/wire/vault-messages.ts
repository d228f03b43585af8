/** What the application asks of the vault, a line of JSON each. The answer's line carries the same id. */
export interface VaultRequest {
  id: number
  command: { action: string; [field: string]: unknown }
}

export type VaultReply = { id: number; value: unknown } | { id: number; error: { code: string; message: string } }
