import { createRouterTransport } from '@connectrpc/connect'
import { createRuntimeServiceClient } from '@quillstead/native-device-host/runtime/rpc-client'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { DeviceHandlers } from './handlers.ts'
import { deviceRoutes } from './server.ts'

/**
 * The real client of these handlers, with both sides of the wire in this process. What no handler expected fails the
 * test, unless it collects it.
 */
export function inMemoryClient(
  handlers: DeviceHandlers,
  onUnexpected = (method: string, error: unknown): void => {
    throw new Error(`${method} failed unexpectedly`, { cause: error })
  },
): RuntimeServiceClient {
  return createRuntimeServiceClient(createRouterTransport(deviceRoutes({ handlers, onUnexpected })))
}
