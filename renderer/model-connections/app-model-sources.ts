/*
 * Builds the cloud source on one shared list cache, and the device source on the connection port.
 */
import { ChatModelListApi } from './chat-model-list-api.ts'
import { CloudModelCatalogSource } from './cloud-model-source.ts'
import { DeviceDirectModelCatalogSource } from './device-direct-model-source.ts'
import { requireModelConnectionPort } from './model-connection-port.ts'

/** Where the page's catalog has its models from. */

export const chatModelListApi = new ChatModelListApi()

export const cloudModelSource = new CloudModelCatalogSource(chatModelListApi)

/**
 * The port is looked up at each listing, so it may be installed after this import.
 */
export const deviceDirectModelSource = new DeviceDirectModelCatalogSource(async () =>
  requireModelConnectionPort().list(),
)
