import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { AnswerOf, Given, ReceivedPayload } from '@quillstead/types/desktop-commands'
import type { AgentCommands } from '@quillstead/types/desktop-commands/agent'
import type { ArtifactMaterialization } from '@quillstead/types/artifacts'
import { ownMember } from '@quillstead/types/json-object'
import type { RuntimeProductPort } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import type { HandledEnvelope } from '../../registry/command-results.ts'

/** Their public faces, so that tests may play them. */
export type DeviceRuntime = Pick<BackgroundDeviceRuntime, keyof BackgroundDeviceRuntime>
export type ControlPlane = Pick<DeviceProductControlPlane, keyof DeviceProductControlPlane>

/** Foreign: any member may be missing or of any type. `senderWebContentsId` alone is set by the bridge. */
export type Payload = Readonly<Record<string, unknown>>

/** The same of one command. */
export type PayloadFor<Name extends keyof AgentCommands> = ReceivedPayload<Name> & {
  readonly senderWebContentsId?: unknown
}

export type Answers<Names extends keyof AgentCommands> = {
  readonly [Name in Names]: (payload: PayloadFor<Name>) => Given<AnswerOf<Name>>
}

/** What answers some of the commands. */
export type Routes = Partial<Answers<keyof AgentCommands>>

/** For commands that come by name. */
export function routeOf(routes: Routes, command: string): ((payload: Payload) => unknown) | undefined {
  return ownMember<(payload: Payload) => unknown>(routes as Record<string, never>, command)
}

/** A new one at each use, bound to the device process that runs now. Throws while there is none. */
export type GetProductPort = () => RuntimeProductPort

/** Answers false when the page is gone. Never throws. */
export type SendToRenderer = (pageId: number, event: string, payload: unknown) => boolean

/** A family of commands whose answers take long, so that a page may end them, and does so by going away. */
export interface PageCommands {
  handle(command: string, payload: Payload, port: GetProductPort): Promise<HandledEnvelope>
  releaseSender(pageId: number): void
  releaseAll(): void
}

export interface SharedFileExports {
  open(pageId: unknown, name: unknown, contentByteLength: unknown): Promise<{ exportHandle: string } | null>
  write(pageId: unknown, exportHandle: unknown, offset: unknown, bytes: unknown): Promise<{ written: string }>
  commit(pageId: unknown, exportHandle: unknown): Promise<{ committed: true }>
  abort(pageId: unknown, exportHandle: unknown): Promise<void>
  releaseSender(pageId: number): Promise<void>
  releaseAll(): Promise<void>
  close(): Promise<void>
}

export interface SharedProjectClients {
  open(pageId: unknown): Promise<object>
  status(pageId: unknown, connectionHandle: unknown): Promise<object>
  execute(pageId: unknown, connectionHandle: unknown, request: unknown): Promise<object>
  revealWorkspaceEdit(
    pageId: unknown,
    connectionHandle: unknown,
    projectHandle: unknown,
    consentId: unknown,
    editId: unknown,
  ): Promise<void>
  receive(pageId: unknown, connectionHandle: unknown, laneHandle: unknown): Promise<{ records: Uint8Array[] }>
  close(pageId: unknown, connectionHandle?: unknown): Promise<void>
  closeAll(): Promise<void>
}

/** Reads an artifact's current version into a file, and describes that. */
export type MaterializeArtifact = (payload: Payload) => Promise<ArtifactMaterialization>

/** Brings each new presentation into its workspace. */
export interface ArtifactDelivery {
  start(): void
  stop(): Promise<unknown>
}
