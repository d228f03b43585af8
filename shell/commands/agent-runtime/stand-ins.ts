/** In place of owners that don't exist yet: pages hold nothing through them, and are told so. */
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import { unavailable } from '@quillstead/native-device-host/errors'
import type { ProductContext } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type {
  ArtifactDelivery,
  ArtifactPublications,
  GetProductPort,
  MaterializeArtifact,
  SharedFileExports,
  SharedProjectClients,
} from './handler-state.ts'
import type { ArtifactMaterializer } from './routes/artifacts.ts'

export function createArtifactPublicationOwner(_options: {
  productPort: GetProductPort
  productContext(): ProductContext
}): ArtifactPublications {
  const publishing = unavailable('Publishing artifacts')
  return { source: publishing, prepare: publishing, readPart: publishing, release: publishing, ...holdsNothing }
}

export function createArtifactMaterializationOwner(_options: {
  runtime: { productContext(): ProductContext }
  productPort: GetProductPort
  artifactMaterializer: ArtifactMaterializer
  deliverArtifactsToWorkspace: boolean
  /** What began under an earlier number must not be delivered. */
  currentGeneration(): number
}): MaterializeArtifact {
  return unavailable('Opening artifacts')
}

export function createArtifactWorkspaceReconciler(_options: {
  productPort: ReturnType<GetProductPort>
  materialize: MaterializeArtifact
  logger: Pick<Console, 'warn' | 'error'>
}): ArtifactDelivery {
  return { start() {}, stop: nothing }
}

export function createSharedProjectClients(_options: {
  runtimeClient(): RuntimeServiceClient
  controlPlane: Pick<DeviceProductControlPlane, 'openHostedProjectClient'>
  revealWorkspaceDirectory?(pageId: number, directory: string): Promise<void>
}): SharedProjectClients {
  const sharing = unavailable('Shared projects')
  return {
    open: sharing,
    status: sharing,
    execute: sharing,
    revealWorkspaceEdit: sharing,
    receive: sharing,
    close: nothing,
    closeAll: nothing,
  }
}

export function createSharedFileExports(
  _pickDestination?: (pageId: number, name: string, kind: 'archive' | 'content') => Promise<string | null>,
): SharedFileExports {
  const exporting = unavailable('Exporting shared files')
  return { open: exporting, write: exporting, commit: exporting, abort: exporting, ...holdsNothing }
}

async function nothing(): Promise<void> {}

const holdsNothing = { releaseSender: nothing, releaseAll: nothing, close: nothing }
