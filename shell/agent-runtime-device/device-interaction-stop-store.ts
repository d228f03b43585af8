import {
  createDeviceInteractionStopStore as createStopStore,
  type InteractionStopStore,
  type InteractionStopStoreOptions,
} from '@quillstead/native-device-host/device-tools/interaction-stop-store'
import { createQuillsteadStateDbAccess } from '../state/quillstead-state-db.ts'

/** Keeps the receipts of stopped device interactions in the shared state database. */
export function createDeviceInteractionStopStore(
  options: Omit<InteractionStopStoreOptions, 'createStateDbAccess'>,
): InteractionStopStore {
  return createStopStore({ ...options, createStateDbAccess: createQuillsteadStateDbAccess })
}
