import { fromBinary, toBinary } from '@bufbuild/protobuf'
import {
  type DeviceDirectModelRoute,
  DeviceDirectModelRouteSchema,
  SubmitMessageCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import type { ModelCredentials } from '../surroundings.ts'
import type { Ledger } from './ledger.ts'
import type { RunRow } from './tables/conversations.ts'

/** The last way to each model, for runs that nobody is there to send one with. */
export interface ModelRoutes {
  remember(route: DeviceDirectModelRoute): void
  /** Of the given connection, if it has been used for this model, else of the one used last. */
  latest(model: string, connectionId?: string): DeviceDirectModelRoute | undefined
  /**
   * For work that nobody has chosen a model for: the wanted one, else that of the conversation, else the one that the
   * user used last, else that of new conversations. Connections that have ended don't count.
   */
  choose(wantedModel: string, conversationId: string): DeviceDirectModelRoute | undefined
  /** All that can be used now, the one used last first. That of new conversations is among them, used or not. */
  usable(): DeviceDirectModelRoute[]
  /** For work under way that nobody looks after: where its connection has ended, it goes on with another. */
  standIn(route: DeviceDirectModelRoute | undefined): DeviceDirectModelRoute | undefined
}

/** Whether the user still has the connection. Runs may name others. */
export function isConnected(
  { connections }: Pick<ModelCredentials, 'connections'>,
  { connectionId }: Pick<DeviceDirectModelRoute, 'connectionId'>,
): boolean {
  return connections()?.connectionIds.includes(connectionId) ?? true
}

export function createModelRoutes(
  { store, now }: Ledger,
  credentials: Pick<ModelCredentials, 'hasKey' | 'connections'>,
): ModelRoutes {
  function routeOfConversation(conversationId: string): DeviceDirectModelRoute | undefined {
    const latest = store.first<Pick<RunRow, 'request'>>(
      "SELECT request FROM run WHERE conversation = ? AND kind = 'answer' ORDER BY first_seq DESC LIMIT 1",
      conversationId,
    )
    const route = latest && fromBinary(SubmitMessageCommandSchema, latest.request).modelSelection
    return route && (routes.latest(route.modelId, route.connectionId) ?? route)
  }

  const isUsable = (route: DeviceDirectModelRoute): boolean =>
    isConnected(credentials, route) && (route.credentialRef === '' || credentials.hasKey(route.credentialRef))

  const routes: ModelRoutes = {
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
    choose(wantedModel, conversationId) {
      const known = routes.usable()
      const wanted = known.find(({ modelId }) => modelId === wantedModel)
      const ofConversation = wanted ? undefined : routeOfConversation(conversationId)
      return wanted ?? (ofConversation && isUsable(ofConversation) ? ofConversation : known[0])
    },
    usable() {
      const used = store
        .all<{ route: Uint8Array }>('SELECT route FROM model_route ORDER BY used_at DESC')
        .map(({ route }) => fromBinary(DeviceDirectModelRouteSchema, route))
      const { defaultRoute } = credentials.connections() ?? {}
      return [...used, ...(defaultRoute ? [defaultRoute] : [])].filter(isUsable)
    },
    standIn: (route) => (route && !isConnected(credentials, route) ? (routes.usable()[0] ?? route) : route),
  }
  return routes
}
