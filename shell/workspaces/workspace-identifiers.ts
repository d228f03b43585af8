/** The ids that folders get by their paths. Whatever was bound to an id relies on it for good. */
import { createHash } from 'node:crypto'
import path from 'node:path'
import {
  LEGACY_TAVEL_RUNTIME_SCOPE_ID_DOMAIN,
  QUILLSTEAD_RUNTIME_SCOPE_ID_DOMAIN,
} from '../environment/product-storage-layout.ts'

export { DEFAULT_WORKSPACE_ID } from '@quillstead/native-device-host/workspaces/workspace-directory'

/** Names a folder within the shell, for example "workspace-" and 32 characters. */
export function stablePathId(prefix: string, directory: string): string {
  const digest = createHash('sha256').update(path.resolve(directory)).digest('base64url')
  return `${prefix}-${digest.slice(0, 32)}`
}

/** Names a folder towards the agent runtime. */
export function stableRuntimeScopeId(directory: string): string {
  return stableRuntimeScopeIdForDomain(QUILLSTEAD_RUNTIME_SCOPE_ID_DOMAIN, directory)
}

/** The same for folders that earlier releases registered without storing the id. */
export function stableLegacyRuntimeScopeId(directory: string): string {
  return stableRuntimeScopeIdForDomain(LEGACY_TAVEL_RUNTIME_SCOPE_ID_DOMAIN, directory)
}

/** A UUID of version 8: the hash decides every bit but those of version and variant. */
export function stableRuntimeScopeIdForDomain(domain: string, directory: string): string {
  const bytes = createHash('sha256').update(domain).update(path.resolve(directory)).digest().subarray(0, 16)
  bytes.writeUInt8((bytes.readUInt8(6) & 0x0f) | 0x80, 6)
  bytes.writeUInt8((bytes.readUInt8(8) & 0x3f) | 0x80, 8)
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5')
}
