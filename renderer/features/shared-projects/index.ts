import { defineAsyncComponent } from 'vue'

/** What others take of shared projects. Their screens are loaded when somebody looks at them. */
export {
  projectAddressKey,
  type CloudProjectAddress,
  type LocalProjectAddress,
  type ProjectAddressRef,
} from './hosted/cloud/project-reference.ts'
export { readSharingStatus, type SharingStatus } from './sharing/read-sharing-status.ts'
export { sharedProjectJoinDialog } from './membership/join-dialog-state.ts'
export { default as WorkspaceCatalogActivity } from './sidebar/WorkspaceCatalogActivity.vue'
export { createFreshnessPoller } from './stores/freshness-poller.ts'
export { useHostedProjectDirectoryStore } from './stores/hosted-project-directory-store.ts'
export { useHostedProjectSessionStore } from './stores/hosted-project-session-store.ts'
export { useLocalOwnerProjectNavigation } from './stores/use-local-owner-project-navigation.ts'

/** The shared projects that aren't folders of this device. */
export const HostedProjectCatalogSection = defineAsyncComponent(
  () => import('./sidebar/HostedProjectCatalogSection.vue'),
)
export const HostedProjectConversations = defineAsyncComponent(() => import('./sidebar/HostedProjectConversations.vue'))
/** Shares a folder of this device, and ends that again. */
export const ProjectSharingDialog = defineAsyncComponent(() => import('./sharing/WorkspaceSharing.vue'))
/** Asks whoever follows an invitation. There is one in each window. */
export const DesktopSharedProjectJoinHost = defineAsyncComponent(
  () => import('./membership/DesktopSharedProjectJoinHost.vue'),
)

/** What shared projects have left on this device. */
export const LocalReplicaMaintenancePanel = defineAsyncComponent(() => import('./maintenance/ProjectCopies.vue'))
