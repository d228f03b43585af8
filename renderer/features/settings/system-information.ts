import type { DesktopSystemAnswer } from '@quillstead/types/system-information'
import { askDesktop } from '../../shell/bridge/desktop-bridge.ts'

/** What the shell knows of this machine and of where the application keeps its data. */
export async function readSystemInformation(): Promise<DesktopSystemAnswer> {
  return askDesktop('desktop_get_system_information')
}
