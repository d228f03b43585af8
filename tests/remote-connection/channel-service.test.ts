/*
 * Tests the page's channel runtime against a test cloud service and a device with a scripted
 * messenger platform, all in one process. A call of the page goes through the control client to
 * the service, which asks for the current channel home, and that home reaches the channels'
 * handlers through an in-memory client. Each test has its own service and channels from openPages,
 * and no device until it calls startDevice with a user's id. What happens on the platform is fed
 * in by hand and arrives later, so the tests poll for its effects.
 */
import { randomUUID } from 'node:crypto'
import { channelPairingCode } from '@quillstead/types/channel-messages'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestChannels } from '../../platform/agent-device/src/channels/channels.fixture.ts'
import { APP } from '../../platform/agent-device/src/channels/scripted-platform.fixture.ts'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import type { ChannelHome } from '../../platform/cloud/families/channels.ts'
import { register, startTestService } from '../../platform/cloud/service.fixture.ts'
import { createChannelControlClient } from '../../renderer/features/remote-connection/records/channel-control-client.ts'
import { createAgentRuntimeChannelRuntime } from '../../renderer/features/remote-connection/runtime/channel-runtime.ts'
import { ApiError } from '../../renderer/shell/http/api-error.ts'
import { DEVICE } from '../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { createChannelHome } from '../../shell/start-up/channel-home.ts'

const HERE = { kind: 'device', device_id: DEVICE } as const

/** A page of whoever registers by this email, with all that lies between it and the device. */
async function openPages() {
  // The service gets a function instead of the value, so a device started later also serves pages
  // that are already open.
  let home: ChannelHome | null = null
  const service = await startTestService(undefined, undefined, { channelHome: () => home })
  const channels = await openTestChannels()
  onTestFinished(channels.close)
  const told = vi.fn()

  async function openPage(email: string, language = 'en-US') {
    const { token, user } = await register(service, email)
    async function ask(route: string, body?: unknown, headers = {}) {
      // Headers of a single call are spread last and win over the language given here.
      const question = { token: token.access_token, headers: { 'accept-language': language, ...headers } }
      const { status, json } = await service.ask(route, { ...question, body: body as object })
      // A status of 300 or more becomes a thrown ApiError, which is how the tests get to see the
      // status, code and message of a refusal.
      if (status < 300) return json
      throw new ApiError('Refused', status, json)
    }
    const page = createAgentRuntimeChannelRuntime({
      control: createChannelControlClient({
        get: (path) => ask(`GET ${path}`),
        post: (path, body, options) => ask(`POST ${path}`, body, options?.headers),
      }),
      createBinding: () => Promise.reject(new Error('Nobody asks for it')),
    })
    return { page, userId: user.id }
  }

  // Puts a device behind the service that acts for one principal. The id has to be that of the
  // user whose page is to find the device; with another one the page is told that the channel is
  // unavailable.
  function startDevice(principalId: string): void {
    const client = inMemoryClient(channels.channels.handlers)
    home = createChannelHome({
      runtime: {
        status: () => ({ ready: true }) as never,
        productContext: () => ({ actor: { principalId } }) as never,
        runtimeServiceClient: () => client,
        on(_event, listener) {
          // The loop runs beside the caller, because the unsubscriber has to be returned at once.
          // Each item of the stream only signals that something changed, so the listener gets an
          // empty event.
          void (async () => {
            for await (const _ of client.watchChannels({})) listener({} as never)
          })()
          return () => {}
        },
      },
      emitToRenderer: told,
    })
  }
  return { openPage, startDevice, channels, told }
}

/**
 * Called without an argument it gives the values of APP, and a part left out of the argument is
 * taken from there too.
 */
const valuesOf = ({ appId: app_id, secret: app_secret } = APP) => ({ domain: 'Lark', app_id, app_secret })
const newIdentity = () => ({ accountId: randomUUID(), idempotencyKey: randomUUID() })

