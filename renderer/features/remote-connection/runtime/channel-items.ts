/*
 * Reshapes the records of the channel service into the items that the page shows. `snapshotItem`
 * is the widest: it orders the providers, makes a platform of each and sums up the state of the
 * gateway, while the other exports convert single records. Accounts are joined to a provider by
 * its key and placements to accounts by id, and both statuses are derived from these joins on each
 * call. Nothing is fetched or stored here, and the clock is passed in as `now`.
 */
import { channelPairingCode } from '@quillstead/types/channel-messages'
import type {
  ChannelAccount,
  ChannelBinding,
  ChannelCatalog,
  ChannelConfigurationField,
  ChannelDeliveryHealth,
  ChannelIdentity,
  ChannelPlacement,
  ChannelProvider,
  ChannelProviderCapabilities,
  ChannelQrFlow,
} from '@quillstead/types/channel-records'
import type { DeviceChannelBinding } from './device-channel-binding.ts'
import type {
  RemoteAccountItem,
  RemoteBindingItem,
  RemoteConfigurationField,
  RemoteConnectionSnapshot,
  RemoteDeliveryHealth,
  RemoteGatewayState,
  RemotePairingItem,
  RemotePlatformCapabilities,
  RemotePlatformItem,
  RemotePlatformStatus,
  RemoteQrFlowItem,
} from './page-runtime-types.ts'

/** The records of the channel service as the page shows them. */

export function snapshotItem(catalog: ChannelCatalog): RemoteConnectionSnapshot {
  const { placement_health, delivery_health, placements } = catalog
  // `toSorted` copies, so the catalog keeps its own order.
  const providers = catalog.providers.toSorted((one, other) => one.order - other.order)
  // Each key has to be unique by itself. Two providers with different ids but both with order 1
  // leave a set of one for two providers, and the whole snapshot fails.
  for (const key of ['id', 'provider_key', 'order'] as const) {
    if (new Set(providers.map((provider) => provider[key])).size < providers.length) {
      throw new Error('Agent Runtime Channel provider identity is duplicated')
    }
  }
  return {
    placementAvailable: placement_health.available,
    placementError: placement_health.error_code,
    deliveryHealth: deliveryItem(delivery_health),
    gateway: {
      state: gatewayState(catalog),
      activeAgents: placements.filter(({ connection_state }) => connection_state === 'connected').length,
      restartRequested: false,
    },
    platforms: providers.map((provider) => platformItem(provider, catalog)),
  }
}

/**
 * `setupAvailable` asks the provider alone, whereas the capabilities also need placement to be
 * available. So while placement is down, a released platform still says it can be set up, but
 * every capability is off and `error` tells why; `raw.plannedCapabilities` keeps what it would
 * offer.
 */
export function platformItem(provider: ChannelProvider, catalog: ChannelCatalog): RemotePlatformItem {
  const accounts = accountsOf(provider, catalog)
  const { available, error_code } = catalog.placement_health
  const setupAvailable = isAvailable(provider)
  const plannedCapabilities = capabilitiesItem(provider.capabilities)
  // `accountCount` includes revoked accounts and `connectionText` leaves them out: with 'Studio'
  // active and 'Old' revoked, the count is 2 and the text 'Studio'.
  return {
    id: provider.id,
    providerKey: provider.provider_key,
    label: provider.display_name,
    description: '',
    source: 'agent-runtime',
    order: provider.order,
    setupAvailable,
    accountCount: accounts.length,
    releaseState: provider.release_state,
    status: platformStatus(provider, catalog),
    connectionText: accounts
      .filter(({ status }) => status !== 'revoked')
      .map(({ display_name }) => display_name)
      .join(', '),
    capabilities: available && setupAvailable ? plannedCapabilities : NO_CAPABILITIES,
    setupInstructions: [],
    ...(!available && {
      error: {
        code: error_code ?? 'channel_placement_unavailable',
        message: 'Channel placement authority is unavailable; setup and migration are disabled',
      },
    }),
    raw: { setupMode: provider.setup_mode, plannedCapabilities, placements: placementsOf(accounts, catalog) },
  }
}

/** Whether accounts of this platform can be connected by this version. */
export function isAvailable({ release_state, setup_mode }: ChannelProvider): boolean {
  // A preview counts as available, and so does a platform that is set up by QR code.
  return release_state !== 'not_released' && setup_mode !== 'unsupported'
}

