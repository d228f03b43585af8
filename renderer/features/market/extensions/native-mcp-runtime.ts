/*
 * Installs, reads and removes components that run as MCP servers, by comparing three things: the
 * bundle digest that is published, the one the device has active, and the one its server was made
 * from. Installing has the device fetch the bundle, polls its receipt until the digests agree,
 * makes the server, checks that it runs and only then switches it on. Nothing is kept between
 * calls; each one asks the market and the device again. The signal is checked after the readings,
 * so an aborted operation stops before its next step.
 */
import * as v from 'valibot'
import type { McpComponentReceipt } from '@quillstead/agent-protocol/local_runtime'
import { bytesToHex } from '@quillstead/types/digests'
import type { PlainMessage } from '@quillstead/types/plain-message'
import type { McpManagementSnapshot, McpServerRecord } from '../../plugins/index.ts'
import { type MarketScheduler, throwIfOperationAborted, waitOneSecond } from '../base/market-scheduler.ts'
import type { SkillMarketRuntime } from '../owner/market-runtime.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { ExtensionToolPolicyRow } from '../service/extension-connection.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'
import {
  componentError,
  isOnCurrentRelease,
  MAX_INSTALLATION_MS,
  type NativeComponentRuntime,
  NO_COMPONENT,
  stillInstalling,
} from './native-component.ts'

/** Components that are tool servers. The device keeps their bundles, and runs each as a server of its own name. */
export function createNativeMcpRuntime(
  market: ExtensionMarketClient,
  scheduler: MarketScheduler,
  { capabilityMarket }: Pick<SkillMarketRuntime, 'capabilityMarket'>,
): NativeComponentRuntime | undefined {
  const { nativeComponents } = capabilityMarket
  if (!nativeComponents) return undefined

  async function findNamesake(componentId: string, signal: AbortSignal): Promise<McpServerRecord | undefined> {
    const servers = await capabilityMarket.listMcp()
    throwIfOperationAborted(signal)
    // Goes by name alone, so component 'notes' finds 'market.notes' whoever owns it. Callers have
    // to check the owner with isOfComponent.
    return servers.find(({ name }) => name === `market.${componentId}`)
  }

  async function findServer(componentId: string, signal: AbortSignal): Promise<McpManagementSnapshot | undefined> {
    const server = await findNamesake(componentId, signal)
    if (!server) return undefined
    // Throwing keeps read, install and setToolEnabled from working on a server that merely has the
    // same name.
    if (!isOfComponent(server, componentId)) throw new Error('MCP name belongs to another source')
    const snapshot = await capabilityMarket.inspectMcp(server)
    throwIfOperationAborted(signal)
    return snapshot
  }

  async function readReceipt(componentId: string, signal: AbortSignal, requestId?: string): Promise<ComponentReceipt> {
    // The answer comes from outside this code, so its shape is checked before a field is used, and
    // below that it is about the component asked for.
    const receipt = v.parse(componentReceipt, await nativeComponents!.receipt(componentId, requestId))
    throwIfOperationAborted(signal)
    if (receipt.componentId !== componentId) throw new Error('Component receipt mismatch')
    return receipt
  }

  async function readPublishedBundle(entry: ExtensionCatalogueEntry, target: string, signal: AbortSignal) {
    const { bundleSha256 } = await market.nativeMaterial!(entry, target, signal)
    throwIfOperationAborted(signal)
    if (!bundleSha256) throw new Error('Native MCP requires a verified component bundle')
    return bundleSha256
  }

  async function readMaterial(entry: ExtensionCatalogueEntry, componentId: string, signal: AbortSignal) {
    const receipt = await readReceipt(componentId, signal)
    // The receipt has to come first, since it names the target for which the published bundle is
    // looked up.
    return { receipt, bundle: await readPublishedBundle(entry, receipt.target, signal) }
  }

  /** Has the device fetch the bundle, and answers for which target it did. */
  async function fetchBundle(componentId: string, bundle: string, signal: AbortSignal): Promise<string> {
    const end = scheduler.now() + MAX_INSTALLATION_MS
    // Only this first reading carries a command id, which makes it a request to fetch. The
    // readings in the loop leave it out and just look.
    let receipt = await readReceipt(componentId, signal, market.newCommandId())
    // The bundle is tested before the failure, so one that is already active wins over a failure
    // code. An authorization failure is the exception, as hasBundle then answers no.
    while (!hasBundle(receipt, bundle)) {
      if (hasFailed(receipt)) {
        throw componentError('desktop.skillMarket.extension.component.failed', '组件安装失败，请稍后重试')
      }
      // Tested after a look, so the device is looked at at least once, and once more when the time
      // is up.
      if (scheduler.now() >= end) throw stillInstalling()
      await waitOneSecond(scheduler, signal)
      receipt = await readReceipt(componentId, signal)
    }
    return receipt.target
  }

  return {
    async read(entry, signal) {
      if (!isOnCurrentRelease(entry)) return NO_COMPONENT
      const componentId = componentIdOf(entry)
      // Neither reading needs the other, so they run side by side; if either fails, the whole read
      // fails.
      const [{ receipt, bundle }, snapshot] = await Promise.all([
        readMaterial(entry, componentId, signal),
        findServer(componentId, signal),
      ])
      if (!snapshot) return { ...NO_COMPONENT, tools: [], canManageTools: false }
      const { server, tools } = snapshot
      // A bundle can be active while the server still comes from an older one. The digests then
      // differ, and the component counts as neither ready nor enabled, even if that server is on.
      const ready = tools.length > 0 && hasBundle(receipt, bundle) && server.ownerVersion === bundle
      return {
        ready,
        enabled: ready && server.enabled,
        toolCount: tools.length,
        tools: tools.map(({ name }) => toToolRow(name, snapshot)),
        canManageTools: ready,
      }
    },

    async install(entry, signal) {
      if (!entry.installation.installed) throw new Error('Account installation required')
      const componentId = componentIdOf(entry)
      const { bundle } = await readMaterial(entry, componentId, signal)
      const target = await fetchBundle(componentId, bundle, signal)
      // The wait can take two minutes, and a new release may be published meanwhile. Asking again,
      // for the target the device has now reported, keeps an outdated bundle from becoming a
      // server.
      if ((await readPublishedBundle(entry, target, signal)) !== bundle) throw new Error('Component release changed')
      // Also throws when the name belongs to another source, which has to happen before
      // materialize. On a first installation there is no server and this is undefined.
      const before = await findServer(componentId, signal)
      await nativeComponents.materialize(componentId, bytesOfHex(bundle), before)
      // Read again, because the earlier snapshot predates materialize. The server has to be
      // connected, offer a tool and come from this very bundle before it is switched on.
      const snapshot = await findServer(componentId, signal)
      const isRunning = snapshot?.server.connected && snapshot.tools.length > 0
      if (!isRunning || snapshot.server.ownerVersion !== bundle) throw new Error('MCP probe failed')
      await capabilityMarket.setMcpEnabled(snapshot.server, true)
    },

    async remove(entry, signal) {
      const componentId = componentIdOf(entry)
      const server = await findNamesake(componentId, signal)
      // A foreign server is passed over here rather than reported as in findServer, so that
      // uninstalling can go on.
      if (server && isOfComponent(server, componentId)) await capabilityMarket.removeMcp(server)
    },

    async setToolEnabled(entry, toolName, enabled, signal) {
      const snapshot = await findServer(componentIdOf(entry), signal)
      // The tool is looked up in a fresh snapshot, and the revisions sent below come from the same
      // one, so the change refers to exactly the state that was checked.
      if (!snapshot?.tools.some(({ name }) => name === toolName)) {
        throw componentError('desktop.skillMarket.extension.component.toolsChanged', '工具状态已更新，请刷新后重试。')
      }
      await capabilityMarket.updateMcpToolAccess(snapshot.server, {
        instanceId: snapshot.instanceId,
        operationId: market.newCommandId(),
        expectedRevision: snapshot.configurationRevision,
        expectedInventoryRevision: snapshot.inventoryRevision,
        changes: [{ toolName, enabled }],
      })
    },
  }
}

