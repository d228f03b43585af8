import { getLogger } from '../shell/diagnostics/logger.ts'
import { desktopClientPorts } from '../shell/bridge/desktop-client-ports.ts'
import { DEVICE_DIRECT, type ModelSelection } from './model-records.ts'

/** What begins without a page, such as an automation, works with the model of new conversations, too. */
export function tellDefaultModel(selection: ModelSelection | undefined): void {
  const { expectedRouteKind, connectionId = '', modelId = '' } = selection ?? {}
  const choice = expectedRouteKind === DEVICE_DIRECT ? { connectionId, modelId } : { clear: true as const }
  desktopClientPorts.connections?.defaultModelSet(choice).catch((error: unknown) => {
    // The next start tells it again.
    getLogger('ModelConnections').warn('The device could not be told the default model', { error })
  })
}
