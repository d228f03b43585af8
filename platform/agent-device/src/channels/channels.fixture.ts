import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { TestModelProviderOptions } from '@quillstead/test-model-provider/server'
import type {
  ChannelCatalog,
  ChannelOperation,
  ChannelRecords,
  ChannelRequest,
} from '@quillstead/types/channel-records'
import { vi } from 'vitest'
import { DEVICE, PRINCIPAL, TENANT } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { CHANNEL_PROVIDER } from '../../wire/channel-provider.ts'
import type { CallContext } from '../handlers.ts'
import { openTestAgent, type TestAgent } from '../loop/agent-loop.fixture.ts'
import { type Channels, createChannels } from './channels.ts'
import { APP, openScriptedPlatform, type ScriptedPlatform } from './scripted-platform.fixture.ts'

/** An agent with the test provider's model, whom people can write to. */
export interface TestChannels {
  agent: TestAgent
  platform: ScriptedPlatform
  channels: Channels
  stateFolder: string
  /** As a page does. A refusal fails with its code. */
  ask<Name extends ChannelOperation>(operation: Name, request?: ChannelRequest): Promise<ChannelRecords[Name]>
  catalog(): Promise<ChannelCatalog>
  /** Answers the account's id, once it is connected. */
  connect(app?: typeof APP): Promise<string>
  /** Lets in whoever waits. */
  letIn(): Promise<void>
  /** Another process takes over. */
  restart(): Promise<void>
  close(): Promise<void>
}

export const HERE = { kind: 'device', device_id: DEVICE }
const CALL: CallContext = { signal: new AbortController().signal, idempotencyKey: '' }

export async function openTestChannels(options: Partial<TestModelProviderOptions> = {}): Promise<TestChannels> {
  const agent = await openTestAgent(options)
  // So that there is a model that the user has used last.
  await agent.ask('Hello')
  const folder = await mkdtemp(path.join(tmpdir(), 'channels-'))
  const stateFolder = path.join(folder, 'state')
  const platform = await openScriptedPlatform(folder)
  const bootstrap = {
    actor: { tenantId: TENANT, principalId: PRINCIPAL, principalKind: 'USER' as const },
    channelConnectors: [{ provider: CHANNEL_PROVIDER.provider_key, program: platform.program }],
  }

  function begin(): Channels {
    const log = { info() {}, warn() {} }
    const channels = createChannels({ ...agent.device, deviceId: DEVICE, stateFolder, log })
    channels.begin(bootstrap)
    return channels
  }

  const test: TestChannels = {
    agent,
    platform,
    channels: begin(),
    stateFolder,
    async ask(operation, request = {}) {
      const question = { operation, requestJson: JSON.stringify(request) }
      const { answer } = (await test.channels.handlers.askChannels!(question as never, CALL)) as {
        answer: { case: string; value: string }
      }
      if (answer.case === 'refusal') throw new Error(answer.value)
      return JSON.parse(answer.value) as never
    },
    catalog: () => test.ask('loadCatalog'),
    async connect(app = APP) {
      const account_id = randomUUID()
      const configuration = { domain: app.region === 'lark' ? 'Lark' : 'Feishu', app_id: app.appId }
      const body = { account_id, placement: HERE, configuration, secret: { app_secret: app.secret } }
      const { id } = await test.ask('setupProviderAccount', { providerId: 'feishu', body })
      await vi.waitFor(async () => {
        const { placements } = await test.catalog()
        const placement = placements.find((one) => one.account_id === id)!
        if (placement.connection_state !== 'connected') throw new Error(`It is ${placement.connection_state}`)
      })
      return id
    },
    async letIn() {
      for (const { id, account_id: accountId, revision, status } of (await test.catalog()).identities) {
        if (status !== 'shadow') continue
        await test.ask('claimIdentity', { accountId, identityId: id, body: { expected_revision: revision } })
      }
    },
    async restart() {
      await test.channels.close()
      test.channels = begin()
    },
    async close() {
      await test.channels.close()
      await platform.close()
      await agent.close()
      await rm(folder, { recursive: true })
    },
  }
  return test
}
