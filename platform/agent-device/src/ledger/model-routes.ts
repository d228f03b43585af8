import { fromBinary, toBinary } from '@bufbuild/protobuf'
import { type DeviceDirectModelRoute, DeviceDirectModelRouteSchema } from '@quillstead/agent-protocol/runtime'
import type { Ledger } from './ledger.ts'

/** The last way to each model, for runs that nobody is there to send one with. */
export interface ModelRoutes {
  remember(route: DeviceDirectModelRoute): void
  /** Of the given connection, if it has been used for this model, else of the one used last. */
  latest(model: string, connectionId?: string): DeviceDirectModelRoute | undefined
}

export function createModelRoutes({ store, now }: Ledger): ModelRoutes {
  return {
    remember(route) {
      store.run(
        'INSERT OR REPLACE INTO model_route (model, connection, route, used_at) VALUES (?, ?, ?, ?)',
        route.modelId,
        route.connectionId,
        toBinary(DeviceDirectModelRouteSchema, route),
        now(),
      )
    },
    latest(model, connectionId = '') {
      const known = store.first<{ route: Uint8Array }>(
        'SELECT route FROM model_route WHERE model = ? ORDER BY connection = ? DESC, used_at DESC LIMIT 1',
        model,
        connectionId,
      )
      return known && fromBinary(DeviceDirectModelRouteSchema, known.route)
    },
  }
}
