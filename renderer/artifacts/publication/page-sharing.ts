/*
 * Builds the shared instance when first imported, from the desktop runtime client, the signed-in
 * user and local storage.
 */
import { desktopAgentRuntimeClient } from '../../agent-runtime/runtime.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { createArtifactSharing } from './artifact-sharing.ts'

/** The page's one way onto the web. */
export const artifactSharing = createArtifactSharing({
  device: desktopAgentRuntimeClient,
  // A function, so the store is read when the id is needed, not at import.
  userId: () => useAuthStore().user?.id ?? '',
  storage: localStorage,
})
