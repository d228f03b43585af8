/*
 * Turns ledger rows into the records that pages read, with millisecond times written as ISO text.
 * The catalog reads accounts, threads, senders and counts from the store and passes them through
 * the same converters that the handlers use for single answers, so a page gets an account in one
 * shape either way. Secrets, live connections and the connector's state are mixed in as the
 * records are built. Nothing is cached or written here, so a record is a snapshot of the moment it
 * was asked for.
 */
import type {
  ChannelAccount,
  ChannelBinding,
  ChannelCatalog,
  ChannelIdentity,
  ChannelPlacement,
  ChannelQrFlow,
  ChannelRuntimeState,
} from '@quillstead/types/channel-records'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { CHANNEL_PROVIDER } from '../../wire/channel-provider.ts'
import type { ChannelAccountRow, ChannelSenderRow, ChannelThreadRow } from '../ledger/tables/channels.ts'
import type { ChannelSecrets } from '../vault/channel-secrets.ts'
import type { AccountConnections } from './account-connections.ts'
import type { Login } from './account-setup.ts'
import type { ChannelStore } from './channel-store.ts'

/** The device's channels in the records that pages read. */
export interface ChannelRecordsOfDevice {
  catalog(): ChannelCatalog
  account(row: ChannelAccountRow): ChannelAccount
  identity(row: ChannelSenderRow): ChannelIdentity
  placement(row: ChannelAccountRow): ChannelPlacement
  login(login: Login): ChannelQrFlow
}

export interface ChannelCatalogDependencies {
  deviceId: string
  channels: ChannelStore
  secrets: Pick<ChannelSecrets, 'get'>
  connections: Pick<AccountConnections, 'of'>
  connector: { state(): ChannelRuntimeState }
}

const POLL_SECONDS = 2
/** Accounts don't move between devices. */
export const ASSIGNMENT_EPOCH = 1

export function createChannelCatalog(dependencies: ChannelCatalogDependencies): ChannelRecordsOfDevice {
  const { deviceId, channels, secrets, connections, connector } = dependencies
  const home = { kind: 'device', device_id: deviceId } as const

  // The row keeps no time of change, so revision stays 1 and both times come from created_at.
  function binding({ id, account, thread, conversation, created_at }: ChannelThreadRow): ChannelBinding {
    return {
      id,
      account_id: account,
      external_thread_ref: thread,
      runtime_home: home,
      placement_assignment_epoch: ASSIGNMENT_EPOCH,
      status: 'active',
      revision: 1,
      created_at: timeText(created_at),
      updated_at: timeText(created_at),
      conversation_id: conversation,
      target_agent_id: DEFAULT_AGENT_ID,
      conversation_home_epoch: 1,
    }
  }

  // The converters call each other through this constant instead of `this`, which lets them be
  // handed to map() or taken off the object without binding.
  const records: ChannelRecordsOfDevice = {
    catalog() {
      const accounts = channels.accounts()
      const bindings = channels.threads().map(binding)
      const identities = channels.senders().map(records.identity)
      const counts = channels.counts()
      // A disabled connector is reported as a retryable 'connector_unavailable'. The accounts,
      // bindings and counts are still listed, since they come from the store. Revoked accounts
      // stay among the accounts but get no placement.
      const isAvailable = connector.state() !== 'disabled'
      return {
        providers: [CHANNEL_PROVIDER],
        accounts: accounts.map(records.account),
        bindings,
        identities,
        placements: accounts.filter(({ status }) => status !== 'revoked').map(records.placement),
        placement_health: {
          available: isAvailable,
          error_code: isAvailable ? null : 'connector_unavailable',
          retryable: !isAvailable,
        },
        binding_count: bindings.length,
        identity_count: identities.length,
        delivery_health: {
          unresolved_ingresses: counts.fromStrangers,
          pending_ingresses: counts.toHand,
          retrying_ingresses: counts.toHandAgain,
          dead_letter_ingresses: 0,
          pending_outbound: counts.toSend,
          retrying_outbound: counts.toSendAgain,
          dead_letter_outbound: counts.givenUp,
        },
      }
    },

    // A revoked account counts as having no credential without the secrets being asked. For
    // others, credential_bound says whether a secret is there, and the secret itself stays out of
    // the record.
    account: ({ id, app, name, status, revision, created_at, updated_at }) => ({
      id,
      provider_key: CHANNEL_PROVIDER.provider_key,
      external_account_ref: app,
      display_name: name,
      status,
      revision,
      credential_bound: status !== 'revoked' && secrets.get(id) !== null,
      created_at: timeText(created_at),
      updated_at: timeText(updated_at),
      // Nothing happens to it afterwards.
      revoked_at: status === 'revoked' ? timeText(updated_at) : null,
    }),

    identity: ({ id, account, sender, name, created_at, claimed_at }) => ({
      id,
      account_id: account,
      external_sender_ref: sender,
      display_name: name,
      status: claimed_at === null ? 'shadow' : 'claimed',
      principal_id: null,
      revision: revisionOf({ claimed_at }),
      created_at: timeText(created_at),
      updated_at: timeText(claimed_at ?? created_at),
    }),

    // Trouble outranks the connection's own state: one that is 'connected' but has trouble shows
    // as 'degraded', yet keeps its connected_at and carries the trouble in safe_error. Without a
    // connection the state is 'configured', no lease is shown, and updated_at falls back to the
    // account's row.
    placement({ id, created_at, updated_at }) {
      const connection = connections.of(id)
      const isConnected = connection?.state === 'connected'
      return {
        account_id: id,
        desired_home: home,
        revision: 1,
        assignment_epoch: ASSIGNMENT_EPOCH,
        assigned_at: timeText(created_at),
        updated_at: timeText(connection?.since ?? updated_at),
        connection_state: !connection ? 'configured' : connection.trouble ? 'degraded' : connection.state,
        lease_home: connection ? home : null,
        heartbeat_at: null,
        expires_at: null,
        connected_at: isConnected ? timeText(connection.since) : null,
        safe_error: connection?.trouble ?? null,
      }
    },

    // The login is known by the id of the account it is to create, so flow_id and account_id are
    // equal and a page polls with that id. The account stays null until the login names one that
    // the store can find.
    login({ accountId, status, url, expiresAt, account }) {
      const created = account === null ? undefined : channels.account(account)
      return {
        platform: CHANNEL_PROVIDER.id,
        flow_id: accountId,
        account_id: accountId,
        status,
        qr_url: url,
        qr_data: url,
        user_code: '',
        expires_at: Math.round(expiresAt),
        interval_seconds: POLL_SECONDS,
        message: null,
        account: created ? records.account(created) : null,
      }
    },
  }
  return records
}

/** It changes only once: when they are let in. */
export function revisionOf({ claimed_at }: Pick<ChannelSenderRow, 'claimed_at'>): number {
  // The number is derived from claimed_at, not stored: 1 while they wait, 2 once claimed.
  // claimIdentity compares a page's expected revision with it, so both must keep using this
  // function.
  return claimed_at === null ? 1 : 2
}

function timeText(time: number): string {
  // Takes milliseconds, so 0 gives 1970-01-01T00:00:00.000Z. A time that isn't a valid date makes
  // toISOString throw a RangeError.
  return new Date(time).toISOString()
}
