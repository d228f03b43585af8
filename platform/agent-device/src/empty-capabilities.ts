import type { DeviceHandlers } from './handlers.ts'

/**
 * What this version can't hold yet, where "there is nothing" is the whole truth. Whatever would have to act is refused
 * by the server instead. A table of real handlers takes the place of its lines here.
 */
export const EMPTY_CAPABILITIES: DeviceHandlers = {
  listCoordinationProjects: () => ({}),

  evolutionListAgentMemoryDraftBatches: () => ({}),
}
