import { createHash, randomBytes } from 'node:crypto'

/** Every reference to a key in the vault begins with it. */
export const CREDENTIAL_REF_PREFIX = 'quillstead-secure://model-credentials/'

/** As earlier versions wrote it. */
export const LEGACY_CREDENTIAL_REF_PREFIX = 'tavel-secure://model-credentials/'

export function createCredentialRef(): string {
  return `${CREDENTIAL_REF_PREFIX}cred_${randomBytes(18).toString('base64url')}`
}

/** The same for each try of one operation, so that a repeated one finds the key that it has staged before. */
export function deterministicCredentialRef(localOwnerId: string, operationId: string): string {
  const digest = createHash('sha256').update(`model-credential:v1:${localOwnerId}:${operationId}`).digest('base64url')
  return `${CREDENTIAL_REF_PREFIX}cred_${digest.slice(0, 30)}`
}

export function currentCredentialRef(ref: string): string {
  if (!ref.startsWith(LEGACY_CREDENTIAL_REF_PREFIX)) return ref
  return CREDENTIAL_REF_PREFIX + ref.slice(LEGACY_CREDENTIAL_REF_PREFIX.length)
}