/** How far the device is with a component. */
type ComponentReceipt = v.InferOutput<typeof componentReceipt>
/**
 * The satisfies clause makes type checking fail when this schema and the protocol's receipt drift
 * apart.
 */
const componentReceipt = v.object({
  componentId: v.string(),
  target: v.string(),
  /** Empty until there is one. */
  activeBundleSha256: v.instance(Uint8Array),
  authorizationFailureCode: v.string(),
  failureCode: v.string(),
  observationFailureCode: v.string(),
  requestedRevision: v.bigint(),
  observedRevision: v.bigint(),
}) satisfies v.GenericSchema<unknown, PlainMessage<McpComponentReceipt>>

/**
 * Everything that follows builds server names and requests from this id, so a missing one is
 * refused here.
 */
function componentIdOf({ kind, release }: ExtensionCatalogueEntry): string {
  const { component_id: componentId, native_execution_profile: profile } = release
  if (kind !== 'plugin' || profile !== 'mcp_stdio' || !componentId) throw new Error('Native MCP unavailable')
  return componentId
}

function isOfComponent({ ownerType, ownerId }: McpServerRecord, componentId: string): boolean {
  return ownerType === 'component_bundle' && ownerId === componentId
}

/**
 * An empty array matches nothing, because readPublishedBundle has already refused a missing
 * digest.
 */
function hasBundle({ activeBundleSha256, authorizationFailureCode }: ComponentReceipt, bundle: string): boolean {
  return !authorizationFailureCode && bytesToHex(activeBundleSha256) === bundle
}

/** What the device says of earlier requests doesn't count. */
function hasFailed(receipt: ComponentReceipt): boolean {
  const { requestedRevision, observedRevision, failureCode, observationFailureCode } = receipt
  // With 2 requested and 1 observed, a failure code still belongs to an earlier attempt; with 2
  // and 2 it answers this one. At 0 nothing has been requested.
  const isAnswered = requestedRevision > 0n && observedRevision >= requestedRevision
  return isAnswered && Boolean(failureCode || observationFailureCode || receipt.authorizationFailureCode)
}

/**
 * Without a configured filter every tool is authorized. An authorized tool on a server that is off
 * is 'application_pending'; one outside the filter is 'user_disabled', whether the server is on or
 * not.
 */
function toToolRow(name: string, { server }: McpManagementSnapshot): ExtensionToolPolicyRow {
  const authorized = !server.toolFilterConfigured || server.enabledTools.includes(name)
  const available = authorized && server.enabled
  return {
    key: name,
    name,
    feature: '',
    user_enabled: authorized,
    authorized,
    available,
    unavailable_reason: available ? null : authorized ? 'application_pending' : 'user_disabled',
  }
}

/**
 * Takes the digits in pairs, so 'ab01' becomes the bytes 171 and 1. A single digit at the end
 * would be dropped.
 */
function bytesOfHex(digits: string): Uint8Array {
  return Uint8Array.from(digits.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16))
}
