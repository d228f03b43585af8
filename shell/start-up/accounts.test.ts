/*
 * Checks how the device slots and the model connection service follow a change of the bound
 * device. Every test builds a room with spied neighbours, binds slots through the real
 * `createDeviceSlots`, and reads the outcome from recorded calls, from `slots` or from the
 * collected warnings. The spies belong to the module and not to a test, so the tests that count
 * calls clear them first.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { DeviceSlot } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { NativeModelCredentialStore } from '../model-connections/native-model-credential-store.ts'
import { createDeviceSlots } from './device-slots.ts'
import { createModelConnections } from './model-connections.ts'
import * as neighbours from './neighbours.ts'
import { createOwnerSlots } from './owner-slots.ts'
import type { ShellStart } from './shell-start.ts'

// With `spy: true` the real functions still run while their calls are recorded. A test can
// therefore replace a single neighbour and leave the others, such as the prepared local state, as
// they are.
vi.mock('./neighbours.ts', { spy: true })

const ADA: DeviceSlot = { deviceId: 'ada', runtimeRoot: '/devices/ada' }
const BOB: DeviceSlot = { deviceId: 'bob', runtimeRoot: '/devices/bob' }

// No keyring is asked before something is to be encrypted.
const untouched = () => expect.fail('secure storage is used')
const secureStorage = { isEncryptionAvailable: untouched, encryptString: untouched, decryptString: untouched }

/** Answers nothing but that it is there. */
function vaultThat(prepare: () => Promise<void>): NativeModelCredentialStore {
  // The cast hides that there are just two members. Code under test that calls another one fails
  // with a TypeError.
  return { prepare, keepConnections: async () => {} } as unknown as NativeModelCredentialStore
}

async function createAccountRoom({ platform = 'linux', arch = 'x64', appRoot = '/source/apps/desktop' } = {}) {
  const warnings: unknown[][] = []
  vi.spyOn(console, 'info').mockReturnValue()
  const folder = await mkdtemp(path.join(tmpdir(), 'accounts-'))
  // Registered as soon as the folder exists, so that it also goes when a later step of the setup
  // throws. The databases close first because `state.db` lies in this folder.
  onTestFinished(async () => {
    await neighbours.closeAllStateDbs()
    // The recovery of interrupted changes may still be looking for some.
    await rm(folder, { recursive: true, maxRetries: 20, retryDelay: 20 })
  })
  // Set again for each room, as the default vault that is ready at once. A test puts one other
  // vault in front of it with `mockReturnValueOnce`.
  vi.mocked(neighbours.createNativeModelCredentialStore).mockImplementation(() => vaultThat(async () => {}))
  const shell = {
    isDev: true,
    process: { platform, arch },
    host: { app: { appRoot }, secureStorage, net: { fetch } },
    logger: { info() {}, warn: (...line: unknown[]) => void warnings.push(line), error() {} },
    runtimeEnv: { runtimeRoot: '/data/runtime', userDataRoot: folder, stateDbPath: path.join(folder, 'state.db') },
    resourcePath: (name: string) => path.join(appRoot, name),
  } as unknown as ShellStart
  const slots = createOwnerSlots()
  const resolveDeviceBinaryForStartup = async () => '/device'
  // `deviceSlots` and `models` need each other. The arrow in `forgetModelConnections` reads
  // `models` when it is called, so nothing may bind a slot before `models` has been assigned
  // below.
  const deviceSlots = createDeviceSlots(shell, {
    slots,
    resolveDeviceBinaryForStartup,
    forgetModelConnections: () => models.forgetModelConnections(),
  })
  const models = createModelConnections(shell, {
    probes: { conversationRendererProbeEnabled: false, vnextBaselineProbeEnabled: false },
    currentDeviceSlot: deviceSlots.currentDeviceSlot,
    resolveDeviceBinaryForStartup,
  })
  const { localState } = await neighbours.createPreparedDesktopLocalState(shell)
  slots.localState = localState
  // Since `active` answers with Ada, connections asked for before any `bind` belong to `ada`.
  vi.mocked(neighbours.createAgentRuntimeDeviceSlots).mockReturnValue({
    active: async () => ADA,
    select: async () => BOB,
    adopted: async () => undefined,
    released: async () => undefined,
  })
  return {
    slots,
    warnings,
    connections: models.ensureDesktopModelConnectionService,
    bind: (slot: DeviceSlot) => deviceSlots.bindDeviceSlot(slot, { runtimeBootstrap: async () => [] }),
    // Lists the device of each vault in the order of creation, so its length also tells how many
    // were opened.
    vaults: () => vi.mocked(neighbours.createNativeModelCredentialStore).mock.calls.map(([{ deviceId }]) => deviceId),
    // The owner is asked when this helper runs and not when the service was made. After a switch
    // it therefore shows whether an earlier service still answers with its own owner.
    owners: () =>
      vi
        .mocked(neighbours.createDesktopModelConnectionService)
        .mock.calls.map(([{ localOwnerService }]) => localOwnerService.requireCurrentOwner().localOwnerId),
  }
}

