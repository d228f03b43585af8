/*
 * Times how long a message from a scripted messenger takes until the test model provider has its
 * request, on a device with 2,000 earlier messages and on one that has just been set up. Both
 * devices are complete products with a folder, ledger, platform and provider of their own. Setting
 * one up connects the account, lets the senders write once and claims the identities that come of
 * it. After that, messages go in through the platform, and the counts of requests and replies tell
 * how far they have come.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import type { Measure } from '../../scripts/bench/harness.ts'
import {
  createTestPort,
  DEVICE,
  PRINCIPAL,
  TENANT,
} from '../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { APP, openScriptedPlatform } from './src/channels/scripted-platform.fixture.ts'
import { startConversation } from './src/conversations.fixture.ts'
import { createDeviceProduct } from './src/product.ts'
import { openDatabase } from './src/storage/database.ts'

/**
 * 20 senders with 100 messages each make the 2,000 that the measurement has in its name, so a
 * change here needs a change there.
 */
const SENDERS = 20
const MESSAGES_EACH = 100

/** People who write to the agent every day must not wait longer for that. */
export default async function (measure: Measure) {
  const [busy, calm] = [await openMessenger(), await openMessenger()]
  for (let message = 0; message < MESSAGES_EACH; message++) {
    // The senders write side by side, but a round ends only when all have their reply, so nobody
    // has two messages under way.
    await Promise.all(Array.from({ length: SENDERS }, (_, sender) => busy.say(`ou_${sender}`)))
  }
  let sender = 0
  await measure({
    name: 'A message from a messenger on its way to the model, after 2,000 others',
    // Goes round the senders that the device knows: after ou_19, the count of 20 leads back to
    // ou_0.
    run: () => busy.reach(`ou_${sender++ % SENDERS}`),
    peer: { name: 'one of the first', run: () => calm.reach(`ou_${sender}`) },
    limit: { ratio: 3 },
  })
  await Promise.all([busy.close(), calm.close()])
}

/** A device whose bot knows all senders. */
async function openMessenger() {
  const folder = mkdtempSync(path.join(tmpdir(), 'messenger-'))
  const provider = await createTestModelProvider({ format: 'openai', wantsKey: false })
  const platform = await openScriptedPlatform(folder)
  const database = openDatabase(path.join(folder, 'ledger.db'), { patienceMs: 0 })
  const product = createDeviceProduct({
    program: path.join(import.meta.dirname, 'src/main.ts'),
    deviceId: DEVICE,
    database,
    ownFolder: folder,
    contentFolder: path.join(folder, 'content'),
    credentials: {
      resolve: async () => ({ value: '', leaseId: '' }),
      hasKey: () => true,
      connections: () => null,
      reportResult: async () => {},
    },
    log: { info() {}, warn: console.warn },
    onDamage() {},
  })
  product.activate({
    actor: { tenantId: TENANT, principalId: PRINCIPAL, principalKind: 'USER' },
    keyring: { keyringId: '', keys: {} },
    workspaceRoots: [],
    commandPath: '',
    deviceProviders: [],
    desktopBridge: { endpoint: null, token: null },
    channelConnectors: [{ provider: 'channel.feishu', program: platform.program }],
  })
  const user = await startConversation(createTestPort(product.handlers))
  const model = { model_id: TEST_MODEL, provider: { base_url: provider.baseUrl, api_format: 'openai' } }
  const model_selection = { route_kind: 'device_direct', connection_id: 'test', credential_ref: '', vision: false }
  // No message from the messenger names a model. This is the one place where the product learns
  // the address of the test provider.
  await user.say('Hello', undefined, { model_selection: { ...model_selection, ...model } })

  async function ask(operation: string, request: object = {}): Promise<Record<string, never>> {
    const question = { operation, requestJson: JSON.stringify(request) }
    const reply = await product.handlers.askChannels!(question as never, undefined as never)
    return JSON.parse((reply as { answer: { value: string } }).answer.value) as Record<string, never>
  }

  async function until(isSo: () => boolean): Promise<void> {
    // Looks again about every millisecond, so measured times are coarse by about that much, on
    // both devices alike.
    while (!isSo()) await new Promise((resolve) => setTimeout(resolve, 1))
  }

  const hear = (sender: string): string => {
    return platform.hear(`Hello from ${sender}`, { sender: { id: sender, name: sender }, thread: sender })
  }

  async function say(sender: string): Promise<void> {
    const message = hear(sender)
    // Looks for the reply to this very message. A count would not do, as twenty senders wait at
    // the same time.
    await until(() => platform.sent.some(({ replyTo }) => replyTo === message))
  }

  const body = {
    account_id: randomUUID(),
    placement: { kind: 'device', device_id: DEVICE },
    configuration: { domain: 'Lark', app_id: APP.appId },
    secret: { app_secret: APP.secret },
  }
  await ask('setupProviderAccount', { providerId: 'feishu', body })
  // Nobody can be heard before the platform has a connection, so the first messages wait for it.
  await until(() => platform.connected.size > 0)
  await Promise.all(Array.from({ length: SENDERS }, (_, sender) => say(`ou_${sender}`)))
  const identities = (await ask('loadCatalog')).identities as unknown as { id: string; account_id: string }[]
  for (const { id: identityId, account_id: accountId } of identities) {
    await ask('claimIdentity', { accountId, identityId, body: { expected_revision: 1 } })
  }
  // 20 replies to the first messages and one more for each of the 20 claimed identities make 40.
  // Waiting for them keeps late ones out of the counts that reach compares.
  await until(() => platform.sent.length === 2 * SENDERS)

  return {
    say,
    /** Answers how long the message took to the model. */
    async reach(sender: string): Promise<number> {
      // Both counts are taken before the message goes in, or a quick request could be missed. They
      // don't tell senders apart, so one message at a time may be measured.
      const [asked, answered] = [provider.requests.length, platform.sent.length]
      const start = performance.now()
      hear(sender)
      await until(() => provider.requests.length > asked)
      const time = performance.now() - start
      // The time is already taken. Waiting for the reply keeps this message from running into the
      // next measurement.
      await until(() => platform.sent.length > answered)
      return time
    },
    async close() {
      // The product ends before the database that it was given, and the folder goes last because
      // the ledger lies in it.
      await product.close()
      database.close()
      await Promise.all([platform.close(), provider.close()])
      rmSync(folder, { recursive: true })
    },
  }
}
