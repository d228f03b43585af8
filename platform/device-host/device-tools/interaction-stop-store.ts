export interface InteractionStopStoreOptions {
  stateDbPath: () => string
  createStateDbAccess: (...options: never[]) => unknown
}

/** Receipts of device interactions that the user stopped. */
export interface InteractionStopStore {
  list(): Promise<readonly object[]>
}

/** Without computer and browser use there is nothing to stop, so no receipt exists. */
export function createDeviceInteractionStopStore(_options: InteractionStopStoreOptions): InteractionStopStore {
  return { list: async () => [] }
}
