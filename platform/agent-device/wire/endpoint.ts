import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'

/** Where a running device listens. Its file lies in the runtime root, and only its owner can read it. */
export interface DeviceEndpoint {
  /** For calls of the agent protocol. */
  socketPath: string
  /** For the process itself. */
  processSocketPath: string
  token: string
  pid: number
  runtimeInstanceId: string
  /** Of the executable. A device of another build is replaced. */
  build: string
}

/** What a device process tells the application that has started it, until it can be reached. */
export type StartMessage = { stage: StartStage } | { endpoint: DeviceEndpoint }
export type StartStage = 'opening_persistence' | 'restoring' | 'starting'

/** The exit code of a device whose runtime root belongs to another process. */
export const ROOT_IS_TAKEN = 75
/** Of one that has found no room for its start. */
export const ROOT_IS_FULL = 74

export async function readEndpoint(runtimeRoot: string): Promise<DeviceEndpoint | null> {
  try {
    return JSON.parse(await readFile(endpointFile(runtimeRoot), 'utf8')) as DeviceEndpoint
  } catch {
    return null
  }
}

export function writeEndpoint(runtimeRoot: string, endpoint: DeviceEndpoint): Promise<void> {
  return replaceFile(endpointFile(runtimeRoot), JSON.stringify(endpoint), { mode: 0o600 })
}

export function removeEndpoint(runtimeRoot: string): Promise<void> {
  return rm(endpointFile(runtimeRoot), { force: true })
}

function endpointFile(runtimeRoot: string): string {
  return path.join(runtimeRoot, 'endpoint.json')
}
