/*
 * Turns the channel records of the control client into items for the page, and the page's wishes
 * into calls on that client. Work on a platform starts at `look`, which reads the catalog and
 * finds the provider in it; connecting an account and QR logins also pass `requireProvider`, which
 * refuses a provider that can't serve them. Pausing, resuming, revoking, marking and moving an
 * account hand its id straight to the control client. Bindings differ: they are checked against
 * the catalog here, then made through the injected `createBinding`. The only state kept between
 * calls is the map of account ids for unfinished QR starts.
 */
import type { ChannelCatalog, ChannelPlacementHome, ChannelProvider } from '@quillstead/types/channel-records'
import type { ChannelControlClient } from '../records/channel-control-client.ts'
import {
  accountItem,
  accountsOf,
  bindingItem,
  configurationField,
  isAvailable,
  pairingItem,
  qrFlowItem,
  snapshotItem,
} from './channel-items.ts'
import type { DeviceChannelBinding, DeviceChannelBindingInput } from './device-channel-binding.ts'
import type {
  RemoteAccountItem,
  RemoteBindingItem,
  RemoteConnectionSnapshot,
  RemoteFormValues,
  RemotePairingItem,
  RemotePlatformSchema,
  RemoteQrFlowItem,
  RemoteSetupIdentity,
} from './page-runtime-types.ts'
import { providerCredentialPayload } from './provider-values.ts'
import { newIdentity } from './request-identity.ts'

/** The user's messaging channels as items of the page. Each operation reads the service's catalog anew. */
export interface AgentRuntimeChannelRuntime {
  loadAgentRuntimeRemoteConnectionSnapshot(): Promise<RemoteConnectionSnapshot>
  loadAgentRuntimeRemotePlatformSchema(platformId: string): Promise<RemotePlatformSchema>
  loadAgentRuntimeRemotePlatformAccounts(platformId: string): Promise<RemoteAccountItem[]>

  /** Who has written, and waits or was let in. */
  loadAgentRuntimeRemotePlatformPairings(
    platformId: string,
  ): Promise<{ pending: RemotePairingItem[]; approved: RemotePairingItem[] }>
  approveAgentRuntimeRemotePlatformPairing(platformId: string, identityId: string): Promise<void>
  /** Not possible yet. */
  revokeAgentRuntimeRemotePlatformPairing(platformId: string, userId: string): Promise<never>

  /**
   * The caller supplies the account id and the idempotency key together. Trying again with the
   * same pair names the same account under the same key.
   */
  setupAgentRuntimeRemotePlatformAccount(
    platformId: string,
    values: RemoteFormValues,
    identity: RemoteSetupIdentity,
    home: ChannelPlacementHome,
  ): Promise<RemoteAccountItem>
  pauseAgentRuntimeRemoteAccount(accountId: string): Promise<RemoteAccountItem>
  resumeAgentRuntimeRemoteAccount(accountId: string): Promise<RemoteAccountItem>
  revokeAgentRuntimeRemoteAccount(accountId: string, reason: string, key: string): Promise<RemoteAccountItem>
  markAgentRuntimeRemoteAccountCompromised(accountId: string, reason: string, key: string): Promise<RemoteAccountItem>
  /**
   * Resolves with nothing, unlike the other account commands, so the new placement has to be
   * loaded afterwards.
   */
  takeOverAgentRuntimeRemoteAccount(
    accountId: string,
    deviceId: string,
    expectedRevision: number,
    key: string,
  ): Promise<void>

  startAgentRuntimeRemotePlatformQrLogin(platformId: string, home: ChannelPlacementHome): Promise<RemoteQrFlowItem>
  pollAgentRuntimeRemotePlatformQrLogin(platformId: string, flowId: string): Promise<RemoteQrFlowItem>

  loadAgentRuntimeRemotePlatformBindings(platformId: string): Promise<RemoteBindingItem[]>
  /** Ties a chat to a conversation of this device. */
  createAgentRuntimeRemoteChannelBinding(
    request: RemoteBindingRequest,
    device: { deviceId: string; targetAgentId: string },
  ): Promise<RemoteBindingItem>
}

export interface RemoteBindingRequest {
  accountId: string
  identity: { bindingId: string }
  externalThreadRef: string
  conversationId: string
}

/** This version can't serve the platform. */
export class AgentRuntimeChannelAdapterUnavailableError extends Error {
  override readonly name = 'AgentRuntimeChannelAdapterUnavailableError'
  /**
   * Tells this refusal apart from the plain `Error` that `look` throws for an id the catalog
   * doesn't hold.
   */
  readonly code = 'AGENT_RUNTIME_CHANNEL_ADAPTER_NOT_RELEASED'
  readonly platformId: string

  constructor(platformId: string) {
    super(`Channel adapter '${platformId}' is not released in Agent Runtime`)
    this.platformId = platformId
  }
}