/**
 * Joined by `provider_key`, not by `id`: the two may differ, as 'channel.feishu' and 'feishu' do.
 * Revoked accounts are included, so callers filter where that matters.
 */
export function accountsOf({ provider_key }: ChannelProvider, { accounts }: ChannelCatalog): ChannelAccount[] {
  return accounts.filter((account) => account.provider_key === provider_key)
}

/**
 * Without a placement the member is left out altogether, not set to null. That is the case for an
 * account that comes with a QR flow.
 */
export function accountItem(account: ChannelAccount, placement?: ChannelPlacement): RemoteAccountItem {
  return {
    providerKey: account.provider_key,
    accountId: account.id,
    label: account.display_name,
    externalAccountRef: account.external_account_ref,
    status: account.status,
    revision: account.revision,
    credentialBound: account.credential_bound,
    createdAt: account.created_at,
    updatedAt: account.updated_at,
    revokedAt: account.revoked_at,
    ...(placement && {
      placement: {
        home: placement.desired_home.kind,
        deviceId: placement.desired_home.device_id,
        revision: placement.revision,
        connectionState: placement.connection_state,
        heartbeatAt: placement.heartbeat_at,
        expiresAt: placement.expires_at,
        connectedAt: placement.connected_at,
        safeError: placement.safe_error,
      },
    }),
  }
}

/**
 * `code` is the identity's id, by which a pairing is approved; `pairing_code` is worked out from
 * the account and the sender. Ages are whole minutes rounded down: written at 09:00:00 and seen at
 * 09:12:30 gives 12, and a time ahead of `now` gives 0. `approved_at` is in seconds, not
 * milliseconds, is taken from the last update and is there for claimed identities alone.
 */
export function pairingItem(identity: ChannelIdentity, platform: string, now: number): RemotePairingItem {
  const { id, account_id, external_sender_ref, status, revision } = identity
  return {
    platform,
    account_id,
    identity_id: id,
    revision,
    can_ignore: false,
    code: id,
    pairing_code: channelPairingCode(account_id, external_sender_ref),
    user_id: external_sender_ref,
    user_name: identity.display_name,
    age_minutes: Math.max(0, Math.floor((now - timeOf(identity.created_at, now)) / 60_000)),
    ...(status === 'claimed' && { approved_at: Math.floor(timeOf(identity.updated_at, now) / 1000) }),
    status,
  }
}

/**
 * An empty or null message and a missing account are left out of the item, so readers test whether
 * the member is there.
 */
export function qrFlowItem(flow: ChannelQrFlow): RemoteQrFlowItem {
  return {
    platform: flow.platform,
    flowId: flow.flow_id,
    status: flow.status,
    qrUrl: flow.qr_url,
    qrData: flow.qr_data,
    expiresAt: flow.expires_at,
    intervalSeconds: flow.interval_seconds,
    ...(flow.message && { message: flow.message }),
    ...(flow.account && { account: accountItem(flow.account) }),
  }
}

export function bindingItem(binding: ChannelBinding | DeviceChannelBinding): RemoteBindingItem {
  // The two sources are told apart by this name: the service's record calls it `id`. A device
  // binding already has the page's names and merely loses its tenant.
  if ('bindingId' in binding) {
    const { tenantId: _, ...item } = binding
    return item
  }
  return {
    bindingId: binding.id,
    accountId: binding.account_id,
    externalThreadRef: binding.external_thread_ref,
    conversationId: binding.conversation_id,
    targetAgentId: binding.target_agent_id,
    status: binding.status,
    revision: binding.revision,
    createdAt: binding.created_at,
    updatedAt: binding.updated_at,
  }
}

/**
 * A key without a label of its own is shown as it is, for example 'greeting'. The options serve as
 * both label and value, so what is sent back is the service's own word.
 */
export function configurationField(field: ChannelConfigurationField): RemoteConfigurationField {
  const { key, kind, required, sensitive, options } = field
  return {
    key,
    label: FIELD_LABELS.get(key) ?? key,
    kind,
    required,
    sensitive,
    options: options.map((option) => ({ label: option, value: option })),
  }
}

/**
 * Read when a field is converted, not while the module loads, so it may stand below its reader.
 */
