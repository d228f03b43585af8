/** What others take of the agent's work on this computer. */
export {
  getComputerUsePermissionsStatus,
  missingComputerUsePermissions,
  openComputerUsePermissionSettings,
  requestComputerUsePermissions,
} from './computer-use-client.ts'

/** The panel beside a conversation comes when it opens. */
export const loadComputerSurface = () => import('./WorkbenchComputerSurface.vue')
