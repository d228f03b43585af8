/*
 * Brings up the agent's device together with a cloud for it to talk to, and hands out what a
 * caller needs to steer it. The notes of earlier calls are read first; a missing session or device
 * id is made and saved; then the control plane gets the session and the device starts with
 * bindings that are put together on request. The notes and the two lists of bindings are shared
 * with the caller by reference, so later changes to them are seen here. Whoever starts an
 * assistant has to close it, which also ends the cloud.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import { CLOUD_ORIGIN, routeToCloud } from '../../platform/cloud/origin.ts'
import { createCloud } from '../../platform/cloud/server.ts'
import { DeviceProductControlPlane } from '../../platform/native-device-host/control-plane/product-control-plane.ts'
import type { StoredConnection } from '../../platform/native-device-host/control-plane/stored-connection.ts'
import { BackgroundDeviceRuntime } from '../../platform/native-device-host/runtime/background-device-runtime.ts'
import type { ProcessBootstrapBindings } from '../../platform/native-device-host/runtime/process-bootstrap.ts'
import type { DeviceWorkspaceRoot } from '../../platform/native-device-host/runtime/workspace-roots.ts'
import {
  createRuntimeProductPort,
  type RuntimeProductPort,
} from '../../shell/agent-runtime-device/product-port/runtime-product-port.ts'
import { ROOT } from '../setup/own-node.mjs'
import { signIn } from './sign-in.ts'

/** The device as its sources are now. */
const DEVICE_SOURCE = path.join(ROOT, 'platform/agent-device/src/main.ts')

/** The application's road to its agent, without the application. */
export interface Assistant {
  runtime: BackgroundDeviceRuntime
  controlPlane: DeviceProductControlPlane
  port(): RuntimeProductPort
  notes: Notes
  /** Where the agent may work. A running device hears of a change by `runtime.renewBootstrap`. */
  workspaceRoots: DeviceWorkspaceRoot[]
  /** By which people write to it from messengers. The same holds for them. */
  channelConnectors: { provider: string; program: string }[]
  deviceId: string
  runtimeRoot: string
  /** The device's. */
  program: string
  /** The device runs on for a while, as it does behind a closed window. */
  close(): Promise<void>
}

/** What is remembered from one call of the program to the next. */
export interface Notes {
  deviceId?: string
  session?: DesktopAgentRuntimeSession
  /** How to reach the model, as messages name it. */
  model?: ModelRoute
  conversationId?: string
  /**
   * Writes the whole object as it is at that moment: change the fields first, then call this.
   */
  save(): Promise<void>
}

export interface ModelRoute {
  route_kind: 'device_direct'
  connection_id: string
  model_id: string
  provider: { base_url: string; api_format: string }
  credential_ref: string
  vision: boolean
}

export async function startAssistant(folder: string, program = DEVICE_SOURCE): Promise<Assistant> {
  const workspace = path.join(folder, 'workspace')
  await mkdir(workspace, { recursive: true, mode: 0o700 })
  const notes = await readNotes(path.join(folder, 'notes.json'))
  // The cloud's codes for signing in land in this list instead of being sent anywhere, and
  // `signIn` asks for the newest one.
  const codes: string[] = []
  const cloud = await createCloud({
    dir: path.join(folder, 'cloud'),
    pageOrigins: [],
    version: '0.0.0',
    deliver: ({ code }) => void codes.push(code),
    log: console,
  })
  // The port is looked up through a function, at the time it is needed, not fixed here.
  const fetchImpl = routeToCloud(fetch, () => cloud.port)
  // A remembered session skips signing in; `??=` also puts a new one into the notes, for the save
  // below.
  const session = (notes.session ??= await signIn(fetchImpl, CLOUD_ORIGIN, () => codes.at(-1) ?? ''))
  const deviceId = (notes.deviceId ??= randomUUID())
  // Comes before the device starts, so that a failure there costs neither the session nor the
  // device id.
  await notes.save()

  const slot = { deviceId, runtimeRoot: path.join(folder, 'device/state') }
  const controlPlane = new DeviceProductControlPlane({
    deviceCatalogHead: 'talk',
    fetchImpl,
    // Looks into the notes anew on each call, so a model that is connected after the start counts
    // without another control plane.
    storedConnection: async () => storedConnection(notes.model),
  })
  controlPlane.configureSession(session)
  // This very array goes into the bindings and to the caller. Change it in place: another array
  // assigned to the assistant's property would not reach `resolveLocalBindings`.
  const workspaceRoots = [{ runtimeScopeId: deviceId, path: workspace }]
  const channelConnectors: Assistant['channelConnectors'] = []
  const resolveLocalBindings = async (): Promise<ProcessBootstrapBindings> => ({
    localResourceScope: 'trusted_host',
    terminalHost: null,
    desktopBridge: { endpoint: null, token: null },
    workspaceRoots,
    deviceProviders: [],
    channelConnectors,
    componentReleases: [],
  })
  const runtime = new BackgroundDeviceRuntime({
    ...slot,
    binaryPath: program,
    deviceSlots: { select: async () => slot, adopted: async () => {}, released: async () => {} },
    officeRuntime: { previewPresentation: async () => ({}) },
    controlPlane,
    desktopBridgeProvider: async () => ({ endpoint: null, token: null }),
    processBootstrapProvider: (request) => controlPlane.createProcessBootstrap({ ...request, resolveLocalBindings }),
  })
  await runtime.start()

  return {
    ...slot,
    program,
    runtime,
    controlPlane,
    notes,
    workspaceRoots,
    channelConnectors,
    // Made anew on each call, with the client and the context that the runtime has at that moment.
    port: () =>
      createRuntimeProductPort({
        runtimeClient: runtime.runtimeServiceClient(),
        productContext: runtime.productContext(),
        controlPlane,
      }),
    async close() {
      // The device is let go first, while the cloud is still there.
      await runtime.detach()
      await cloud.close()
    },
  }
}

function storedConnection(model: ModelRoute | undefined): StoredConnection | null {
  return model ? { baseUrl: model.provider.base_url, credentialRef: model.credential_ref } : null
}

async function readNotes(file: string): Promise<Notes> {
  // A file that can't be read counts as empty notes, as on the first start. One that holds broken
  // JSON makes the start fail.
  const text = await readFile(file, 'utf8').catch(() => '{}')
  const notes: Notes = {
    ...(JSON.parse(text) as Partial<Notes>),
    // JSON leaves out functions, so `save` itself is not written. The mode applies when the file
    // is created; an existing file keeps the one it has.
    save: () => writeFile(file, JSON.stringify(notes), { mode: 0o600 }),
  }
  return notes
}
