/*
 * Holds one entry in memory for each account that is to be connected, and moves it between
 * connecting and connected as the connector reports. State changes go through `change`, which also
 * runs the timer that turns a long silence into a trouble and tells the channel store. `keep`
 * compares the entries with the active accounts, `note` takes the connector's events, and `lose`
 * plans a restart that ends in `renew`. The pause between restarts is shared by all accounts.
 */
import type { App, Event } from '@quillstead/feishu-connector/protocol'
import type { ChannelTrouble } from '@quillstead/types/channel-records'
import type { ChannelAccountRow } from '../ledger/tables/channels.ts'
import type { ChannelSecrets } from '../vault/channel-secrets.ts'
import type { ChannelStore } from './channel-store.ts'
import type { ConnectorProcess } from './connector-process.ts'

/** Keeps active accounts connected, and knows how each of them is. */
export interface AccountConnections {
  /** Connects those that aren't yet, and ends all others. */
  keep(): void
  /** The same, for a connector that knows of none yet. */
  renew(): void
  /** Also with another secret. */
  connect(account: ChannelAccountRow): void
  disconnect(accountId: string): void
  /** Undefined for an account that isn't to be connected. */
  of(accountId: string): AccountConnection | undefined
  isConnected(accountId: string): boolean
  /** What the connector tells of a connection. */
  note(event: Extract<Event, { event: 'connection' }>): void
  /** The connector has gone, and will start again. */
  lose(): void
  close(): void
}

export interface AccountConnection {
  state: 'connecting' | 'connected'
  /**
   * When the present state began. Further attempts to connect don't move it.
   */
  since: number
  trouble: ChannelTrouble | null
}

export interface AccountConnectionsDependencies {
  channels: Pick<ChannelStore, 'accounts' | 'now' | 'tell'>
  secrets: Pick<ChannelSecrets, 'get'>
  connector: Pick<ConnectorProcess, 'ask'>
  onConnected(accountId: string): void
}

/** A connection may break and be back before anybody has to hear of it. */
const PATIENCE_MS = 60_000
const MIN_PAUSE_MS = 1000
const MAX_PAUSE_MS = 60_000

export function createAccountConnections(dependencies: AccountConnectionsDependencies): AccountConnections {
  const { channels, secrets, connector, onConnected } = dependencies
  const connections = new Map<string, AccountConnection & { patience?: NodeJS.Timeout }>()
  let pauseMs = MIN_PAUSE_MS
  let restart: NodeJS.Timeout | undefined

  function change(accountId: string, state: AccountConnection['state'], trouble: ChannelTrouble | null): void {
    const known = connections.get(accountId)
    // Whoever tries again hasn't got through yet.
    const isSame = known?.state === state && state === 'connecting'
    // The old timer must go before the entry is replaced, or it would later report a trouble for a
    // connection that has recovered.
    clearTimeout(known?.patience)
    const connection = { state, trouble, since: isSame ? known.since : channels.now() }
    // What is left of the minute, not a new one: an account that has been connecting for 45
    // seconds and tries again gets 15 more. Below zero it becomes 0, and the trouble returns
    // almost at once.
    const rest = connection.since + PATIENCE_MS - channels.now()
    // A known trouble needs no timer. When the timer fires it calls `change` with a trouble, so it
    // sets no other, and `unref` lets the process end while it waits.
    const patience =
      state === 'connecting' && trouble === null
        ? setTimeout(change, Math.max(rest, 0), accountId, state, 'channel_unreachable').unref()
        : undefined
    connections.set(accountId, { ...connection, patience })
    channels.tell()
  }

  function activeAccounts(): Map<string, ChannelAccountRow> {
    const active = channels.accounts().filter(({ status }) => status === 'active')
    return new Map(active.map((account) => [account.id, account]))
  }

  function forget(accountId: string): void {
    clearTimeout(connections.get(accountId)?.patience)
    connections.delete(accountId)
  }

  const all: AccountConnections = {
    keep() {
      const active = activeAccounts()
      // Deleting entries while walking through a Map's keys is allowed; the walk goes on with
      // those left.
      for (const id of connections.keys()) if (!active.has(id)) all.disconnect(id)
      for (const [id, account] of active) if (!connections.has(id)) all.connect(account)
    },

    renew() {
      clearTimeout(restart)
      const active = activeAccounts()
      // Only forgotten, not disconnected: the new connector has never heard of them.
      for (const id of connections.keys()) if (!active.has(id)) forget(id)
      for (const account of active.values()) all.connect(account)
    },

    connect({ id, region, app: appId }) {
      const secret = secrets.get(id)
      // The entry is made even without a secret, so that pages see the trouble and `keep` doesn't
      // try again each time.
      if (secret === null) return change(id, 'connecting', 'channel_refused')
      // Before the connector is asked, as `note` ignores accounts without an entry.
      change(id, 'connecting', null)
      const app: App = { region, appId, secret }
      // If the connector fails, `lose` hears of it.
      connector.ask({ do: 'connect', account: id, app }).catch(() => {})
    },

    disconnect(accountId) {
      if (!connections.has(accountId)) return
      forget(accountId)
      connector.ask({ do: 'disconnect', account: accountId }).catch(() => {})
      channels.tell()
    },

    of: (accountId) => connections.get(accountId),
    isConnected: (accountId) => connections.get(accountId)?.state === 'connected',

    note({ account, state }) {
      // An event may still arrive after `disconnect`, and must not bring the account back.
      if (!connections.has(account)) return
      if (state === 'connected') {
        // One account that gets through is enough to make the next restart quick again.
        pauseMs = MIN_PAUSE_MS
        change(account, 'connected', null)
        return onConnected(account)
      }
      // A refusal shows at once, while a mere break gets its minute of patience.
      const isRefused = state === 'refused'
      change(account, 'connecting', isRefused ? 'channel_refused' : null)
    },

    lose() {
      for (const id of connections.keys()) change(id, 'connecting', null)
      // With no account to connect there is no need to restart; the next `connect` asks the
      // connector anyway.
      if (connections.size === 0) return
      clearTimeout(restart)
      // The pause is used first and doubled after, so the first restart comes after one second.
      // Clearing the former timer keeps two losses in a row from starting it twice.
      restart = setTimeout(all.renew, pauseMs)
      pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)
    },

    // Stops the restart and the patience timers, so that nothing fires later. The connector isn't
    // told.
    close() {
      clearTimeout(restart)
      for (const id of connections.keys()) forget(id)
    },
  }
  return all
}