export interface ChannelRuntimeDependencies {
  control: Omit<ChannelControlClient, 'rotateAccountCredential' | 'createCloudBinding'>
  createBinding(input: DeviceChannelBindingInput): Promise<DeviceChannelBinding>
  /**
   * Milliseconds since 1970, as `Date.now` gives them. Only the pairing items use it.
   */
  now?: () => number
}

export function createAgentRuntimeChannelRuntime(dependencies: ChannelRuntimeDependencies): AgentRuntimeChannelRuntime {
  const { control, createBinding, now = Date.now } = dependencies
  /** Of codes that were asked for in vain, by platform: the next try is for the same account. */
  const pendingQrAccounts = new Map<string, string>()

  // Catalog and provider come from one read, so callers can match accounts, identities and
  // placements against each other without mixing two states of the service.
  async function look(platformId: string): Promise<{ catalog: ChannelCatalog; provider: ChannelProvider }> {
    const catalog = await control.loadCatalog()
    const provider = catalog.providers.find(({ id }) => id === platformId)
    if (!provider) throw new Error(`Unknown Channel platform '${platformId}'`)
    return { catalog, provider }
  }

  // Refuses in two ways: an unknown id fails in `look`, while a known provider that is unavailable
  // or fails `serves` gets the adapter error. The loading methods use `look` alone, so accounts,
  // pairings and bindings can still be read where nothing new may be connected.
  async function requireProvider(
    platformId: string,
    serves: (provider: ChannelProvider) => boolean,
  ): Promise<ChannelProvider> {
    const { provider } = await look(platformId)
    if (isAvailable(provider) && serves(provider)) return provider
    throw new AgentRuntimeChannelAdapterUnavailableError(platformId)
  }

  const hasQrLogin = ({ capabilities }: ChannelProvider) => capabilities.qr_login

  return {
    async loadAgentRuntimeRemoteConnectionSnapshot() {
      return snapshotItem(await control.loadCatalog())
    },

    async loadAgentRuntimeRemotePlatformSchema(platformId) {
      const { provider } = await look(platformId)
      const fields = provider.configuration_fields.map(configurationField)
      // Both sets of values start empty; nothing from an existing account is filled in.
      return { platform: provider.id, fields, value: {}, advancedValue: {} }
    },

    async loadAgentRuntimeRemotePlatformAccounts(platformId) {
      const { catalog, provider } = await look(platformId)
      // An account without a placement is still listed; `placementOf` then yields undefined.
      return accountsOf(provider, catalog).map((account) => accountItem(account, placementOf(account.id, catalog)))
    },

    async loadAgentRuntimeRemotePlatformPairings(platformId) {
      const { catalog, provider } = await look(platformId)
      // Identities are matched to the platform through their account, so the ids of its accounts
      // are gathered first.
      const accounts = new Set(accountsOf(provider, catalog).map(({ id }) => id))
      const items = catalog.identities
        .filter(({ account_id }) => accounts.has(account_id))
        .map((identity) => pairingItem(identity, provider.id, now()))
      // A suspended identity lands in neither list.
      return {
        pending: items.filter(({ status }) => status === 'shadow'),
        approved: items.filter(({ status }) => status === 'claimed'),
      }
    },

    async approveAgentRuntimeRemotePlatformPairing(platformId, identityId) {
      const { catalog, provider } = await look(platformId)
      const identity = catalog.identities.find(({ id }) => id === identityId)
      // The identity must exist and hang on an account of this very platform. Without the second
      // test, an id from another platform would be claimed under the wrong name.
      if (!identity || !accountsOf(provider, catalog).some(({ id }) => id === identity.account_id)) {
        throw new Error(`Channel identity '${identityId}' does not belong to '${platformId}'`)
      }
      const { account_id, revision } = identity
      // Built from the identity and its revision: identity `i7` at revision 3 gives
      // `desktop-channel-identity-claim-i7-3`. A repeat at the same revision carries the same key,
      // and a changed revision gets a new one.
      const key = `desktop-channel-identity-claim-${identityId}-${revision}`
      await control.claimIdentity(account_id, identityId, revision, key)
    },

    async revokeAgentRuntimeRemotePlatformPairing(platformId) {
      // The result isn't used. The lookup makes an unknown platform fail with its own error, and a
      // known one goes on to the refusal below.
      await look(platformId)
      throw new AgentRuntimeChannelAdapterUnavailableError(platformId)
    },

    async setupAgentRuntimeRemotePlatformAccount(platformId, values, { accountId, idempotencyKey }, home) {
      const provider = await requireProvider(platformId, ({ setup_mode }) => setup_mode === 'credentials')
      // The payload is spread last, so it must not bring an `account_id` or `placement` of its
      // own: it would replace the ones set here.
      const body = { account_id: accountId, placement: home, ...providerCredentialPayload(provider, values) }
      return accountItem(await control.setupProviderAccount(provider.id, body, idempotencyKey))
    },

    // This and the three commands below call `accountItem` without a placement, unlike the account
    // list. Whoever needs the placement loads the accounts again.
    pauseAgentRuntimeRemoteAccount: async (accountId) => accountItem(await control.pauseAccount(accountId)),
    resumeAgentRuntimeRemoteAccount: async (accountId) => accountItem(await control.resumeAccount(accountId)),
    revokeAgentRuntimeRemoteAccount: async (accountId, reason, key) =>
      accountItem(await control.revokeAccount(accountId, reason, key)),
    markAgentRuntimeRemoteAccountCompromised: async (accountId, reason, key) =>
      accountItem(await control.markAccountCompromised(accountId, reason, key)),

    async takeOverAgentRuntimeRemoteAccount(accountId, deviceId, expectedRevision, key) {
      const placement: ChannelPlacementHome = { kind: 'device', device_id: deviceId }
      // No catalog is read here, so the revision is the one the caller last saw.
      await control.placeAccount(accountId, { placement, expected_revision: expectedRevision }, key)
    },

    async startAgentRuntimeRemotePlatformQrLogin(platformId, home) {
      const provider = await requireProvider(platformId, hasQrLogin)
      // A failed start leaves its id in the map. If the first try used `a1` and was rejected, the
      // next one finds `a1` again and sends the same key, `desktop-channel-qr-start-a1`. After a
      // success a fresh id is made.
      const accountId = pendingQrAccounts.get(platformId) ?? newIdentity('Channel QR account')
      // Stored before the request goes out, with no await since the map was read, so a start that
      // overlaps this one picks up the same account id.
      pendingQrAccounts.set(platformId, accountId)
      // The service finds out by itself where the account belongs.
      const body = { account_id: accountId, placement: home, domain: 'feishu' }
      const flow = await control.startProviderQrFlow(provider.id, body, `desktop-channel-qr-start-${accountId}`)
      // Of two overlapping starts with one id, the first to finish removes it, and a third start
      // may then store a new id. The comparison keeps the second from deleting that newer one.
      if (pendingQrAccounts.get(platformId) === accountId) pendingQrAccounts.delete(platformId)
      return qrFlowItem(flow)
    },

    async pollAgentRuntimeRemotePlatformQrLogin(platformId, flowId) {
      // Checked at each poll, so every poll also costs a read of the catalog, and a flow can no
      // longer be polled once the provider stops being available.
      const provider = await requireProvider(platformId, hasQrLogin)
      return qrFlowItem(await control.pollProviderQrFlow(provider.id, flowId))
    },

    async loadAgentRuntimeRemotePlatformBindings(platformId) {
      const { catalog, provider } = await look(platformId)
      const accounts = new Set(accountsOf(provider, catalog).map(({ id }) => id))
      return catalog.bindings.filter(({ account_id }) => accounts.has(account_id)).map(bindingItem)
    },

    async createAgentRuntimeRemoteChannelBinding(request, { deviceId, targetAgentId }) {
      const { accountId, identity, externalThreadRef, conversationId } = request
      const catalog = await control.loadCatalog()
      // An account that the catalog doesn't hold gives undefined here and fails with the same
      // message as a paused or revoked one.
      if (catalog.accounts.find(({ id }) => id === accountId)?.status !== 'active') {
        throw new Error(`Channel account '${accountId}' is not active`)
      }
      const placement = placementOf(accountId, catalog)
      if (!placement) throw new Error(`Channel account '${accountId}' has no Runtime placement`)
      const { desired_home: home, assignment_epoch } = placement
      // Ruling out the cloud also narrows the type of `home`, which makes `device_id` readable
      // below.
      if (home.kind === 'cloud') {
        throw new Error('Move this Channel account to the current Device Runtime before binding it')
      }
      if (home.device_id !== deviceId) throw new Error('Channel account belongs to another Device Runtime')
      // The epoch comes from the catalog that was just checked, so the request names the very
      // assignment these tests looked at. The thread reference is trimmed: ` oc_chat ` goes out as
      // `oc_chat`, and one of blanks alone becomes empty, which `createDeviceChannelBinding`
      // refuses.
      const binding = await createBinding({
        accountId,
        bindingId: identity.bindingId,
        externalThreadRef: externalThreadRef.trim(),
        conversationId,
        targetAgentId,
        expectedPlacementAssignmentEpoch: assignment_epoch,
      })
      return bindingItem(binding)
    },
  }
}

/**
 * Takes the first placement that names the account, or undefined when there is none.
 */
function placementOf(accountId: string, { placements }: ChannelCatalog) {
  return placements.find(({ account_id }) => account_id === accountId)
}
