import path from 'node:path'
import { PrincipalKind } from '@quillstead/agent-protocol/common'
import type { Event } from '@quillstead/feishu-connector/protocol'
import { CHANNEL_PROVIDER } from '../../wire/channel-provider.ts'
import type { Conversations } from '../conversations.ts'
import { errorTrace } from '../error-trace.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { DeviceBootstrap, DeviceLog } from '../surroundings.ts'
import { createChannelSecrets } from '../vault/channel-secrets.ts'
import { createAccountConnections } from './account-connections.ts'
import { createAccountSetup } from './account-setup.ts'
import { createChannelCatalog } from './channel-catalog.ts'
import { channelHandlers } from './channel-handlers.ts'
import { createChannelStore } from './channel-store.ts'
import { createConnectorProcess } from './connector-process.ts'
import { createIncoming } from './incoming.ts'
import { createOutgoing } from './outgoing.ts'

/** People write to the agent from messengers, and it answers there. */
export interface Channels {
  handlers: DeviceHandlers
  /** Called when the device knows whom it works for, and again when it learns of something new. */
  begin(bootstrap: Pick<DeviceBootstrap, 'actor' | 'channelConnectors'>): void
  /** Whether somebody waits for an answer that is on its way. */
  isBusy(): boolean
  close(): Promise<void>
}

export interface ChannelsDependencies extends Pick<Conversations, 'ledger' | 'contents' | 'reader' | 'handlers'> {
  deviceId: string
  stateFolder: string
  log: DeviceLog
}

/** What can't be sent for so long is sent when the device runs again. */
const MAX_BUSY_MS = 10 * 60 * 1000

export function createChannels(dependencies: ChannelsDependencies): Channels {
  const { deviceId, ledger, log, stateFolder } = dependencies
  let user: DeviceBootstrap['actor'] | null = null
  const actor = () => ({
    tenantId: { value: user?.tenantId ?? '' },
    principalId: { value: user?.principalId ?? '' },
    principalKind: PrincipalKind[user?.principalKind ?? 'USER'],
  })
  const channels = createChannelStore(ledger, () => user?.principalId ?? '')
  const secrets = createChannelSecrets(stateFolder)
  const connector = createConnectorProcess(log, {
    onEvent,
    onLost() {
      setup.loseLogin()
      connections.lose()
    },
    onStateChange: channels.tell,
    isNeeded: () => setup.isLoginOpen() || channels.accounts().some(({ status }) => status === 'active'),
  })
  const connections = createAccountConnections({
    channels,
    secrets,
    connector,
    onConnected(accountId) {
      channels.hurry(accountId)
      lookAround()
    },
  })
  const setup = createAccountSetup({ channels, secrets, connector, connections })
  const parts = { ...dependencies, channels, connector, isConnected: connections.isConnected }
  const outgoing = createOutgoing(parts)
  const incoming = createIncoming({
    ...parts,
    onSaid: outgoing.look,
    folder: path.join(stateFolder, 'chat-files'),
    actor,
  })
  const records = createChannelCatalog({ deviceId, channels, secrets, connections, connector })

  function lookAround(): void {
    incoming.look()
    outgoing.look()
  }

  function onEvent(event: Event): void {
    switch (event.event) {
      case 'message':
        // Until it is confirmed, it comes again.
        if (!channels.receive(event)) return
        connector.ask({ do: 'confirm', event: event.id }).catch(() => {})
        return lookAround()
      case 'connection':
        return connections.note(event)
      default:
        return setup.note(event)
    }
  }

  // A run that has ended, or waits for the user.
  ledger.onEvent(outgoing.look)

  return {
    handlers: channelHandlers({ deviceId, ledger, channels, records, setup, connector, actor, onFreed: lookAround }),

    begin({ actor: newUser, channelConnectors = [] }) {
      const isFirst = user === null
      user = newUser
      const program =
        channelConnectors.find(({ provider }) => provider === CHANNEL_PROVIDER.provider_key)?.program ?? null
      const isOther = connector.use(program)
      try {
        if (isFirst) setup.tidy()
      } catch (error) {
        log.warn('channel_secrets_not_tidied', errorTrace(error))
      }
      if (isOther) connections.renew()
      else connections.keep()
      lookAround()
    },

    isBusy() {
      const since = channels.now() - MAX_BUSY_MS
      return (
        channels.toSend().some(({ created_at }) => created_at > since) ||
        channels.toHand().some(({ received_at }) => received_at > since)
      )
    },

    async close() {
      incoming.close()
      outgoing.close()
      connections.close()
      await connector.close()
      secrets.close()
    },
  }
}
