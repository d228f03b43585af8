/** Small changes of a connection. They touch neither its key nor its provider. */
import type { ModelConnectionRecord } from '@quillstead/types/model-connections'
import { text } from '../environment/shared-helpers.ts'
import { normalizeManualModel } from './connection-drafts.ts'
import { connectionNotFound, type ModelConnectionStore } from './model-connection-store.ts'
import { type ConnectionPayload, connectionIdOf, expectedRevisionOf, modelIdOf } from './payload-fields.ts'

export interface EditedConnection {
  connection: ModelConnectionRecord
}

export interface ConnectionEdits {
  activate(payload: ConnectionPayload): Promise<EditedConnection>
  /** Replaces whatever was known of the model. */
  manualModelUpsert(payload: ConnectionPayload): Promise<EditedConnection>
  manualModelDelete(payload: ConnectionPayload): Promise<EditedConnection>
  /** Whether lists offer the model. */
  setPickerVisibility(payload: ConnectionPayload): Promise<EditedConnection>
}

export function createConnectionEdits(
  connectionStore: Pick<ModelConnectionStore, 'get' | 'upsert'>,
  currentOwner: () => string,
): ConnectionEdits {
  async function edit(
    payload: ConnectionPayload,
    change: (live: ModelConnectionRecord) => Partial<ModelConnectionRecord>,
  ): Promise<EditedConnection> {
    const localOwnerId = currentOwner()
    const live = await connectionStore.get({ localOwnerId, connectionId: connectionIdOf(payload) })
    if (!live) throw connectionNotFound()
    const connection = { ...live, ...change(live) }
    const expectedRevision = expectedRevisionOf(payload) ?? live.revision
    return { connection: await connectionStore.upsert({ localOwnerId, connection, expectedRevision }) }
  }

  return {
    activate: (payload) => edit(payload, () => ({ enabled: true })),

    manualModelUpsert: (payload) =>
      edit(payload, ({ manual_models }) => {
        const model = payload.model as { id?: unknown } | undefined
        const id = requiredId(text(model?.id), 'manual model id is required')
        return { manual_models: { ...manual_models, [id]: normalizeManualModel(model, id) } }
      }),

    async manualModelDelete(payload) {
      const id = requiredId(modelIdOf(payload), 'manual model id is required')
      return edit(payload, ({ manual_models = {} }) => ({
        manual_models: Object.fromEntries(Object.entries(manual_models).filter(([key]) => key !== id)),
      }))
    },

    async setPickerVisibility(payload) {
      const id = requiredId(modelIdOf(payload), 'model id is required')
      const picker_visible = payload.visible !== false
      return edit(payload, ({ model_preferences }) => ({
        model_preferences: { ...model_preferences, [id]: { picker_visible } },
      }))
    },
  }
}

function requiredId(id: string, message: string): string {
  if (!id) throw new Error(message)
  return id
}
