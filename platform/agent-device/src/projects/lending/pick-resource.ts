import { randomUUID } from 'node:crypto'
import type { DeviceResourceKind } from '@quillstead/agent-protocol/hosted_device_resource'
import type { Application } from '../../application/application.ts'
import { DeviceFailure } from '../../failure.ts'
import type { LentResourceDependencies } from './lent-resources.ts'

/** The application shows the system's dialog: the device has no windows. */
export function createResourcePicker(application: Pick<Application, 'call'>): LentResourceDependencies['pick'] {
  return async (kind: DeviceResourceKind) => {
    // No run of the agent, which the user could stop: they close the dialog.
    const call = { runId: randomUUID(), signal: new AbortController().signal }
    try {
      const picked = await application.call<{ path: string | null }>('hosted_device_resource_pick', { kind }, call)
      return picked.path ?? undefined
    } catch (error) {
      throw new DeviceFailure('DEPENDENCY_UNAVAILABLE', (error as Error).message, { retryable: true })
    }
  }
}
