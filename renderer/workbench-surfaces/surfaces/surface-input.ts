import { SURFACE_KINDS } from './surface-kinds.ts'
import type { SurfaceInput, SurfaceKind } from './surface-types.ts'

/** At most one panel of a kind belongs to a conversation. */
export function surfaceInstanceId(conversationId: string, kind: SurfaceKind): string {
  return `${conversationId}::${kind}`
}

/** The conversation's folder by its three names. Nothing unless all three are known. */
export function surfaceWorkspaceBinding(
  input: SurfaceInput,
): Required<Pick<SurfaceInput, 'workspaceId' | 'runtimeWorkspaceId' | 'workspacePath'>> | undefined {
  const [workspaceId, runtimeWorkspaceId, workspacePath] = [
    input.workspaceId,
    input.runtimeWorkspaceId,
    input.workspacePath,
  ].map((name) => name?.trim())
  return workspaceId && runtimeWorkspaceId && workspacePath
    ? { workspaceId, runtimeWorkspaceId, workspacePath }
    : undefined
}

export function hasSurfaceWorkspaceAuthority(input: SurfaceInput): boolean {
  return !SURFACE_KINDS[input.kind].needsWorkspace || surfaceWorkspaceBinding(input) !== undefined
}

/** What asks once is over when the panel stands. */
export function stripTransientSurfaceInput({
  requestedUrl: _url,
  browserNavigationRequestId: _request,
  ...lasting
}: SurfaceInput): SurfaceInput {
  return lasting
}