test('a page reads and changes what the device keeps, in the language of its user, and nobody else sees it', async () => {
  const { openPage, startDevice, channels, told } = await openPages()
  const { platform } = channels
  const { page, userId } = await openPage('ada@example.com')
  const snapshot = () => page.loadAgentRuntimeRemoteConnectionSnapshot()
  // The default is worked out anew for each call, so two calls without an identity never share an
  // idempotency key.
  const setUp = (identity = newIdentity()) =>
    page.setupAgentRuntimeRemotePlatformAccount('feishu', valuesOf(), identity, HERE)
  const accounts = () => page.loadAgentRuntimeRemotePlatformAccounts('feishu')

  // No device has started yet. The catalogue still lists the platform, but without the means to
  // configure it, and a setup fails with 424.
  expect(await snapshot()).toMatchObject({
    placementAvailable: false,
    placementError: 'device_unavailable',
    platforms: [{ id: 'feishu', capabilities: { config: false } }],
  })
  await expect(setUp()).rejects.toMatchObject({ status: 424, code: 'channel_unavailable' })

  startDevice(userId)
  expect(await snapshot()).toMatchObject({ placementAvailable: true, platforms: [{ capabilities: { config: true } }] })
  // The refusal stays in force until it is cleared, so it would also fail the setup that follows.
  platform.refuse.set('check', 'refused')
  await expect(setUp()).rejects.toMatchObject({ code: 'channel_refused', message: expect.stringContaining('App ID') })
  platform.refuse.clear()
  // The page chooses the account's id itself, and the service has to keep it.
  const identity = newIdentity()
  const { accountId } = await setUp(identity)
  expect(accountId).toBe(identity.accountId)
  // Setting up doesn't wait for the connection, so its state is polled.
  await vi.waitFor(async () => expect((await accounts())[0]!.placement!.connectionState).toBe('connected'))

  platform.hear('Hello?')
  // A failing expectation makes waitFor try again, and the value of the first successful try is
  // what it returns.
  const [waiting] = await vi.waitFor(async () => {
    const { pending } = await page.loadAgentRuntimeRemotePlatformPairings('feishu')
    expect(pending).toHaveLength(1)
    return pending
  })
  // The code follows from the account and the sender, so the test can work it out without reading
  // it from the platform's message.
  expect(waiting).toMatchObject({ user_name: 'Ada', pairing_code: channelPairingCode(accountId, 'ou_ada') })
  expect(told).toHaveBeenCalledWith('agent-runtime-channels', null)
  // Approving takes the code of the pairing record, which is also what the approved list is
  // matched by, not the pairing code that people read.
  await page.approveAgentRuntimeRemotePlatformPairing('feishu', waiting!.code)
  expect(await page.loadAgentRuntimeRemotePlatformPairings('feishu')).toMatchObject({
    pending: [],
    approved: [{ code: waiting!.code }],
  })
  await vi.waitFor(async () =>
    expect(await page.loadAgentRuntimeRemotePlatformBindings('feishu')).toMatchObject([{ externalThreadRef: 'chat' }]),
  )

  // A refusal reported after the connection stood degrades the placement and comes with a sentence
  // for the user.
  platform.tell({ event: 'connection', account: accountId, state: 'refused' })
  await vi.waitFor(async () => {
    const [account] = await accounts()
    expect(account!.placement).toMatchObject({
      connectionState: 'degraded',
      safeError: expect.stringContaining('Feishu or Lark refuses'),
    })
  })

  // The second user shares the service but has no device: the list is empty, a change is refused,
  // and the message comes in Chinese because the page asks in zh-CN.
  const stranger = await openPage('ben@example.com', 'zh-CN')
  expect(await stranger.page.loadAgentRuntimeRemotePlatformAccounts('feishu')).toEqual([])
  await expect(stranger.page.pauseAgentRuntimeRemoteAccount(accountId)).rejects.toMatchObject({
    code: 'channel_unavailable',
    message: expect.stringContaining('本机助手'),
  })

  expect(await page.pauseAgentRuntimeRemoteAccount(accountId)).toMatchObject({ status: 'paused' })
  expect(await page.resumeAgentRuntimeRemoteAccount(accountId)).toMatchObject({ status: 'active' })
  await page.takeOverAgentRuntimeRemoteAccount(accountId, DEVICE, 1, 'key')
  // This comes last because nothing leads back from it: resuming is refused as channel_changed,
  // while the account stays listed as revoked.
  const revoked = await page.markAgentRuntimeRemoteAccountCompromised(accountId, 'leaked', 'key')
  expect(revoked).toMatchObject({ status: 'revoked', credentialBound: false })
  await expect(page.resumeAgentRuntimeRemoteAccount(accountId)).rejects.toMatchObject({ code: 'channel_changed' })
  expect(await accounts()).toMatchObject([{ status: 'revoked' }])
})

test('a scanned code makes an account', async () => {
  const { openPage, startDevice, channels } = await openPages()
  const { page, userId } = await openPage('ada@example.com')
  startDevice(userId)
  const { flowId, qrUrl, status } = await page.startAgentRuntimeRemotePlatformQrLogin('feishu', HERE)
  expect({ qrUrl, status }).toEqual({ qrUrl: 'https://example.com/scan', status: 'pending' })
  // The platform reports the new app by itself, so the flow turns from pending to confirmed only
  // at some later poll.
  channels.platform.tell({ event: 'registered', app: APP, name: 'Studio' })
  await vi.waitFor(async () =>
    expect(await page.pollAgentRuntimeRemotePlatformQrLogin('feishu', flowId)).toMatchObject({
      status: 'confirmed',
      account: { label: 'Studio', status: 'active' },
    }),
  )
  // A flow that nobody knows counts as expired and doesn't throw.
  expect(await page.pollAgentRuntimeRemotePlatformQrLogin('feishu', 'gone')).toMatchObject({ status: 'expired' })
})
