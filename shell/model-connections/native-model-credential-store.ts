import type { ConnectionList } from '@quillstead/agent-device/wire/vault-messages'
import {
  invokeNativeModelCredentialHelper,
  type ModelCredentialInvocation,
} from '@quillstead/native-device-client/model-credentials'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { createCredentialRef } from './credential-refs.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import type { LegacyCredentialStore } from './model-credential-store.ts'
import type {
  LocalOwner,
  ModelCredentialMetadata,
  ModelCredentialVault,
  ResolvedCredential,
} from './model-credential-vault.ts'
import { createNativeModelCredentialMigration } from './native-model-credential-migration.ts'

export interface NativeCredentialStoreOptions {
  /** The device's program. */
  binaryPath: string
  runtimeRoot: string
  deviceId: string
  /** Where earlier versions kept keys. They move into the device before anything else happens. */
  legacyStore?: LegacyCredentialStore
  invoke?(binaryPath: string, invocation: ModelCredentialInvocation): Promise<unknown>
  now?: () => number
}

export interface NativeModelCredentialStore extends ModelCredentialVault {
  /** Tells the device what is connected, also while it doesn't run. */
  keepConnections(list: ConnectionList): Promise<void>
}

/** The keys in the vault of the agent's device, whose one local owner is the device itself. */
export function createNativeModelCredentialStore({
  binaryPath,
  runtimeRoot,
  deviceId,
  legacyStore,
  invoke = invokeNativeModelCredentialHelper,
  now = Date.now,
}: NativeCredentialStoreOptions): NativeModelCredentialStore {
  const localOwnerId = `device-${deviceId}`
  const ask = (action: string, fields: object = {}) =>
    invoke(binaryPath, { runtimeRoot, deviceId, command: { action, ...fields } })
  const migration = createNativeModelCredentialMigration({
    legacyStore: legacyStore && {
      migrateToNative: (device) => legacyStore.migrateToNative({ localOwnerId, ...device }),
      revoke: ({ credentialRef }) => legacyStore.revoke({ localOwnerId, credentialRef }),
    },
    importCredential: (credential) => ask('importLegacy', credential),
    checkImport: async (credential) => (await ask('importStatus', credential)) === true,
    now,
  })
  let preparation: Promise<void> | undefined

  function prepare(): Promise<void> {
    preparation ??= prepareOnce().catch((error: unknown) => {
      preparation = undefined
      throw error
    })
    return preparation
  }

  async function prepareOnce(): Promise<void> {
    await ask('prepare')
    await legacyStore?.prepare()
    await migration.refresh()
  }

  /** Sends an action to the device, once it may pass. */
  async function forward<Request extends LocalOwner & { credentialRef?: string }>(
    action: keyof ModelCredentialVault,
    request: Request,
  ): Promise<unknown> {
    const { localOwnerId: owner, ...fields } = request
    if (owner !== localOwnerId) {
      throw new ModelConnectionError(
        'MODEL_CREDENTIAL_OWNER_MISMATCH',
        'Model credential belongs to another local owner',
      )
    }
    await prepare()
    const blocked = await migration.before(action, request.credentialRef)
    return blocked ?? withIsoTimes(await ask(action, fields))
  }

  const metadata: Forward = async (action, request) => (await forward(action, request)) as ModelCredentialMetadata

  return {
    prepare,
    status: (request) => metadata('status', request),
    async list(request) {
      const stored = (await forward('list', request)) as ModelCredentialMetadata[]
      return [...stored, ...migration.blocked()]
    },
    stage: ({ secretKind = 'api_key', credentialRef, ...request }) =>
      metadata('stage', { ...request, secretKind, credentialRef: credentialRef || createCredentialRef() }),
    async reserve({ secretKind = 'oauth_bundle', credentialRef, ...request }) {
      if (secretKind !== 'oauth_bundle') {
        throw new ModelConnectionError(
          'MODEL_CREDENTIAL_KIND_MISMATCH',
          'Only OAuth bundles can reserve empty credentials',
        )
      }
      return metadata('reserve', { ...request, credentialRef: credentialRef || createCredentialRef() })
    },
    activate: (request) => metadata('activate', request),
    markInvalid: (request) => metadata('markInvalid', request),
    revoke: (request) => metadata('revoke', request),
    updateOAuth: ({ bundle, ...request }) => metadata('updateOAuth', { ...request, bundle: JSON.stringify(bundle) }),
    async resolve(request) {
      const { expiresAtMs, ...resolved } = (await forward('resolve', request)) as JsonObject
      const expiresAt = isoTime(expiresAtMs)
      // The reply holds the key, so nothing of it is quoted.
      if (!expiresAt) throw invalidReply()
      return { ...resolved, expiresAt } as ResolvedCredential
    },
    reportResult: async (request) => (await forward('reportResult', request)) as { reported: boolean },
    async keepConnections(list) {
      await prepare()
      await ask('keepConnections', { list })
    },
  }
}

type Forward = <Request extends LocalOwner>(
  action: keyof ModelCredentialVault,
  request: Request,
) => Promise<ModelCredentialMetadata>

/** The device counts milliseconds. */
function withIsoTimes(reply: unknown): unknown {
  if (Array.isArray(reply)) return reply.map(withIsoTimes)
  if (!isJsonObject(reply)) throw invalidReply()
  if (!('credentialRef' in reply)) return reply
  const { createdAtMs, updatedAtMs, revokedAtMs, ...told } = reply
  return {
    ...told,
    createdAt: isoTime(createdAtMs),
    updatedAt: isoTime(updatedAtMs),
    revokedAt: typeof revokedAtMs === 'number' ? isoTime(revokedAtMs) : null,
  }
}

/** Empty when the device gives none. */
function isoTime(milliseconds: unknown): string {
  const time = new Date(typeof milliseconds === 'number' ? milliseconds : Number.NaN)
  return milliseconds === 0 || Number.isNaN(time.getTime()) ? '' : time.toISOString()
}

function invalidReply(): Error {
  return new Error('Native model credential response is invalid')
}
