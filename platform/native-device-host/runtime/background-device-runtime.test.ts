/*
 * Drives `BackgroundDeviceRuntime` against real device processes started from `DEVICE_PROGRAM`,
 * with the account, device slots and bootstrap supplied by the test. `createRuntime` builds one
 * runtime as an application process would have it, and two of them on the same folder play two
 * applications that share a device. The tests kill, freeze, detach and stop those processes and
 * compare process and instance ids to tell a surviving process from a new one. Every runtime is
 * kept in a shared list, so that the cleanup can stop its device before the folder is removed.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { DEVICE_PROGRAM } from '@quillstead/agent-device/src/device-program.fixture'
import { readEndpoint } from '@quillstead/agent-device/wire/endpoint'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DeviceHostError } from '../errors.ts'
import { BackgroundDeviceRuntime, type BackgroundDeviceRuntimeOptions } from './background-device-runtime.ts'
import type { ProcessBootstrap } from './process-bootstrap.ts'
let folder = ''
/**
 * Filled by `createRuntime` and emptied after each test, also when an assertion has failed, so
 * that no device outlives its test.
 */
const runtimes: BackgroundDeviceRuntime[] = []

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'device-runtime-'))
  // Long enough that a detached device is still there when a test looks for it again. The test
  // about a process without an application sets it to 0.
  vi.stubEnv('QUILLSTEAD_AGENT_DEVICE_LINGER_MS', '60000')
  // Killed devices leave their socket behind.
  vi.stubEnv('TMPDIR', folder)
})

