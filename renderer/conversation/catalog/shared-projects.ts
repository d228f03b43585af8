/**
 * What the list of conversations takes from shared projects. There is no way yet to share a workspace: none of them
 * leads to a project, and nothing offers to join one.
 */
export {
  createFreshnessPoller,
  projectAddressKey,
  WorkspaceCatalogActivity,
  type ProjectAddressRef,
} from '../../features/shared-projects/index.ts'

/** What tells apart the shared projects behind workspaces, by workspace id. */
export const SHARED_WORKSPACE_KEYS: ReadonlyMap<string, string> = new Map()
