/** What an application consists of in the process of a test. */
export { launchWindowHost } from '../../platform/window-host/host-launch.ts'
export { createWindowHost } from '../../platform/window-host/window-host.ts'
export { startShell } from '../../shell/start-up/start-shell.ts'
