/*
 * Runs the real main registration against the registry of a bridge room, with the neighbours
 * replaced by registrars whose commands answer their own payload. One test covers registration as
 * a whole, including a registrar that throws; the other generates random commands and payloads for
 * a page's bridge. Both build their own room, so commands registered in one test do not reach the
 * other. Diagnostics and desktop HTTP commands are registered while the room is built, before a
 * test calls `register`.
 */
import * as fc from 'fast-check'
import { expect, it, vi } from 'vitest'
import { createBridgeRoom } from '../bridge/bridge.fixture.ts'
import { isQuillsteadIpcFailure } from '../bridge/ipc-failure.ts'
import { createDesktopHttpTransport } from '../owners/desktop-http-transport.ts'
import type { AnyCommandRegistry } from '../registry/any-commands.fixture.ts'
import { QUILLSTEAD_KNOWN_COMMANDS, QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS } from '../registry/command-families.ts'
import { QUILLSTEAD_COMMAND_SCHEMAS } from '../registry/payload-schemas.ts'
import { registerDesktopHttpCommands } from './desktop-http.ts'
import { registerDiagnosticsCommands } from './diagnostics.ts'
import type { MainCommandDependencies } from './main-command-dependencies.ts'
import { registerQuillsteadMainCommands, type MainCommandRegistrar, type NeighbourRegistrars } from './main-commands.ts'

it('registers every known command, or none at all', () => {
  const { room, register } = createCommandRoom()
  // Not an empty list: the diagnostics and desktop HTTP commands are already in it, and they have
  // to survive the failed attempt.
  const before = room.registry.listCommands()
  // The model connections come twelfth of thirteen registrars, so eleven have already run when
  // this throws and there is something to undo.
  const failing = () => {
    throw new Error('no vault')
  }
  expect(() => register({ modelConnections: failing })).toThrow('no vault')
  expect(room.registry.listCommands()).toEqual(before)
  // The second attempt uses the same registry, so it succeeds only if the first left no name
  // taken. `toEqual` also compares the order of the names.
  register()
  expect(room.registry.listCommands().commands).toEqual(QUILLSTEAD_KNOWN_COMMANDS)
})

it('gives a structured answer to whatever a page sends', async () => {
  const { room, register } = createCommandRoom()
  register()
  const { bridge } = await room.openPage()
  // These options go beyond what JSON can carry, such as maps, typed arrays, arrays with holes and
  // objects without a prototype.
  const anything = fc.anything({
    withBigInt: true,
    withDate: true,
    withMap: true,
    withSet: true,
    withTypedArray: true,
    withSparseArray: true,
    withNullPrototype: true,
  })
  // `chain` picks the command first, because the fields worth generating depend on it.
  const calls = fc.constantFrom(...QUILLSTEAD_KNOWN_COMMANDS).chain((command) => {
    // A command without a schema gives an empty list, and its record is then always `{}`.
    const fields = Object.keys(QUILLSTEAD_COMMAND_SCHEMAS[command]?.fields ?? {})
    // No key is required, so for two fields a payload may hold neither, one or both. Known names
    // with odd values get further than random keys would.
    const namedFields = fc.record(Object.fromEntries(fields.map((name) => [name, anything])), { requiredKeys: [] })
    return fc.tuple(fc.constant(command), fc.oneof(anything, namedFields))
  })
  await fc.assert(
    fc.property(calls, async ([command, payload]) => {
      const answer = await bridge.invokeResult(command, payload)
      expect(isQuillsteadIpcFailure(answer) ? answer.error.message : '').not.toMatch(SIGN_OF_A_CRASH)
    }),
    { seed: 11, numRuns: 3000 },
  )
})

/**
 * Wording typical of the engine's own errors, as in "x is not a function" or "Cannot read
 * properties of undefined". A deliberate message that contains one of these pieces would match
 * too.
 */
const SIGN_OF_A_CRASH = /undefined|not a function|not iterable|Cannot /

/** The registry as the start fills it. Commands of neighbours answer the payload that reaches them. */
function createCommandRoom() {
  const room = createBridgeRoom()
  const { host, registry } = room
  const desktopHttpTransport = createDesktopHttpTransport({ net: host.net, diagnostic: () => undefined })
  registerDiagnosticsCommands(registry, {
    diagnosticService: { call: async (request) => request as never, close: async () => undefined },
    controlPlane: {
      configureSession: () => undefined,
      clearSession: () => undefined,
      establishDiagnosticAccount: async () => ({ accountId: 'a1' }),
    },
    productApiOrigin: 'https://api.quillstead.example',
    isDev: true,
  })
  registerDesktopHttpCommands(registry, { desktopHttpTransport })

  // The cast hides from the compiler that only part of the bag is filled. A command that begins to
  // read another member gets undefined here until it is added.
  const deps = {
    app: host.app,
    runtimeEnv: { userDataRoot: '/data' },
    screen: host.screen,
    shell: host.system,
    clipboard: host.system,
    execFileAsync: host.processes.run,
    getMainWindow: () => null,
    openNewWindow: () => null,
    ambientCueClaims: { claim: () => true },
    desktopHttpTransport,
    quillsteadPluginSkillArchiveManager: { prepareArchives: (request: object) => request },
    damageReports: { list: async () => [], reveal: async () => {}, settle: async () => {} },
    appUpdater: {
      getState: vi.fn(),
      getInstallationId: vi.fn(),
      checkForUpdates: vi.fn(),
      downloadUpdate: vi.fn(),
      quitAndInstall: vi.fn(),
    },
  } as unknown as MainCommandDependencies

  // Looks up the group by its label and registers each of its names. A label that matches no group
  // registers nothing, which then shows as a gap in the comparison with the known commands.
  const neighbour = (label: string): MainCommandRegistrar => {
    const group = QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS.find((group) => group.label === label)
    return (registry) =>
      group?.commands.forEach((name) => (registry as AnyCommandRegistry).register(name, (payload) => payload))
  }
  const neighbours: NeighbourRegistrars = {
    // A fallback serves a whole prefix, so the names it stands for are given separately, filtered
    // from the known commands by that same prefix.
    domainFallbacks: (registry) =>
      registry.registerFallback('quillstead_workspace_', (_command, payload) => ({ handled: true, value: payload }), {
        commandNames: QUILLSTEAD_KNOWN_COMMANDS.filter((name) => name.startsWith('quillstead_workspace_')),
      }),
    browserUse: neighbour('browser-use'),
    workspaceFiles: neighbour('workspace-files'),
    hostedDeviceResources: neighbour('hosted-device-resources'),
    computerUse: neighbour('computer-use'),
    taskHubExternalLinks: neighbour('task-hub-external-links'),
    deviceToolProviders: neighbour('device-tool-providers'),
    modelConnections: neighbour('model-connections'),
    localAttachments: neighbour('local-attachments'),
  }
  // `changes` is spread last, so a test can replace one neighbour and keep the others.
  const register = (changes: Partial<NeighbourRegistrars> = {}) =>
    registerQuillsteadMainCommands(registry, deps, { ...neighbours, ...changes })
  return { room, register }
}
