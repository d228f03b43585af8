/*
 * Ends what pages hold across several independent owners, either for one page or for all. Each
 * owner is told in turn without waiting for the one before, and asynchronous failures are logged
 * instead of passed on. Nothing is stored here: the owners keep the state, and this code only fans
 * the call out.
 */
import type { ProductCapabilitySelectionRegistry } from '@quillstead/native-device-host/surfaces/capability-selection-registry'
import type { ProductSurfaceRegistry } from '@quillstead/native-device-host/surfaces/product-surface-registry'
import type { ArtifactPublicationOwner } from '../../agent-runtime-device/artifact-publication-owner.ts'
import type { PageCommands, SharedFileExports, SharedProjectClients } from './handler-state.ts'
import type { StreamSubscriptions } from './stream-subscriptions.ts'
import type { VaultAuthorization } from './vault-authorization.ts'

export interface PageHoldingOwners {
  vault: VaultAuthorization
  exports: SharedFileExports
  clients: SharedProjectClients
  reads: PageCommands
  mcp: PageCommands
  streams: StreamSubscriptions
  publications: ArtifactPublicationOwner
  surfaces: Pick<ProductSurfaceRegistry, 'releaseSender'>
  selections: Pick<ProductCapabilitySelectionRegistry, 'releaseSender'>
  logger: Pick<Console, 'error'>
}

export interface PageHoldings {
  /** Ends whatever a page holds that is gone or shows a new document. Resolves when its request to the vault has. */
  releaseSender(pageId: number): Promise<unknown>
  /** Ends what all pages hold on the device, and tells them. */
  releaseAll(reason: string): void
}

export function createPageHoldings(owners: PageHoldingOwners): PageHoldings {
  const { vault, exports, clients, reads, mcp, streams, publications, surfaces, selections, logger } = owners

  /** Nobody waits for these, and none may keep the others from ending. */
  function settled(release: Promise<unknown>, failureText: string): Promise<unknown> {
    return release.catch((error: unknown) => logger.error(failureText, error))
  }

  return {
    releaseSender(pageId) {
      // Started first but not awaited, so a slow vault doesn't hold up the releases below.
      const vaultReleased = settled(vault.releaseSender(pageId), 'Vault authorization cleanup failed')
      void settled(exports.releaseSender(pageId), 'Shared export cleanup failed')
      void settled(clients.close(pageId), 'Shared client close failed')
      reads.releaseSender(pageId)
      mcp.releaseSender(pageId)
      streams.releaseSender(pageId)
      void settled(publications.releaseSender(pageId), 'Artifact publication cleanup failed')
      surfaces.releaseSender(pageId)
      selections.releaseSender(pageId)
      // The caller can wait for the vault alone; the other asynchronous releases may still be
      // under way by then.
      return vaultReleased
    },

    // The vault, surfaces and selections take no part here, and `reason` reaches only the streams.
    releaseAll(reason) {
      void settled(exports.releaseAll(), 'Shared export cleanup failed')
      void settled(clients.closeAll(), 'Shared client shutdown failed')
      reads.releaseAll()
      mcp.releaseAll()
      void settled(publications.releaseAll(), 'Artifact publication cleanup failed')
      streams.releaseAll(reason)
    },
  }
}
