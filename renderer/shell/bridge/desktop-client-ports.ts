import { isDesktopClient } from './desktop-bridge.ts'

/** Typed ways to capabilities of the shell. Each capability declares its own by declaration merging. */
export interface DesktopClientPorts {}

const installed: Partial<DesktopClientPorts> = {}

/** Holds what was installed; outside the desktop client nothing. */
export const desktopClientPorts: Readonly<Partial<DesktopClientPorts>> = installed

export function installDesktopClientPorts(ports: Partial<DesktopClientPorts>): void {
  if (isDesktopClient()) Object.assign(installed, ports)
}
