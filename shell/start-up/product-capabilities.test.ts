import type { DeviceToolProviderRuntime } from '@quillstead/native-device-host/device-tools/provider-runtime'
import type { ProcessBootstrap } from '@quillstead/native-device-host/runtime/process-bootstrap'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import * as neighbours from './neighbours.ts'
import { createOwnerSlots, type Domains } from './owner-slots.ts'
import { createProcessBootstrapProvider } from './process-bootstrap.ts'
import { createProductCapabilities } from './product-capabilities.ts'
import type { ShellStart } from './shell-start.ts'

vi.mock('./neighbours.ts', { spy: true })

const CONNECTORS = [{ provider: 'feishu', program: '/connectors/feishu' }]

function createCapabilityRoom(tools: Partial<DeviceToolProviderRuntime> = {}) {
  const calls: string[] = []
  const events: object[] = []
  const noted =
    (what: string) =>
    async (tool: string): Promise<void> =>
      void calls.push(`${what} ${tool}`)
  const reconciler = (name: string) => ({
    markCapabilityReady: () => void calls.push(`${name} ready`),
    captureBootstrapRevision: () => void calls.push(`${name} captured`),
  })
  const deviceToolProviders = {
    async ensureInitialized(_tool, report) {
      report({ stage: 'install', progress: 50, message: 'Half' })
      return { changed: true, transactionId: 't1' }
    },
    commitUpdate: noted('commit'),
    rollBackUpdate: noted('roll back'),
    descriptor: async (id) => ({ id }),
    invalidateDescriptor: (tool) => void calls.push(`invalidate ${tool}`),
    bootstrapDescriptors: async () => [{ id: 'computer' }],
    ...tools,
  } as DeviceToolProviderRuntime
  const reconcilers = { providers: reconciler('providers'), processCapabilities: reconciler('process') }
  const slots = createOwnerSlots()
  slots.domains = {
    deviceToolProviders,
    reconcilers,
    keepAwake: { initialize: async () => ({ enabled: false }) },
    figmaCompanionInstaller: { install: () => Promise.reject(Object.assign(new Error('full'), { code: 'ENOSPC' })) },
  } as unknown as Domains
  const shell = {
    ready: Promise.resolve(),
    host: { app: { appRoot: '/app' } },
    logger: { info() {}, warn() {}, error() {} },
    runtimeEnv: { runtimeRoot: '/data/runtime' },
    resourcePath: (name: string) => name,
    process: { env: {} },
  } as unknown as ShellStart
  const capabilities = createProductCapabilities(shell, {
    slots,
    emitToRenderer: (_event, payload) => void events.push(payload as object),
  })
  const bootstrap = createProcessBootstrapProvider({
    slots,
    controlPlane: {
      createProcessBootstrap: async (request) => (await request.resolveLocalBindings()) as ProcessBootstrap,
    },
    workspaceDomain: { listWorkspaces: async () => [{ path: '/w', runtimeScopeId: 's' } as WorkspaceRecord] },
    deviceToolProviders,
    backendBridge: { runtimeBinding: async () => ({ endpoint: null, token: null }) },
    releaseSource: { runtimeBootstrap: async (ids) => ids.map((componentId) => ({ componentId, version: '1' })) },
    reconcilers,
  })
  return {
    calls,
    events,
    initialize: capabilities.initializeProductCapabilitiesForStartup,
    bootstrap: () => bootstrap({ deviceId: 'd', acceptedProcessBootstrapSchema: '1' }),
  }
}

it('tells device processes of tools and channels once these are ready', async () => {
  vi.mocked(neighbours.resolveDeviceChannelConnectors).mockResolvedValueOnce(CONNECTORS)
  const { calls, events, initialize, bootstrap } = createCapabilityRoom()
  expect(await bootstrap()).toMatchObject({ deviceProviders: [], channelConnectors: [], componentReleases: [] })
  expect(calls).toEqual(['providers captured', 'process captured'])

  const readiness = await initialize()
  expect(readiness).toEqual({
    keepAwake: { state: 'ready' },
    figma: { state: 'degraded', reasonCode: 'ENOSPC' },
    computerRuntime: { state: 'ready' },
    browserRuntime: { state: 'ready' },
    channelConnectors: { state: 'ready' },
  })
  expect(await initialize()).toBe(readiness)
  expect(calls.filter((call) => call === 'providers ready')).toHaveLength(2)
  expect(calls).toContain('process ready')
  expect(events).toMatchObject([
    { operationId: expect.stringMatching(/^computer-initial-/), tool: 'computer_use', background: true, progress: 50 },
    { operationId: expect.stringMatching(/^browser-initial-/), tool: 'browser_use', background: true, progress: 50 },
  ])
  expect(await bootstrap()).toMatchObject({
    workspaceRoots: [{ path: '/w', runtimeScopeId: 's' }],
    deviceProviders: [{ id: 'computer' }],
    channelConnectors: CONNECTORS,
    componentReleases: [{ componentId: 'computer' }],
  })
})

it('rolls back what cannot be taken over', async () => {
  const busy = Object.assign(new Error('busy'), { code: 'INSTALL_BUSY' })
  vi.mocked(neighbours.resolveDeviceChannelConnectors).mockRejectedValueOnce(busy)
  const { calls, initialize, bootstrap } = createCapabilityRoom({
    commitUpdate: () => Promise.reject(new Error('no space')),
    descriptor: () => Promise.reject(Object.assign(new Error('no answer'), { code: 'BROWSER_SILENT' })),
  })
  expect(await initialize()).toMatchObject({
    computerRuntime: { state: 'degraded', reasonCode: 'CAPABILITY_STARTUP_FAILED' },
    browserRuntime: { state: 'degraded', reasonCode: 'BROWSER_SILENT' },
    channelConnectors: { state: 'degraded', reasonCode: 'INSTALL_BUSY' },
  })
  for (const tool of ['computer_use', 'browser_use']) {
    const own = calls.filter((call) => call.endsWith(tool))
    expect(own).toEqual([`invalidate ${tool}`, `roll back ${tool}`, `invalidate ${tool}`])
  }
  expect(calls).not.toContain('providers ready')
  expect(await bootstrap()).toMatchObject({ deviceProviders: [] })
})

it('reloads the running device for a browser only when that has changed', async () => {
  vi.mocked(neighbours.resolveDeviceChannelConnectors).mockRejectedValueOnce(new Error('not installed'))
  const { calls, initialize } = createCapabilityRoom({
    ensureInitialized: async () => ({ changed: false, transactionId: '' }),
  })
  await initialize()
  expect(calls.toSorted()).toEqual(['invalidate browser_use', 'invalidate computer_use', 'providers ready'])
})
