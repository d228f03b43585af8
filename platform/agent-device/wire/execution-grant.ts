/** One command that the control plane lets the device carry out. */
export interface GrantedCommand {
  tenantId: string
  principalId: string
  deviceId: string
  /** The method of the agent protocol. */
  method: string
  commandId: string
  /** Of the encoded command with an empty grant field, in lower-case hexadecimal digits. */
  commandSha256: string
}

export const SIGNATURE_BYTES = 64

/** What the control plane signs and the device verifies. A grant is the signature, followed by the id of its key. */
export function grantStatement(command: GrantedCommand): string {
  const { tenantId, principalId, deviceId, method, commandId, commandSha256 } = command
  return ['quillstead.execution-grant.v1', tenantId, principalId, deviceId, method, commandId, commandSha256].join('\n')
}
