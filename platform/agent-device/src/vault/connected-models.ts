import { fromJson, type JsonValue } from '@bufbuild/protobuf'
import { DeviceDirectModelRouteSchema } from '@quillstead/agent-protocol/runtime'
import type { ConnectionList } from '../../wire/vault-messages.ts'
import type { ConnectedModels } from '../surroundings.ts'

/** Fails when the device couldn't use the route. */
export function connectedModels({ connectionIds, defaultRoute }: ConnectionList): ConnectedModels {
  if (!defaultRoute) return { connectionIds }
  const { route_kind: _deviceDirect, ...route } = defaultRoute
  return { connectionIds, defaultRoute: fromJson(DeviceDirectModelRouteSchema, route as unknown as JsonValue) }
}
