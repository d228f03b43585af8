import { access, constants } from 'node:fs/promises'
import type { DeviceTool } from '@quillstead/types/device-tools'

/** What this machine has for the tools. */
export interface ProviderSources {
  /** Whether it has an engine for websites. */
  canBrowse: () => boolean
  /** Whether the system lets programs see its screens and act there. */
  canReachScreens: () => boolean
  computerUseHelperPath: () => string
}

export interface FoundProvider {
  /** Whether this system can have the tool at all. */
  supported: boolean
  installed: boolean
  /** Why it can't be used. */
  error: string | null
}

const READY: FoundProvider = { supported: true, installed: true, error: null }

export async function findProvider(tool: DeviceTool, sources: ProviderSources): Promise<FoundProvider> {
  const refused = (error: string, supported = false) => ({ supported, installed: false, error })
  if (tool === 'browser_use') {
    return sources.canBrowse() ? READY : refused('No Chromium, Chrome or Edge was found on this device')
  }
  if (!sources.canReachScreens()) return refused('Computer use needs a Linux desktop with X11')
  const isInstalled = await access(sources.computerUseHelperPath(), constants.X_OK).then(
    () => true,
    () => false,
  )
  return isInstalled ? READY : refused('The program for computer use is missing. Install the application again', true)
}
