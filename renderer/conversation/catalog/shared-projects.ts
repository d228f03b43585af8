/** What the list of conversations takes from shared projects. */
export {
  createFreshnessPoller,
  HostedProjectCatalogSection,
  HostedProjectConversations,
  ProjectSharingDialog,
  sharedProjectJoinDialog,
  useHostedProjectDirectoryStore,
  useHostedProjectSessionStore,
  useLocalOwnerProjectNavigation,
  WorkspaceCatalogActivity,
} from '../../features/shared-projects/index.ts'
