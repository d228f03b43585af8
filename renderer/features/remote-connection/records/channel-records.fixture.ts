/*
 * Builds sound records of the channel service for tests, each from a function that spreads
 * `changes` over its defaults. The spread comes last and is shallow, so a nested object or list
 * given in `changes` replaces the default whole. `catalog` puts the others together, and its
 * records refer to each other by matching ids, which a test has to keep matching when it changes
 * one of them.
 */
import type {
  ChannelAccount,
  ChannelCatalog,
  ChannelIdentity,
  ChannelPlacement,
  ChannelProvider,
  ChannelQrFlow,
} from '@quillstead/types/channel-records'

/**
 * Also the base for ages: a test that sets its clock has to count from this moment.
 */
const TIME = '2026-03-10T09:00:00.000Z'
/**
 * Shared by the placement and the binding, not copied. `as const` keeps 'device' a literal, which
 * the type of a home needs.
 */
const HOME = { kind: 'device', device_id: 'device-1' } as const

/**
 * `id` and `provider_key` differ on purpose of the lookups: accounts are joined by the key. The
 * fields cover an enum with options, a plain text, a sensitive text and one that isn't required.
 */
export function provider(changes: Partial<ChannelProvider> = {}): ChannelProvider {
  return {
    id: 'feishu',
    provider_key: 'channel.feishu',
    display_name: 'Feishu / Lark',
    order: 1,
    release_state: 'preview',
    setup_mode: 'credentials',
    capabilities: {
      config: true,
      qr_login: true,
      pairing: true,
      accounts: true,
      channel_directory: false,
      multiple_accounts: true,
    },
    configuration_fields: [
      { key: 'domain', kind: 'enum', required: true, sensitive: false, options: ['Feishu', 'Lark'] },
      { key: 'app_id', kind: 'string', required: true, sensitive: false, options: [] },
      { key: 'app_secret', kind: 'string', required: true, sensitive: true, options: [] },
      { key: 'greeting', kind: 'textarea', required: false, sensitive: false, options: [] },
    ],
    ...changes,
  }
}

/**
 * Its `id` is what the identity, the placement and the catalog's binding point to.
 */
export function account(changes: Partial<ChannelAccount> = {}): ChannelAccount {
  return {
    id: 'account-1',
    provider_key: 'channel.feishu',
    external_account_ref: 'cli_9f2c41a07b88d3e5',
    display_name: 'Studio',
    status: 'active',
    revision: 3,
    credential_bound: true,
    created_at: TIME,
    updated_at: TIME,
    revoked_at: null,
    ...changes,
  }
}

/**
 * Nobody has claimed it yet, so it has no principal.
 */
export function identity(changes: Partial<ChannelIdentity> = {}): ChannelIdentity {
  return {
    id: 'identity-1',
    account_id: 'account-1',
    external_sender_ref: 'ou_lin',
    display_name: 'Lin Yue',
    status: 'shadow',
    principal_id: null,
    revision: 1,
    created_at: TIME,
    updated_at: TIME,
    ...changes,
  }
}

/**
 * Connected to the same home that it is meant to have; to build a moved or lost connection, change
 * `desired_home`, `lease_home` or the state.
 */
export function placement(changes: Partial<ChannelPlacement> = {}): ChannelPlacement {
  return {
    account_id: 'account-1',
    desired_home: HOME,
    revision: 4,
    assignment_epoch: 1,
    assigned_at: TIME,
    updated_at: TIME,
    connection_state: 'connected',
    lease_home: HOME,
    heartbeat_at: null,
    expires_at: null,
    connected_at: TIME,
    safe_error: null,
    ...changes,
  }
}

/**
 * A flow that has just begun: no account has come of it, and its `account_id` isn't that of the
 * account in `catalog`.
 */
export function qrFlow(changes: Partial<ChannelQrFlow> = {}): ChannelQrFlow {
  return {
    platform: 'feishu',
    flow_id: 'flow-1',
    account_id: 'account-2',
    status: 'pending',
    qr_url: 'https://accounts.example/scan',
    qr_data: '',
    user_code: '',
    expires_at: 0,
    interval_seconds: 2,
    message: null,
    account: null,
    ...changes,
  }
}

/** One account, which is connected, and somebody who waits to be let in. */
export function catalog(changes: Partial<ChannelCatalog> = {}): ChannelCatalog {
  // Unchanged, this gives a platform that is 'connected' and a gateway that is 'ready'. The two
  // counts are fixed numbers and don't follow when `changes` brings other lists.
  return {
    providers: [provider()],
    accounts: [account()],
    bindings: [
      {
        id: 'binding-1',
        account_id: 'account-1',
        external_thread_ref: 'oc_chat',
        runtime_home: HOME,
        placement_assignment_epoch: 1,
        status: 'active',
        revision: 1,
        created_at: TIME,
        updated_at: TIME,
        conversation_id: 'conversation-1',
        target_agent_id: 'agent-1',
        conversation_home_epoch: 1,
      },
    ],
    identities: [identity()],
    placements: [placement()],
    placement_health: { available: true, error_code: null, retryable: false },
    binding_count: 1,
    identity_count: 1,
    delivery_health: {
      unresolved_ingresses: 0,
      pending_ingresses: 0,
      retrying_ingresses: 0,
      dead_letter_ingresses: 0,
      pending_outbound: 0,
      retrying_outbound: 0,
      dead_letter_outbound: 0,
    },
    ...changes,
  }
}