afterEach(async () => {
  // Taking the runtimes out of the list keeps the next test from stopping them again. The stops
  // are awaited before the folder goes, since the devices work in it.
  await Promise.all(runtimes.splice(0).map((runtime) => runtime.stop()))
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

/**
 * Holds just what these tests need, hence the cast. The provider adds the device id on each call.
 */
const bootstrap = {
  actor: { tenantId: 't', principalId: 'p', principalKind: 'USER' },
  keyring: { keyringId: 'k', keys: {} },
  workspaceRoots: [],
  desktopBridge: { endpoint: null, token: null },
  deviceProviders: [],
} as unknown as ProcessBootstrap

/** A runtime as one application process has it; `account` is who is signed in. */
function createRuntime(more: Partial<BackgroundDeviceRuntimeOptions> = {}, account = { id: randomUUID() }) {
  // Which device an account has in this runtime. The map belongs to one `createRuntime` call, so
  // two runtimes don't learn of each other's choices.
  const slots = new Map<string, string>()
  const deviceSlots = {
    async select({ accountId }: { accountId: string }) {
      // The first account gets `first`, which is also the id and root given to the constructor
      // below; later accounts get random ones. An account seen before keeps its device until
      // `released` replaces the id.
      const deviceId = slots.get(accountId) ?? (slots.size === 0 ? 'first' : randomUUID())
      slots.set(accountId, deviceId)
      return { deviceId, runtimeRoot: path.join(folder, deviceId) }
    },
    adopted: vi.fn(async () => {}),
    released: vi.fn(async ({ accountId }: { accountId: string }) => void slots.set(accountId, randomUUID())),
  }
  const runtime = new BackgroundDeviceRuntime({
    deviceSlots,
    officeRuntime: { previewPresentation: async () => ({}) },
    binaryPath: DEVICE_PROGRAM,
    runtimeRoot: path.join(folder, 'first'),
    deviceId: 'first',
    controlPlane: {
      // Reads the id at the time of the call, so a test signs in somebody else by assigning
      // `account.id`.
      account: async () => ({ apiOrigin: 'https://cloud.test', accountId: account.id }),
      enrolDevice: async () => 'enrolled',
    },
    desktopBridgeProvider: async () => ({ endpoint: null, token: null }),
    processBootstrapProvider: async ({ deviceId }) => ({ ...bootstrap, deviceId }),
    ...more,
  })
  runtimes.push(runtime)
  return { runtime, deviceSlots, account }
}

/** A process that has ended is in the system's list until this one has taken note. */
async function hasEnded({ pid }: { pid: number | null }): Promise<void> {
  // Signal 0 delivers nothing and just checks that the process exists; the call throws once it is
  // gone. It is repeated because the end takes a moment.
  await vi.waitFor(() => expect(() => process.kill(pid!, 0)).toThrow())
}

test('the core starts without an account, and the product in the same process', async () => {
  const { runtime, deviceSlots } = createRuntime()
  const ready = vi.fn()
  runtime.on('ready', ready)
  const core = await runtime.startLocalCore()
  // The two kinds of readiness are separate: the process already runs, while the product, which
  // needs an account, is still stopped.
  expect(core).toMatchObject({ phase: 'stopped', ready: false, process: { ready: true, restartCount: 0 } })
  // Until the product has started there is no client to hand out, even though a process is there.
  expect(() => runtime.runtimeServiceClient()).toThrow(expect.objectContaining({ code: 'RUNTIME_NOT_READY' }))
  expect(() => runtime.productContext()).toThrow(expect.objectContaining({ retryable: true }))

  const status = await runtime.start()
  expect(status).toMatchObject({ phase: 'ready', ready: true, lastFailure: null, startupProgress: null })
  // The same pid shows that the product was added to the running core instead of replacing it.
  expect(status.process).toMatchObject({ pid: core.process.pid, channelConfigurationApplied: true })
  expect(ready).toHaveBeenCalledExactlyOnceWith(status)
  expect(deviceSlots.adopted).toHaveBeenCalledWith(expect.objectContaining({ deviceId: 'first' }))
  expect(runtime.productContext()).toMatchObject({
    executionGrantTrustRoot: { verified: true },
    osVaultModelCredentialBinding: { verified: true, fingerprint: expect.stringMatching(/^[0-9a-f]{64}$/) },
  })
  expect(await runtime.runtimeServiceClient().terminalList({})).toEqual({ sessions: [] })

  // A start of something already running succeeds but doesn't announce `ready` a second time.
  await runtime.start()
  expect(ready).toHaveBeenCalledOnce()
})

test('a running process is told what has changed, one thing after the other, and works on', async () => {
  const keyring = { keyringId: 'first', keys: {} }
  // Counts the provider calls in progress. Each raises it, waits 5 ms and lowers it, so two that
  // overlap would find 2 and fail the expectation.
  let asked = 0
  const processBootstrapProvider = vi.fn(async ({ deviceId }: { deviceId: string }) => {
    expect(++asked).toBe(1)
    await delay(5)
    asked -= 1
    return { ...bootstrap, deviceId, keyring: { ...keyring } }
  })
  const { runtime } = createRuntime({ processBootstrapProvider })
  // Without a running process there is nobody to tell, which is answered with false and isn't an
  // error.
  expect(await runtime.renewBootstrap()).toBe(false)
  const { process: device } = await runtime.start()
  const client = runtime.runtimeServiceClient()
  // The provider hands out a copy of the keyring, so this change reaches the device through a
  // renewal and not through a shared object.
  keyring.keyringId = 'second'
  const tools = [{ id: 'browser_use' }]
  // Called together on purpose: the runtime has to put them in a row itself, which the counter
  // above checks.
  await Promise.all([
    runtime.renewBootstrap(),
    runtime.activateDeviceProviderGeneration(tools),
    runtime.renewBootstrap(),
  ])
  expect(runtime.productContext()).toMatchObject({ executionGrantTrustRoot: { keyringId: 'second' } })
  // It has no program that reaches messengers, and says so by itself.
  await vi.waitFor(() => expect(runtime.status().process).toEqual({ ...device, channelRuntimeState: 'disabled' }))
  // Clients handed out earlier have to stay usable after a renewal, so it must be the very same
  // object.
  expect(runtime.runtimeServiceClient()).toBe(client)
  expect(await client.terminalList({})).toEqual({ sessions: [] })

  processBootstrapProvider.mockRejectedValueOnce(new Error('no bootstrap'))
  asked = 0
  await expect(runtime.renewBootstrap()).rejects.toThrow('no bootstrap')
  // The stop may end this renewal with a rejection or with false, and both count. Catching at once
  // also keeps the rejection from going unhandled while the stop is awaited.
  const overtaken = runtime.renewBootstrap().catch(() => false)
  await runtime.stop()
  expect(await overtaken).toBe(false)
  expect(runtime.status().ready).toBe(false)
})

test('a detached process is found again, also by another application process; a stopped one is gone', async () => {
  const earlier = createRuntime()
  const { process: first } = await earlier.runtime.start()
  // Detaching lets go of the process without ending it, in contrast to `stop` further down.
  expect((await earlier.runtime.detach()).phase).toBe('detached')

  // A second runtime with the same account and folder, as after a restart of the application.
  const { runtime } = createRuntime({}, earlier.account)
  // The same instance id means that the process was taken over, and so no restart is counted.
  expect((await runtime.start()).process).toMatchObject({ runtimeInstanceId: first.runtimeInstanceId, restartCount: 0 })
  await runtime.stop()
  await hasEnded(first)
  // After a stop no endpoint may be left in the root, or a later start would try to reach a
  // process that is gone.
  expect(await readEndpoint(path.join(folder, 'first'))).toBeNull()
  // The same runtime starts a second process here, which counts as one restart.
  expect((await runtime.start()).process).toMatchObject({ restartCount: 1 })
})

test('killed processes in a row', async () => {
  const { runtime } = createRuntime()
  const instances = new Set<unknown>()
  for (let round = 0; round < 5; round++) {
    const { process: device } = await runtime.start()
    instances.add(device.runtimeInstanceId)
    // Fetched before the kill, to see that a client whose process is lost rejects with a retryable
    // error instead of waiting for an answer.
    const lost = runtime.runtimeServiceClient()
    // SIGKILL can't be caught, so the device has no chance to tidy up or say goodbye, and the
    // runtime has to notice the loss by itself.
    process.kill(device.pid!, 'SIGKILL')
    await vi.waitFor(() => expect(runtime.status().ready).toBe(false))
    expect(runtime.lastFailure()).toEqual({ startupCause: { code: 'DEVICE_HOST_UNAVAILABLE' } })
    await expect(lost.terminalList({})).rejects.toMatchObject({ code: 'UNAVAILABLE', retryable: true })
  }
  // Five different ids for five rounds: each start made a new process and none found a dead one.
  expect(instances.size).toBe(5)
})

test('a damaged ledger makes room for a new one, and is kept', async () => {
  const { runtime } = createRuntime()
  const state = path.join(folder, 'first/state')
  await mkdir(state, { recursive: true })
  // 4,000 bytes that are no database, put in place before the first start. The folder is that of
  // the device `first`, where the runtime will look.
  await writeFile(path.join(state, 'ledger.db'), 'torn'.repeat(1000))
  expect(await runtime.start()).toMatchObject({ ready: true })
  // The damaged file is renamed, not deleted, and its content is compared below. Exactly one such
  // file may appear.
  const kept = (await readdir(state)).filter((name) => name.startsWith('ledger.db.damaged-') && name.endsWith('Z'))
  expect(kept).toHaveLength(1)
  expect(await readFile(path.join(state, kept[0]!), 'utf8')).toContain('torn')
})

test('a root has one process, whoever starts how many', async () => {
  const { runtime, account } = createRuntime()
  const { runtime: other } = createRuntime({}, account)
  // Two runtimes and both kinds of start race for one root. Whoever loses has to join the winner's
  // process, so the four answers name a single instance.
  const started = await Promise.all([runtime.startLocalCore(), other.start(), runtime.start(), other.startLocalCore()])
  expect(new Set(started.map(({ process: { runtimeInstanceId } }) => runtimeInstanceId)).size).toBe(1)
})

test('a stop overtakes starts, and nothing of them stays', async () => {
  const { runtime } = createRuntime()
  const started = [runtime.startLocalCore(), runtime.start()]
  // Attached before the stop is awaited, because the starts reject during it and would otherwise
  // count as unhandled rejections.
  const outcomes = Promise.allSettled(started)
  const stopped = await runtime.stop()
  // Being overtaken isn't a failure of the device, so `lastFailure` stays null although both
  // starts reject.
  expect(stopped).toMatchObject({ ready: false, lastFailure: null, process: { ready: false } })
  for (const outcome of await outcomes) {
    expect(outcome).toMatchObject({ reason: { code: 'DEVICE_HOST_UNAVAILABLE', retryable: true } })
  }
  // A plain stop isn't final, and the same runtime can start again.
  expect((await runtime.start()).ready).toBe(true)

  // The application ends, and somebody is just about to start the device again.
  await Promise.all([runtime.stop(), runtime.detach({ isLast: true })])
  // Detaching with `isLast` is final, unlike the stop before it: a later start is refused and no
  // process comes up.
  await expect(runtime.start()).rejects.toMatchObject({ code: 'DEVICE_HOST_UNAVAILABLE' })
  expect(runtime.status().process.ready).toBe(false)
})

test('a stop doesn’t wait for a process that hangs', async () => {
  const { runtime } = createRuntime()
  const { process: device } = await runtime.startLocalCore()
  // SIGSTOP freezes the process but leaves it alive, so it still exists for the system while it
  // answers nothing.
  process.kill(device.pid!, 'SIGSTOP')
  // The expectation is attached at once, so the rejection that comes with the stop already has a
  // handler.
  const started = expect(runtime.start()).rejects.toMatchObject({ code: 'DEVICE_HOST_UNAVAILABLE' })
  // Gives the start time to get as far as waiting for the frozen process before the stop arrives.
  await delay(200)
  await runtime.stop()
  await started
  // A frozen process can't act on a request to end, so the stop has to end it without its help.
  await hasEnded(device)
})

test('each account has its own process, and a foreign device is left', async () => {
  const enrolDevice = vi.fn(async (): Promise<'enrolled' | 'actor_changed'> => 'enrolled')
  const account = { id: randomUUID() }
  const controlPlane = {
    account: async () => ({ apiOrigin: 'https://cloud.test', accountId: account.id }),
    enrolDevice,
  }
  const { runtime, deviceSlots } = createRuntime({ controlPlane })
  const { process: first } = await runtime.start()
  account.id = randomUUID()
  // Applies to the next enrolment alone. The second account's first device is refused, and the
  // attempt after it gets `enrolled` again, so the start succeeds with another device.
  enrolDevice.mockResolvedValueOnce('actor_changed')
  const { process: second } = await runtime.start()
  expect(deviceSlots.released).toHaveBeenCalledWith(expect.objectContaining({ reason: 'actor_changed' }))
  expect(second.runtimeInstanceId).not.toBe(first.runtimeInstanceId)
  // The first account's process must not stay behind once somebody else is signed in.
  await hasEnded(first)
})

test('a working device goes on while the cloud is away, and a start says why it failed', async () => {
  const away = new DeviceHostError('DEVICE_CONTROL_PLANE_UNAVAILABLE', 'away', { retryable: true })
  const account = vi.fn(async () => ({ apiOrigin: 'https://cloud.test', accountId: 'a' }))
  const { runtime } = createRuntime({ controlPlane: { account, enrolDevice: async () => 'enrolled' } })
  account.mockRejectedValueOnce(away)
  // The very same error has to arrive, not a wrapped one, so that callers can still branch on its
  // code and `retryable`.
  await expect(runtime.start()).rejects.toBe(away)
  expect(runtime.lastFailure()).toEqual({ startupCause: { code: away.code } })
  // A start that succeeds clears the failure of the one before.
  expect((await runtime.start()).lastFailure).toBeNull()
  // The same outage as above, but now the device is already running, and the start answers ready
  // instead of failing.
  account.mockRejectedValueOnce(away)
  expect((await runtime.start()).ready).toBe(true)
})

test('without an application the process ends', async () => {
  // Replaces the minute set before each test, so the device ends as soon as no application is
  // attached.
  vi.stubEnv('QUILLSTEAD_AGENT_DEVICE_LINGER_MS', '0')
  const { runtime } = createRuntime()
  const { process: device } = await runtime.start()
  await runtime.detach()
  await hasEnded(device)
  // The device writes this log itself, so the entry shows that it ended in good order and wasn't
  // killed.
  const log = await readFile(path.join(folder, 'first/state/logs/background-host.log'), 'utf8')
  expect(log).toContain('"event":"ending"')
})

test('an account that is deleted leaves its device behind, for another one with the same address', async () => {
  const { runtime, deviceSlots, account } = createRuntime()
  const before = (await runtime.start()).process
  // Read before retiring, because afterwards the account's slot holds a new id.
  const { deviceId } = runtime.productContext()
  await runtime.retire()
  await hasEnded(before)
  expect(deviceSlots.released).toHaveBeenCalledWith(
    expect.objectContaining({ accountId: account.id, deviceId, reason: 'retired' }),
  )
  // The account id is unchanged here. Just the release made room, so a different device id shows
  // that the old device isn't picked up again.
  await runtime.start()
  expect(runtime.productContext().deviceId).not.toBe(deviceId)
})
