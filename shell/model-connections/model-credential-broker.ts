/** Lets the agent's device ask for keys over a private endpoint: only for those that it was granted. */
import { randomBytes } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { createServer as createNetServer } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { isSameToken } from '@quillstead/agent-device/wire/token'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { fileExists, normalizeObject, text } from '../environment/shared-helpers.ts'
import {
  type BrokerAddress,
  type BrokerEndpoint,
  codeOf,
  logDegradedCleanup,
  openBrokerEndpoint,
} from './broker-endpoint.ts'
import { type CredentialGrant, type CredentialGrantRequest, grantsFrom, unauthorized } from './broker-grants.ts'
import { BROKER_METHODS, type BrokerVault } from './broker-methods.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import type { LocalOwner, ModelCredentialVault, OwnedCredential } from './model-credential-vault.ts'

/** Only the keys of the configured owner are handed out. Whoever grants for another one is refused. */
export interface ModelCredentialBroker {
  /**
   * Calls share one endpoint and get the same address until the broker is stopped. After a failed
   * opening the next call tries again.
   */
  start(): Promise<BrokerAddress>
  /** Writes the file that tells the device how to ask. Starts the broker. */
  configureOwner(localOwnerId: string): Promise<ConfiguredOwner>
  /** Takes the place of what was granted for this key before. */
  authorizeCredential(grant: LocalOwner & CredentialGrantRequest): Promise<{ authorized: true }>
  /**
   * Answers false when there was no entry for the key. The entry goes entirely, so the device can
   * no longer ask for its status either.
   */
  deauthorizeCredential(request: OwnedCredential): Promise<{ deauthorized: boolean }>
  /** Takes the place of everything that was granted. */
  replaceCredentialGrants(
    request: LocalOwner & { grants: readonly CredentialGrantRequest[] },
  ): Promise<{ synchronized: true; count: number }>
  /**
   * Withdraws the grant and its file but leaves the endpoint open, so another owner can be
   * configured on the same address.
   */
  clearOwner(): Promise<{ cleared: boolean; localOwnerId: string }>
  /**
   * Clears the owner, then closes the endpoint. The broker can be started again afterwards.
   */
  stop(): Promise<void>
}

export interface ConfiguredOwner extends LocalOwner {
  runtimeId: string
  bootstrapPath: string
}

export interface ModelCredentialBrokerOptions {
  /**
   * Without a list a new owner begins with no known keys, and even their status is refused until
   * they are granted.
   */
  credentialStore: BrokerVault & Partial<Pick<ModelCredentialVault, 'list'>>
  /** Of the device, which finds the file there. */
  runtimeRoot: string
  logger?: Pick<Console, 'debug' | 'info'>
  /** Held to between 5 minutes and 24 hours. */
  capabilityTtlMs?: number | null
  now?: () => number
  unixSocketTempRoot?: string
  createServer?: typeof createNetServer
}

/** What the device has to show, and what it may have then. */
interface ActiveGrant extends ConfiguredOwner {
  capability: string
  expiresAtMs: number
  /**
   * Keyed by credential reference. The broker methods receive this same map, so what they change
   * in it holds for later requests.
   */
  credentials: Map<string, CredentialGrant>
  /**
   * Kept per grant, so a newly issued one starts with no used ids.
   */
  usedRequestIds: Set<string>
}

const MINUTE_MS = 60_000
const MIN_CAPABILITY_MS = 5 * MINUTE_MS
const MAX_CAPABILITY_MS = 24 * 60 * MINUTE_MS
/**
 * Bounds the memory that one long-lived grant can take up: the latest 8192 ids are remembered.
 */
const MAX_REQUEST_IDS = 8192

