/** In place of owners that don't exist yet: pages hold nothing through them, and are told so. */
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import { unavailable } from '@quillstead/native-device-host/errors'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { SharedFileExports, SharedProjectClients } from './handler-state.ts'

/**
 * The options are accepted to fit the caller's wiring but never read. All operations that would
 * use a project share one `unavailable` function, while `close` and `closeAll` resolve quietly, so
 * cleanup needs no special case.
 */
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

/**
 * The destination picker is never called, so no dialog appears. `abort` belongs to the unavailable
 * operations, unlike the cleanup methods that are spread in.
 */
export function createSharedFileExports(
  _pickDestination?: (pageId: number, name: string, kind: 'archive' | 'content') => Promise<string | null>,
): SharedFileExports {
  const exporting = unavailable('Exporting shared files')
  return { open: exporting, write: exporting, commit: exporting, abort: exporting, ...holdsNothing }
}

/**
 * Resolves with undefined whatever it is given, and may be called any number of times, since it
 * has no state.
 */
async function nothing(): Promise<void> {}

/**
 * Cleanup that succeeds without doing anything, for callers that release a page or shut down
 * regardless of whether an export was opened.
 */
const holdsNothing = { releaseSender: nothing, releaseAll: nothing, close: nothing }
