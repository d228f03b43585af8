import { appendToRotatingLog } from '@quillstead/desktop-host-storage/rotating-log'
import type { DeviceLog } from '../surroundings.ts'

const MAX_BYTES = 2 * 1024 * 1024

export interface DeviceLogFile extends DeviceLog {
  /** Resolves when everything has been written or given up. */
  flush(): Promise<void>
}

/** A line of JSON for each event. What a dying process prints is appended to the same file by the system. */
export function createDeviceLog(file: string): DeviceLogFile {
  let writing = Promise.resolve()

  function write(level: string, event: string, fields: object = {}): void {
    const line = `${JSON.stringify({ time: new Date().toISOString(), level, pid: process.pid, event, ...fields })}\n`
    // A full disk must not end the device.
    writing = writing.then(() => appendToRotatingLog(file, line, MAX_BYTES)).catch(() => {})
  }

  return {
    info: (event, fields) => write('info', event, fields),
    warn: (event, fields) => write('warn', event, fields),
    flush: () => writing,
  }
}
