/** What others take of the agent's work on this computer. */
export {
  getComputerUsePermissionsStatus,
  missingComputerUsePermissions,
  openComputerUsePermissionSettings,
  requestComputerUsePermissions,
} from './computer-use-client.ts'

/** The page over the screen, for a window that shows nothing else. */
export const loadOverlayPage = () => import('./overlay/start-overlay-page.ts')

/** The panel beside a conversation comes when it opens. */
export const loadComputerSurface = () => import('./WorkbenchComputerSurface.vue')
