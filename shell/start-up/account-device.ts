import { Refusal } from '@quillstead/cloud/reply'
import type { RefusalCode } from '@quillstead/cloud/texts'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'

export type AccountDevice = Pick<BackgroundDeviceRuntime, 'status' | 'productContext' | 'runtimeServiceClient'>

/** In the device's words: a record, or the code of a refusal. */
type DeviceAnswer = { case: 'recordJson' | 'refusal'; value: string } | { case: undefined; value?: undefined }

/** Asks the running device for somebody, if it works for them. Where it doesn't, `unavailable` says so. */
export async function askDeviceOf<Record>(
  device: AccountDevice,
  accountId: string,
  unavailable: RefusalCode,
  ask: (client: RuntimeServiceClient) => Promise<{ answer: DeviceAnswer }>,
): Promise<Record> {
  const isTheirs = device.status().ready && device.productContext().actor.principalId === accountId
  if (!isTheirs) throw new Refusal(unavailable)
  const { answer } = await ask(device.runtimeServiceClient()).catch((error: unknown) => {
    // It ended meanwhile, or waits for somebody who doesn't answer.
    if (error instanceof Error && 'retryable' in error && error.retryable) throw new Refusal(unavailable)
    throw error
  })
  if (answer.case === 'recordJson') return JSON.parse(answer.value) as Record
  throw new Refusal(answer.value as RefusalCode)
}
