/*
 * Builds a market runtime whose plug-in answers are fixed by one state word, so a page can be
 * drawn in a given situation without a running agent. The word goes to helpers that choose the
 * provider statuses, the Figma server record and the canvas writer's answers, and playMarket
 * receives the result. A word that no branch knows falls through to the ordinary case. No action
 * stores anything, so the list reads the same after a press as before it.
 */
import type { CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { toolServer } from '../../../renderer/features/market/mcp/tool-servers.fixture.ts'
import type { MarketClient, SkillMarketRuntime } from '../../../renderer/features/market/owner/market-runtime.ts'
import { builtinPluginDefinitions } from '../../../renderer/features/device-tools/index.ts'
import {
  derivePluginState,
  type McpServerRecord,
  type PluginIntegrationSnapshot,
  type PluginState,
} from '../../../renderer/features/plugins/index.ts'
import { playMarket } from './play-market.ts'

const READY: DeviceToolProviderStatus = {
  installed: true,
  provisioned: true,
  enabled: true,
  operation_ok: true,
  current_version: '1.4.0',
  checked_latest: true,
  update_available: false,
}
/**
 * Only words that change the `cua-driver` provider have an entry. For others the lookup is
 * undefined, and pluginsIn falls back to a provider that is ready but disabled.
 */
const COMPUTER: Partial<Record<string, DeviceToolProviderStatus>> = {
  missing: { installed: false, error: 'The program for computer use is missing. Install the application again' },
  unsupported: { supported: false, installed: false },
  updating: { ...READY, update_available: true, latest_version: '1.5.0' },
  forbidden: { ...READY, permission_ready: false },
}

/**
 * `part` is spread last, so a caller's fields win over the origin, owner and tool count given
 * here.
 */
const figmaServer = (name: string, part: Partial<McpServerRecord>) =>
  toolServer(name, { origin: 'quillstead_plugin', ownerId: 'figma', discoveredToolCount: 7, ...part })

/** Mara's plug-ins. The browser is on, and each state says how the others are. */
function pluginsIn(state: string): PluginState[] {
  const providers = new Map([
    ['browser-use', READY],
    ['cua-driver', COMPUTER[state] ?? { ...READY, enabled: false }],
  ])
  const closed = {
    connected: false,
    lastErrorCode: 'external_runtime_unavailable',
    runtimeState: 'failed',
  } as const
  // The Figma server is in the list in each state. Only 'figma-closed' marks it as failed;
  // otherwise the override is empty and the defaults of figmaServer stand.
  const servers = [figmaServer('quillstead-figma-desktop', state === 'figma-closed' ? closed : {})]
  return builtinPluginDefinitions.map((plugin) => derivePluginState(plugin, servers, null, providers))
}

/** Plays what the plug-ins work by. Nothing that is pressed changes them. */
export function playPlugins(state: string): SkillMarketRuntime {
  const isDenied = state === 'forbidden'
  return playMarket({
    capabilityMarket: {
      async listPlugins() {
        if (state === 'unreadable') throw new Error('The agent isn’t there.')
        // An async function adopts the promise it returns, so returning never() keeps the caller's
        // own promise pending too.
        return state === 'loading' ? never() : pluginsIn(state)
      },
      setPluginEnabled: () => never(),
      testPluginConnection: () => never(),
      async installPluginRuntime() {
        // Uses the text of the `missing` status, so the failed installation and the status say the
        // same. The assertions are needed because the record and its error are typed as optional.
        throw new Error(COMPUTER.missing!.error!)
      },
      updatePluginRuntime(_plugin, _scope, onProgress) {
        // Reports a single step at 40 and then stays pending, which holds the page in the middle
        // of a download.
        onProgress?.({ tool: 'computer_use', stage: 'downloading', progress: 40, message: '' })
        return never()
      },
      ...(state === 'by-account' && {
        integrationConnections: {
          // GMAIL is declared further down. That works because it is read when the method is
          // called, after the module has loaded.
          read: async () => GMAIL,
          connect: () => never(),
          disable: () => never(),
          newCommandId: () => crypto.randomUUID(),
        },
      }),
    },
    client: {
      ...playCanvasWriter(state),
      systemPermissions: {
        // Must agree with the `forbidden` provider status, where `permission_ready` is false: only
        // screen recording is denied, while accessibility stays granted.
        read: async () => ({
          screenRecording: { state: isDenied ? 'denied' : 'granted', canPrompt: true },
          accessibility: { state: 'granted', canPrompt: true },
        }),
        request: () => never(),
        open: async () => {},
      },
    },
    ...(state === 'elsewhere' && {
      pluginDeviceManagement: {
        supports: () => true,
        read: async () => ({
          installed: true,
          enabled: false,
          version: '1.4.0',
          activationPending: false,
          canInstall: false,
          canUpdate: true,
          canEnable: true,
          canDisable: false,
        }),
        install: () => never(),
        // `read` offers enabling through `canEnable`, so this rejection can be reached from the
        // page.
        setEnabled: () => Promise.reject(new Error('The device is silent.')),
      },
      mcpAgentAccess: {
        // The three tools cover three cases: selected, on at the host but not selected, and off at
        // the host.
        read: async () => ({
          enabled: true,
          current: true,
          canEnable: true,
          tools: [
            { name: 'get_metadata', description: 'Pages and layers of a file', selected: true, hostEnabled: true },
            {
              name: 'get_screenshot',
              description: 'A picture of what is selected',
              selected: false,
              hostEnabled: true,
            },
            { name: 'get_figjam', description: 'What is on a board', selected: false, hostEnabled: false },
          ],
        }),
        save: () => Promise.reject(new Error('The device is silent.')),
      },
    }),
  })
}

const GMAIL: PluginIntegrationSnapshot = {
  pluginId: 'gmail',
  connectionId: 'account',
  status: 'not_connected',
  existingAccounts: [{ id: 'mara', label: 'mara@lindqvist.example' }],
}

function playCanvasWriter(state: string): Partial<MarketClient> {
  // Two flags give three stages: neither is set by default, 'figma-old' is connected without full
  // duplex, and 'figma-ready' has both.
  const status: Partial<CanvasWriterStatus> = {
    companionConnected: state === 'figma-old' || state === 'figma-ready',
    fullDuplexReady: state === 'figma-ready',
  }
  return {
    // The cast hides that only two fields are filled. Code that reads another field of the status
    // gets undefined.
    getFigmaCanvasWriterStatus: async () => status as CanvasWriterStatus,
    // Only 'figma-old' reports the path as copied and Figma as opened. In other states that
    // succeed, both are false while `revealed` stays true.
    async installFigmaCanvasWriter() {
      if (state === 'figma-refused') throw new Error('The Figma canvas writer is not available in this version')
      return {
        changed: true,
        manifestPath: '/home/mara/.local/share/Quillstead/figma-canvas-writer/manifest.json',
        pathCopied: state === 'figma-old',
        revealed: true,
        figmaOpened: state === 'figma-old',
        version: '1.0.0',
      }
    },
  }
}

/**
 * Never settles, so whoever awaits it stays in the waiting state. Promise<never> fits where a
 * promise of another type is expected, which lets one helper serve many methods.
 */
function never(): Promise<never> {
  return new Promise(() => {})
}
