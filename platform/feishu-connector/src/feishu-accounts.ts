import type { App, Event } from '../protocol.ts'
import { type Connection, keepConnected } from './connection.ts'
import { createFeishuClient, type FeishuClient, ServiceFailure } from './feishu-client.ts'

/** The bots that are connected, by the device's names for them. */
export interface FeishuAccounts {
  /** Whoever is connected already gets a new connection, with a secret that may be another one. */
  connect(account: string, app: App): void
  disconnect(account: string): void
  confirm(event: string): void
  clientOf(account: string): FeishuClient
  /** Something was refused in its name. */
  doubt(account: string): void
}

export function createFeishuAccounts(tell: (event: Event) => void): FeishuAccounts {
  const accounts = new Map<string, { client: FeishuClient; connection: Connection }>()

  function disconnect(account: string): void {
    accounts.get(account)?.connection.end()
    accounts.delete(account)
  }

  return {
    connect(account, app) {
      disconnect(account)
      const client = createFeishuClient(app)
      accounts.set(account, { client, connection: keepConnected({ account, client, tell }) })
    },
    disconnect,
    confirm(event) {
      for (const { connection } of accounts.values()) connection.confirm(event)
    },
    clientOf(account) {
      const found = accounts.get(account)
      if (!found) throw new ServiceFailure('gone')
      return found.client
    },
    doubt: (account) => accounts.get(account)?.connection.doubt(),
  }
}
