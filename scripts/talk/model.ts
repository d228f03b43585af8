import { randomUUID } from 'node:crypto'
import { invokeNativeModelCredentialHelper } from '../../platform/native-device-client/model-credentials.ts'
import type { Assistant, ModelRoute } from './assistant.ts'

/** Keeps the key in the device's vault, and how to reach the model in the notes. */
export async function connectModel(
  { notes, program, deviceId, runtimeRoot }: Assistant,
  model: Pick<ModelRoute, 'model_id' | 'provider'>,
  secret: string,
): Promise<unknown> {
  const vault = (command: { action: string; [field: string]: unknown }) =>
    invokeNativeModelCredentialHelper(program, { runtimeRoot, deviceId, command }, { idleMs: 0 })
  const staged = (await vault({ action: 'stage', secret })) as { credentialRef: string; generation: number }
  const { credentialRef, generation } = staged
  const active = await vault({ action: 'activate', credentialRef, generation })
  notes.model = {
    ...model,
    route_kind: 'device_direct',
    connection_id: randomUUID(),
    credential_ref: credentialRef,
    vision: false,
  }
  await notes.save()
  return active
}