const FIELD_LABELS = new Map([
  ['account_id', 'Account ID'],
  ['allowed_users', 'Allowed users'],
  ['app_id', 'App ID'],
  ['app_secret', 'App secret'],
  ['base_url', 'Service URL'],
  ['bot_token', 'Bot token'],
  ['client_id', 'Client ID'],
  ['client_secret', 'Client secret'],
  ['connection_mode', 'Connection mode'],
  ['domain', 'Service region'],
  ['home_channel', 'Default conversation'],
  ['token', 'Token'],
])

/**
 * One object shared by all platforms that can't be used now, so it must not be changed in place.
 */
const NO_CAPABILITIES: RemotePlatformCapabilities = {
  config: false,
  qrLogin: false,
  pairing: false,
  accounts: false,
  channelDirectory: false,
  install: false,
  multipleAccounts: false,
}

/**
 * `install` has no counterpart in the service's record and is off for every platform.
 */
function capabilitiesItem(capabilities: ChannelProviderCapabilities): RemotePlatformCapabilities {
  return {
    config: capabilities.config,
    qrLogin: capabilities.qr_login,
    pairing: capabilities.pairing,
    accounts: capabilities.accounts,
    channelDirectory: capabilities.channel_directory,
    install: false,
    multipleAccounts: capabilities.multiple_accounts,
  }
}

function deliveryItem(health: ChannelDeliveryHealth): RemoteDeliveryHealth {
  return {
    unresolvedIngresses: health.unresolved_ingresses,
    pendingIngresses: health.pending_ingresses,
    retryingIngresses: health.retrying_ingresses,
    deadLetterIngresses: health.dead_letter_ingresses,
    pendingOutbound: health.pending_outbound,
    retryingOutbound: health.retrying_outbound,
    deadLetterOutbound: health.dead_letter_outbound,
  }
}

/**
 * The first match wins, so unavailable placement hides everything else. `every` is true of an
 * empty list, hence a catalog without providers is 'not_released'. A single degraded placement or
 * undeliverable message, of whatever platform, makes the whole 'degraded'.
 */
function gatewayState(catalog: ChannelCatalog): RemoteGatewayState {
  if (!catalog.placement_health.available) return 'placement_unavailable'
  if (catalog.providers.every(({ release_state }) => release_state === 'not_released')) return 'not_released'
  const isDegraded = catalog.placements.some(({ connection_state }) => connection_state === 'degraded')
  return isDegraded || hasGivenUp(catalog) ? 'degraded' : 'ready'
}

/**
 * The order is the rule: a platform that can't be used is 'not_released' even while placement is
 * down, and one degraded connection outweighs any number of good ones.
 */
function platformStatus(provider: ChannelProvider, catalog: ChannelCatalog): RemotePlatformStatus {
  const accounts = accountsOf(provider, catalog)
  const connections = new Set(placementsOf(accounts, catalog).map(({ connection_state }) => connection_state))
  const statuses = new Set(accounts.map(({ status }) => status))
  if (!isAvailable(provider)) return 'not_released'
  if (!catalog.placement_health.available || connections.has('degraded')) return 'degraded'
  // Undeliverable messages are counted for the catalog, not per platform, so they turn every
  // connected platform 'degraded', but not one that is still connecting.
  if (connections.has('connected')) return hasGivenUp(catalog) ? 'degraded' : 'connected'
  // A pending account counts as connecting even before it has a placement.
  if (connections.has('connecting') || connections.has('releasing') || statuses.has('pending')) return 'connecting'
  // Reached when no connection is up or under way, for example with no placement at all or a stale
  // one. One active account outweighs paused ones; with revoked accounts alone, or none, nothing
  // is configured.
  if (statuses.has('active')) return 'configured'
  return statuses.has('paused') ? 'disabled' : 'not_configured'
}

/** Some message won't be delivered any more. */
function hasGivenUp({ delivery_health }: ChannelCatalog): boolean {
  // Messages that are pending or being retried don't count, as they may still arrive.
  return delivery_health.dead_letter_ingresses > 0 || delivery_health.dead_letter_outbound > 0
}

/**
 * A placement knows its account but not its platform, so the platform is found by way of the
 * accounts.
 */
function placementsOf(accounts: ChannelAccount[], { placements }: ChannelCatalog): ChannelPlacement[] {
  const ids = new Set(accounts.map(({ id }) => id))
  return placements.filter(({ account_id }) => ids.has(account_id))
}

/** A time that can't be read counts as now. */
function timeOf(text: string, now: number): number {
  const time = Date.parse(text)
  return Number.isNaN(time) ? now : time
}
