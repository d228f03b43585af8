import { once } from 'node:events'
import type { ConnectRouter, HandlerContext } from '@connectrpc/connect'
import { type ActivateRequest, DeviceProcess } from '../../gen/device_pb.js'
import type { DeviceBootstrap } from '../product.ts'
import type { Lifetime } from './lifetime.ts'

export interface ProcessRoutesOptions {
  runtimeInstanceId: string
  lifetime: Pick<Lifetime, 'clientCame'>
  /** Answers the vault's fingerprint, or null when the vault keeps nothing. */
  activate(bootstrap: DeviceBootstrap): string | null
}

/** What the application asks of the process itself. */
export function processRoutes({ runtimeInstanceId, lifetime, activate }: ProcessRoutesOptions) {
  return (router: ConnectRouter): void => {
    router.service(DeviceProcess, {
      async *attach(_request: unknown, { signal }: HandlerContext) {
        signal.addEventListener('abort', lifetime.clientCame())
        yield { runtimeInstanceId }
        if (!signal.aborted) await once(signal, 'abort')
      },

      activate({ bootstrapJson }: ActivateRequest) {
        // Only an application of this very build has the token, so this needs no further look.
        return { vaultFingerprint: activate(JSON.parse(bootstrapJson) as DeviceBootstrap) ?? '' }
      },
    })
  }
}
