import { createHmac, randomBytes } from 'node:crypto'
import { isJsonObject } from '@quillstead/types/json-object'
import { normalizeObject, nowIso, text } from '../environment/shared-helpers.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import { decryptFromStorage, encryptForStorage, type StoreCryptography } from './stored-ciphertext.ts'

/**
 * Gives the signed-in user an id for what is stored on this computer. It is always the same here, another one on every
 * other computer, and doesn't tell who they are.
 */
export interface DesktopLocalOwnerService {
  /** Asks the product's cloud service whose token it is. */
  validateRuntimePrincipal(request: PrincipalRequest): Promise<RuntimePrincipal>
  /** The last one to finish is the current owner. A failure leaves the one before. */
  establish(request: PrincipalRequest): Promise<DesktopLocalOwner>
  requireCurrentOwner(): DesktopLocalOwner
  clear(): void
}

export interface PrincipalRequest {
  runtimeToken: string
  apiOrigin: string
}

export interface RuntimePrincipal {
  principalId: string
  principalType: string
  /** As the service gave it. */
  runtimeTokenExpiresAt: unknown
}

export interface DesktopLocalOwner extends Omit<RuntimePrincipal, 'principalId'> {
  localOwnerId: string
  establishedAt: string
}

export interface DesktopLocalOwnerOptions extends StoreCryptography {
  readAppLocalKv(key: string): Promise<unknown>
  writeAppLocalKv(key: string, value: unknown): Promise<unknown>
  fetchFn?: typeof fetch
}

const OWNER_KEY = 'model-connections.local-owner-hmac-key'

export function createDesktopLocalOwnerService({
  readAppLocalKv,
  writeAppLocalKv,
  fetchFn = fetch,
  ...cryptography
}: DesktopLocalOwnerOptions): DesktopLocalOwnerService {
  if (!readAppLocalKv || !writeAppLocalKv) {
    throw new TypeError('desktop local owner service requires local KV access')
  }
  if (!cryptography.encryptString || !cryptography.decryptString) {
    throw new TypeError('desktop local owner service requires secure cryptography')
  }
  if (typeof fetchFn !== 'function') throw new TypeError('desktop local owner service requires fetch')
  let current: DesktopLocalOwner | null = null
  let loadingKey: Promise<Buffer> | undefined

  return {
    validateRuntimePrincipal,
    async establish(request) {
      const { principalId, ...principal } = await validateRuntimePrincipal(request)
      loadingKey ??= loadKey()
      const hmac = createHmac('sha256', await loadingKey).update(`quillstead-local-owner:v1:${principalId}`)
      const localOwnerId = `owner_${hmac.digest('base64url').slice(0, 32)}`
      current = { localOwnerId, ...principal, establishedAt: nowIso() }
      return { ...current }
    },
    requireCurrentOwner() {
      if (current) return { ...current }
      throw new ModelConnectionError('QUILLSTEAD_LOCAL_OWNER_REQUIRED', 'No validated desktop local owner is active')
    },
    clear() {
      current = null
    },
  }

  async function validateRuntimePrincipal({ runtimeToken, apiOrigin }: PrincipalRequest): Promise<RuntimePrincipal> {
    const token = text(runtimeToken)
    if (!token) throw new Error('Quillstead LLM runtime token is required')
    const response = await fetchFn(`${httpOrigin(apiOrigin)}/api/v1/llm-proxy/v1/auth-check`, {
      headers: { Accept: 'application/json', Authorization: `Bearer ${token}` },
      cache: 'no-store',
    })
    if (!response.ok) throw new Error(`Quillstead runtime principal validation failed: HTTP ${response.status}`)
    const reply = normalizeObject(await response.json())
    const principalId = text(reply.user)
    if (reply.authenticated !== true || !principalId) {
      throw new Error('Quillstead runtime principal validation returned no user')
    }
    return {
      principalId,
      principalType: text(reply.principal_type),
      runtimeTokenExpiresAt: reply.runtime_token_expires_at ?? null,
    }
  }

  /** Belongs to this installation, and is made for its first owner. */
  async function loadKey(): Promise<Buffer> {
    const stored = await readAppLocalKv(OWNER_KEY)
    if (isJsonObject(stored) && typeof stored.encryptedValue === 'string' && stored.encryptedValue) {
      return Buffer.from(decryptFromStorage(stored.encryptedValue, cryptography), 'base64')
    }
    const key = randomBytes(32)
    const encryptedValue = encryptForStorage(key.toString('base64'), cryptography)
    await writeAppLocalKv(OWNER_KEY, { schemaVersion: 1, encryptedValue, createdAt: nowIso() })
    return key
  }
}

function httpOrigin(apiOrigin: string): string {
  const origin = withoutSlashes(text(apiOrigin))
  if (!origin) throw new Error('Quillstead API origin is required')
  const { protocol, href } = new URL(origin)
  if (protocol !== 'http:' && protocol !== 'https:') throw new Error('Quillstead API origin must use HTTP(S)')
  return withoutSlashes(href)
}

function withoutSlashes(url: string): string {
  return url.replace(/\/+$/, '')
}
