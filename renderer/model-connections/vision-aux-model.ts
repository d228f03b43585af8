import type { VisionAuxModel } from '@quillstead/types/model-connections'
import { computed, shallowRef, type ComputedRef } from 'vue'
import { useAuthStore } from '../shell/session/auth-store.ts'
import { modelConnectionService } from './model-connection-service.ts'

/** Names the model that describes images for models that can't see. */
export interface VisionAuxChoice {
  connectionId: string
  modelId: string
}

/** The choice of the user who is signed in, as all screens share it. Null until it is read, and as long as none is made. */
export function useVisionAuxModel(): ComputedRef<VisionAuxChoice | null> {
  return computed(() => (held.value && held.value.userId === signedInUserId() ? held.value.choice : null))
}

/** Reads it once; again only with `force`. */
export async function refreshVisionAuxModel({ force = false } = {}): Promise<void> {
  if (force || !held.value || held.value.userId !== signedInUserId())
    await hold(modelConnectionService.visionAuxModel())
}

/** Stores it, or with null forgets it. */
export async function saveVisionAuxModel(choice: VisionAuxChoice | null): Promise<void> {
  await hold(modelConnectionService.setVisionAuxModel(choice))
}

const held = shallowRef<{ userId: string | undefined; choice: VisionAuxChoice | null }>()
let latestRequest = 0

/** Of several requests the latest counts, in whatever order they are answered. */
async function hold(request: Promise<VisionAuxModel | null>): Promise<void> {
  const userId = signedInUserId()
  const number = ++latestRequest
  const model = await request
  if (number !== latestRequest) return
  held.value = { userId, choice: model && { connectionId: model.connection_id, modelId: model.model_id } }
}

function signedInUserId(): string | undefined {
  return useAuthStore().user?.id
}
