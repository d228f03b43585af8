import os from 'node:os'
import type { DesktopSystemInformation } from '@quillstead/types/system-information'
import type { ChildProcesses } from '../host/desktop-host.ts'

export interface SystemInformationSources {
  applicationVersion: string
  run?: ChildProcesses['run']
  platform?: NodeJS.Platform
}

const TOOL_LIMITS = { timeoutMs: 3000, maxBytes: 256 * 1024 }

/** A tool that fails only costs detail. */
export async function readDesktopSystemInformation({
  applicationVersion,
  run,
  platform = process.platform,
}: SystemInformationSources): Promise<DesktopSystemInformation> {
  async function ask(file: string, ...args: string[]): Promise<string> {
    if (platform !== 'darwin' || !run) return ''
    try {
      return (await run(file, args, TOOL_LIMITS)).stdout.trim()
    } catch {
      return ''
    }
  }

  const [productName, productVersion, chip] = await Promise.all([
    ask('/usr/bin/sw_vers', '-productName'),
    ask('/usr/bin/sw_vers', '-productVersion'),
    ask('/usr/sbin/sysctl', '-n', 'machdep.cpu.brand_string'),
  ])
  const processors = os.cpus()
  return {
    application: { name: 'Quillstead Desktop', version: applicationVersion.trim() || 'unknown' },
    system: {
      platform,
      name: productName || os.type(),
      version: productVersion || os.release(),
      kernelVersion: os.release(),
      architecture: (os.machine() || process.arch).trim() || 'unknown',
    },
    hardware: {
      chip: chip || processors[0]?.model.trim() || 'unknown',
      logicalCpuCount: processors.length,
      memoryBytes: os.totalmem(),
    },
  }
}