it('keeps the connections of a device until another account brings its own', async () => {
  vi.clearAllMocks()
  const { slots, connections, bind, vaults, owners } = await createAccountRoom()
  // Both calls start before either has finished, so they must join one opening.
  const [first, joined] = await Promise.all([connections(), connections()])
  await bind(ADA)
  const client = slots.componentHostClient
  // A copy with equal fields counts as the same device. Comparing by identity would drop the
  // connections here.
  await bind({ ...ADA })
  expect([joined, await connections()]).toEqual([first, first])
  expect(slots.componentHostClient).toBe(client)

  await bind(BOB)
  expect(await connections()).not.toBe(first)
  expect(slots.componentHostClient).not.toBe(client)
  // One entry for each account shows that neither the second caller nor the repeated binding
  // opened another vault.
  expect([vaults(), owners()]).toEqual([
    ['ada', 'bob'],
    ['device-ada', 'device-bob'],
  ])
})

it('gives nobody after a switch the connections that were being opened for the earlier account', async () => {
  vi.clearAllMocks()
  const { connections, bind, vaults } = await createAccountRoom()
  const vault = Promise.withResolvers<void>()
  // This vault stays in preparation until the test resolves it, which holds Ada's opening in
  // flight across the switch.
  vi.mocked(neighbours.createNativeModelCredentialStore).mockReturnValueOnce(vaultThat(() => vault.promise))
  const early = connections()
  // The switch must wait until Ada's vault has been asked for. Otherwise the early call might find
  // Bob's slot already bound.
  await vi.waitFor(() => expect(vaults()).toEqual(['ada']))
  await bind(BOB)
  const late = connections()
  // Ada's opening ends after Bob's has begun. The early caller still gets an answer, but it must
  // not replace the connections that later callers share.
  vault.resolve()
  expect(await early).not.toBe(await late)
  expect(await connections()).toBe(await late)
})

it('opens the connections again after a failure, and tells of it', async () => {
  const { connections, warnings } = await createAccountRoom()
  const locked = vaultThat(() => Promise.reject(new Error('vault is locked')))
  // Used for one call. The next attempt gets the default vault of the room and can succeed,
  // provided the rejected opening was not kept.
  vi.mocked(neighbours.createNativeModelCredentialStore).mockReturnValueOnce(locked)
  await expect(connections()).rejects.toThrow('vault is locked')
  expect(warnings).toEqual([['[startup] model connection service is degraded', 'vault is locked']])
  await expect(connections()).resolves.toBeDefined()
})

it('provides a development executor once for each root, on the machines that have one', async () => {
  vi.clearAllMocks()
  // Replaces the installation, so that the test sees the arguments and nothing is installed.
  vi.mocked(neighbours.installDevelopmentExecutor).mockResolvedValue({ environmentDigest: '', installation: '' })
  const folder = await mkdtemp(path.join(tmpdir(), 'source-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const sourceRoot = path.join(folder, 'agent-runtime/dist/hosted-executor')
  const appRoot = path.join(folder, 'apps/desktop')
  const mac = await createAccountRoom({ platform: 'darwin', arch: 'arm64', appRoot })
  // At this moment `current.json` doesn't exist, so nothing is installed. The loop below shows
  // that this attempt doesn't count as done for Ada's root.
  await mac.bind(ADA)
  await mkdir(sourceRoot, { recursive: true })
  await writeFile(path.join(sourceRoot, 'current.json'), '{}')
  // Here the file exists, but the room has the default platform `linux` with `x64`, so again
  // nothing is installed.
  const other = await createAccountRoom({ appRoot })
  await other.bind(ADA)
  expect(neighbours.installDevelopmentExecutor).not.toHaveBeenCalled()

  // Three bindings lead to two calls: Ada's root, Bob's root, and none for Ada's second turn.
  for (const slot of [ADA, BOB, ADA]) await mac.bind(slot)
  expect(vi.mocked(neighbours.installDevelopmentExecutor).mock.calls).toEqual(
    [ADA, BOB].map(({ runtimeRoot }) => [{ sourceRoot, runtimeRoot }]),
  )
})