export function createModelCredentialBroker({
  credentialStore,
  runtimeRoot,
  logger = console,
  capabilityTtlMs = MAX_CAPABILITY_MS / 2,
  now = Date.now,
  unixSocketTempRoot = tmpdir(),
  createServer = createNetServer,
}: ModelCredentialBrokerOptions): ModelCredentialBroker {
  if (!credentialStore) throw new TypeError('model credential broker requires credential store')
  if (typeof createServer !== 'function') throw new TypeError('model credential broker requires a server factory')
  const folder = path.resolve(runtimeRoot, 'credential-broker')
  // Configuring and clearing both wait for files while they change the active grant. Taking turns
  // keeps one from replacing or deleting what the other is still working on.
  const takeTurn = createTurns()
  // Holds the promise, not the finished endpoint, so calls that arrive during the opening join it
  // instead of opening a second one.
  let endpoint: Promise<BrokerEndpoint> | undefined
  // At most one owner is active. A grant is replaced as a whole, never refilled for another owner,
  // and requests rely on that identity to notice a change.
  let active: ActiveGrant | undefined

  return {
    async start() {
      return (await openEndpoint()).address
    },

    async configureOwner(localOwnerId) {
      try {
        return await takeTurn(() => configure(text(localOwnerId)))
      } catch (error) {
        // Only the code goes to the log; the caller still gets the full error.
        const code = codeOf(error, 'CREDENTIAL_BROKER_OWNER_CONFIG_FAILED')
        logger.debug('[model-credential-broker] owner configuration failed', { code })
        throw error
      }
    },

    async authorizeCredential({ localOwnerId, ...request }) {
      const { credentials } = grantOf(localOwnerId)
      // Requests without the needed ids yield no entry, so an empty result means that this one was
      // incomplete.
      const [granted] = grantsFrom([request])
      if (!granted) throw new Error('credential broker grant requires credential and connection ids')
      credentials.set(...granted)
      return { authorized: true }
    },
    async deauthorizeCredential({ localOwnerId, credentialRef }) {
      return { deauthorized: grantOf(localOwnerId).credentials.delete(text(credentialRef)) }
    },
    async replaceCredentialGrants({ localOwnerId, grants }) {
      const credentials = grantsFrom(grants)
      // The whole map is exchanged, so a key that the new list leaves out loses everything,
      // including the status entry it had from the vault. The count is that of keys, which may be
      // lower than that of the requests.
      grantOf(localOwnerId).credentials = credentials
      return { synchronized: true, count: credentials.size }
    },

    clearOwner: () => takeTurn(clear),
    async stop() {
      // The owner goes first, so requests that arrive while the endpoint is closing are already
      // refused.
      await takeTurn(clear)
      const opening = endpoint
      // Forgotten before the waiting below, so a start during the closing opens a new endpoint
      // rather than getting the one that is going away.
      endpoint = undefined
      // An opening that failed leaves nothing to close. It is logged and does not make the stop
      // fail.
      const open = await opening?.catch((error: unknown) => {
        logDegradedCleanup(logger, 'pending_start_during_stop', error)
      })
      if (!open) return
      await open.close()
      logger.info('[model-credential-broker] stopped')
    },
  }

  function openEndpoint(): Promise<BrokerEndpoint> {
    endpoint ??= openBrokerEndpoint({ createServer, answer, temporaryRoot: unixSocketTempRoot, logger }).catch(
      (error: unknown) => {
        // A rejected promise left here would be handed to every later start.
        endpoint = undefined
        throw error
      },
    )
    return endpoint
  }

  async function configure(localOwnerId: string): Promise<ConfiguredOwner> {
    if (!localOwnerId) throw new Error('model credential broker requires local owner')
    const { address } = await openEndpoint()
    // A grant with a minute or less to go counts as used up, so the device is not given a file
    // that expires while it starts. With an expiry at 12:00:00, a call at 11:59:00 already renews.
    const isUsable = active?.localOwnerId === localOwnerId && active.expiresAtMs > now() + MINUTE_MS
    if (!active || !isUsable || !(await fileExists(active.bootstrapPath))) {
      const former = active
      // The former grant and its file stay in place until the new ones exist, so a failure here
      // changes nothing. The new grant knows only what the vault lists: whatever was authorized
      // for connections must be authorized again.
      active = await issueGrant(localOwnerId, address)
      if (former) await rm(former.bootstrapPath, { force: true })
    }
    const { runtimeId, bootstrapPath } = active
    return { localOwnerId, runtimeId, bootstrapPath }
  }

  async function issueGrant(localOwnerId: string, address: BrokerAddress): Promise<ActiveGrant> {
    // Before there is a file: it would stay when this fails.
    const stored = (await credentialStore.list?.({ localOwnerId })) ?? []
    // Names the file and must be repeated in each request. As it is random, a new grant never
    // shares its file with the former one.
    const runtimeId = `control-plane-${randomBytes(10).toString('base64url')}`
    const capability = randomBytes(32).toString('base64url')
    // Null counts as 0 and so becomes 5 minutes, while leaving the option out gives 12 hours. A
    // wish for 48 hours ends at 24.
    const lifetime = Math.min(Math.max(capabilityTtlMs ?? 0, MIN_CAPABILITY_MS), MAX_CAPABILITY_MS)
    const expiresAtMs = now() + lifetime
    const bootstrapPath = path.join(folder, `${runtimeId}.json`)
    const bootstrap = {
      schema_version: 1,
      ...('pipePath' in address ? { pipe_path: address.pipePath } : { socket_path: address.socketPath }),
      capability,
      owner_id: localOwnerId,
      runtime_id: runtimeId,
      expires_at: new Date(expiresAtMs).toISOString(),
    }
    // The mode applies when the folder is created; one that exists keeps its own.
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await replaceFile(bootstrapPath, `${JSON.stringify(bootstrap, null, 2)}\n`, { mode: 0o600 })
    // Their status may be asked for. Everything else is granted for a connection.
    const credentials = stored.map(({ credentialRef, generation }): [string, CredentialGrant] => [
      credentialRef,
      { connectionIds: new Set(), purposes: new Set(), generation },
    ])
    return {
      localOwnerId,
      runtimeId,
      bootstrapPath,
      capability,
      expiresAtMs,
      credentials: new Map(credentials),
      usedRequestIds: new Set(),
    }
  }

  async function clear(): Promise<{ cleared: boolean; localOwnerId: string }> {
    const former = active
    // Unset before the file is removed, so requests are refused from this moment, even if the
    // removal is slow or fails.
    active = undefined
    if (former) await rm(former.bootstrapPath, { force: true })
    return { cleared: former !== undefined, localOwnerId: former?.localOwnerId ?? '' }
  }

  // Gate for whoever changes grants: it throws when nobody is configured or when the name is that
  // of another owner.
  function grantOf(localOwnerId: string): ActiveGrant {
    if (active && active.localOwnerId === text(localOwnerId)) return active
    throw new Error('model credential broker owner is not active')
  }

  // Handles one parsed message from the endpoint. The order matters: only an authorized request
  // may spend an id, so strangers cannot fill the set, and the id is spent before the method is
  // looked up or run.
  async function answer(message: unknown): Promise<unknown> {
    const request = normalizeObject(message)
    const grant = authorizedGrant(request)
    useRequestId(grant, text(request.request_id))
    const method = BROKER_METHODS.get(request.method)
    if (!method) {
      throw new ModelConnectionError('CREDENTIAL_BROKER_METHOD_NOT_FOUND', 'credential broker method is unsupported')
    }
    const { localOwnerId, credentials } = grant
    // The method sees the owner of the grant, not one named in the parameters, so a request cannot
    // reach into another owner's keys.
    const result = await method({ localOwnerId, credentials, credentialStore }, normalizeObject(request.params))
    // The owner may have signed out meanwhile.
    if (active !== grant) throw unauthorized()
    return result
  }

  // Each failed check ends in the same error, which does not tell the caller which part was wrong.
  // The comparisons are strict, and at the very millisecond of the expiry the capability is
  // refused.
  function authorizedGrant(request: Record<string, unknown>): ActiveGrant {
    const isAuthorized =
      active &&
      request.schema_version === 1 &&
      request.runtime_id === active.runtimeId &&
      request.owner_id === active.localOwnerId &&
      isSameToken(request.capability, active.capability) &&
      now() < active.expiresAtMs
    if (!active || !isAuthorized) throw unauthorized()
    // Returns the object itself, because the caller compares it with the active one after the
    // method has run.
    return active
  }
}

/** Each request counts once, whatever comes of it: nobody can repeat one that they have overheard. */
function useRequestId({ usedRequestIds }: ActiveGrant, requestId: string): void {
  if (!requestId || usedRequestIds.has(requestId)) {
    throw new ModelConnectionError('CREDENTIAL_BROKER_REPLAY_REJECTED', 'credential broker request nonce rejected')
  }
  usedRequestIds.add(requestId)
  // A set iterates in the order of insertion, so the first entry is the oldest. The 8193rd id
  // pushes out the first, and the size stays at 8192.
  const [oldest] = usedRequestIds
  if (usedRequestIds.size > MAX_REQUEST_IDS && oldest !== undefined) usedRequestIds.delete(oldest)
}
