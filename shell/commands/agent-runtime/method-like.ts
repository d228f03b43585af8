/*
 * Computes, at type level only, which device methods fit a command, so that a wrong pairing fails
 * to compile.
 */
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { AnswerOf, PayloadOf } from '@quillstead/types/desktop-commands'
import type { DeviceServiceCommands } from '@quillstead/types/desktop-commands/device-services'

/** The methods of the device that take and answer what the command does. */
export type MethodLike<Name extends keyof DeviceServiceCommands> = {
  /**
   * A fitting method maps to its own name and others to `never`, which vanishes from the union.
   */
  [Method in keyof RuntimeServiceClient]: RuntimeServiceClient[Method] extends (
    request: RequestIn<PayloadOf<Name>[0]>,
  ) => Promise<AnswerOf<Name>>
    ? Method
    : never
}[keyof RuntimeServiceClient]

type RequestIn<Payload> = Payload extends { request: infer Request } ? Request : never
