import type { App, Event } from '@quillstead/feishu-connector/protocol'
import type { ChannelQrFlow, ChannelRefusal } from '@quillstead/types/channel-records'
import type { ChannelAccountRow } from '../ledger/tables/channels.ts'
import type { ChannelSecrets } from '../vault/channel-secrets.ts'
import type { AccountConnections } from './account-connections.ts'
import type { ChannelStore } from './channel-store.ts'
import { ConnectorFailure, type ConnectorProcess } from './connector-process.ts'

/** The user's accounts: how they begin, rest and end. Whatever can't be done is a `ChannelFailure`. */
export interface AccountSetup {
  /** Asks the platform first. An app that is there already gets the new secret, and its account goes on. */
  add(accountId: string, app: App): Promise<ChannelAccountRow>
  changeSecret(accountId: string, secret: string): Promise<ChannelAccountRow>
  pause(accountId: string): ChannelAccountRow
  resume(accountId: string): ChannelAccountRow
  /** For good. */
  revoke(accountId: string): ChannelAccountRow

  /** A code that makes an account when it is scanned. It ends the one before. */
  beginLogin(accountId: string): Promise<Login>
  login(accountId: string): Login
  isLoginOpen(): boolean
  note(event: Extract<Event, { event: 'registered' | 'registration-ended' }>): void
  /** The connector has gone, and the code with it. */
  loseLogin(): void

  /** Removes the secrets of accounts that were never written down, or are gone. */
  tidy(): void
}

export interface Login {
  accountId: string
  status: ChannelQrFlow['status']
  url: string
  expiresAt: number
  /** What has come of it. */
  account: string | null
}

export class ChannelFailure extends Error {
  override readonly name = 'ChannelFailure'
  readonly refusal: ChannelRefusal

  constructor(refusal: ChannelRefusal) {
    super(refusal)
    this.refusal = refusal
  }
}

export interface AccountSetupDependencies {
  channels: ChannelStore
  secrets: ChannelSecrets
  connector: Pick<ConnectorProcess, 'ask'>
  connections: AccountConnections
}

/** With any other the platform neither answers nor refuses. */
const APP_ID = /^cli_[0-9a-f]{16}$/

export function createAccountSetup(dependencies: AccountSetupDependencies): AccountSetup {
  const { channels, secrets, connector, connections } = dependencies
  let latest: Login | null = null
  let starting: { accountId: string; login: Promise<Login> } | null = null

  function require(accountId: string): ChannelAccountRow {
    const account = channels.account(accountId)
    if (!account) throw new ChannelFailure('channel_unknown')
    return account
  }

  function requireLiving(accountId: string): ChannelAccountRow {
    const account = require(accountId)
    if (account.status === 'revoked') throw new ChannelFailure('channel_changed')
    return account
  }

  async function nameOf(app: App): Promise<string> {
    if (!APP_ID.test(app.appId)) throw new ChannelFailure('channel_refused')
    return (await asked(connector.ask({ do: 'check', app }))).name.trim() || app.appId
  }

  function keep(accountId: string, { region, appId, secret }: App, name: string): ChannelAccountRow {
    const known = channels.accounts().find(({ app, status }) => app === appId && status !== 'revoked')
    // Somebody else's id, or that of an account that is gone.
    if (!known && channels.account(accountId)) throw new ChannelFailure('channel_changed')
    const id = known?.id ?? accountId
    // First the secret: one without an account is removed some day, but an account without its secret is of no use.
    secrets.put(id, secret)
    if (known) channels.changeAccount(id, { region, name })
    else channels.addAccount({ id, region, app: appId, name })
    const account = require(id)
    if (account.status === 'active') connections.connect(account)
    return account
  }

  async function beginAnew(accountId: string): Promise<Login> {
    const { url, expiresAt } = await asked(connector.ask({ do: 'register' }))
    return (latest = { accountId, status: 'pending', url, expiresAt, account: null })
  }

  const setup: AccountSetup = {
    async add(accountId, app) {
      const { id } = keep(accountId, app, await nameOf(app))
      return setup.resume(id)
    },

    async changeSecret(accountId, secret) {
      const { region, app: appId } = requireLiving(accountId)
      const app = { region, appId, secret }
      const name = await nameOf(app)
      requireLiving(accountId)
      return keep(accountId, app, name)
    },

    pause(accountId) {
      if (requireLiving(accountId).status === 'active') channels.changeAccount(accountId, { status: 'paused' })
      connections.disconnect(accountId)
      return require(accountId)
    },

    resume(accountId) {
      if (requireLiving(accountId).status === 'paused') {
        channels.changeAccount(accountId, { status: 'active' })
        connections.connect(require(accountId))
      }
      return require(accountId)
    },

    revoke(accountId) {
      if (require(accountId).status !== 'revoked') {
        channels.revokeAccount(accountId)
        connections.disconnect(accountId)
        setup.tidy()
      }
      return require(accountId)
    },

    async beginLogin(accountId) {
      if (starting?.accountId === accountId) return starting.login
      // Asked once more, since the first answer got lost.
      if (latest?.accountId === accountId && latest.status === 'pending') return latest
      const login = beginAnew(accountId)
      const own = (starting = { accountId, login })
      try {
        return await login
      } finally {
        if (starting === own) starting = null
      }
    },

    login(accountId) {
      if (latest?.accountId === accountId) return latest
      return { accountId, status: 'expired', url: '', expiresAt: 0, account: null }
    },

    isLoginOpen: () => starting !== null || latest?.status === 'pending',

    note(event) {
      if (!latest) return
      // Unless it can be written down.
      latest = { ...latest, status: event.event === 'registered' || event.reason === 'denied' ? 'failed' : 'expired' }
      if (event.event === 'registered') {
        const { app, name } = event
        const { id: account } = keep(latest.accountId, app, name.trim() || app.appId)
        latest = { ...latest, status: 'confirmed', account }
      }
      channels.tell()
    },

    loseLogin() {
      if (latest?.status === 'pending') latest = { ...latest, status: 'expired' }
    },

    tidy() {
      secrets.keepOnly(channels.livingAccounts())
    },
  }
  return setup
}

/** The connector's refusals in the words of pages. */
async function asked<Value>(answer: Promise<Value>): Promise<Value> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof ConnectorFailure)) throw error
    throw new ChannelFailure(REFUSALS[error.code])
  }
}

const REFUSALS: Record<ConnectorFailure['code'], ChannelRefusal> = {
  refused: 'channel_refused',
  malformed: 'channel_refused',
  gone: 'channel_unreachable',
  unreachable: 'channel_unreachable',
  no_connector: 'channel_unavailable',
}
