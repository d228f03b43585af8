/*
 * Asks a channel home twice whose device fails each time, and checks which error code reaches the
 * caller.
 */
import { RuntimeServiceClientError } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { expect, test } from 'vitest'
import { createChannelHome } from './channel-home.ts'

test('a device that ends meanwhile isn’t there, and a fault of its own stays one', async () => {
  const failures = [
    new RuntimeServiceClientError('UNAVAILABLE', 'Gone', { retryable: true }),
    new RuntimeServiceClientError('FAULT', 'Broken'),
  ]
  // Each request takes the next failure from the list, so the two expectations must keep its
  // order. The principal matches the account that asks, so the request does get as far as the
  // client.
  const home = createChannelHome({
    runtime: {
      on: () => () => {},
      status: () => ({ ready: true }) as never,
      productContext: () => ({ actor: { principalId: 'ada' } }) as never,
      runtimeServiceClient: () => ({ askChannels: () => Promise.reject(failures.shift()!) }) as never,
    },
    emitToRenderer() {},
  })
  await expect(home.ask('ada', 'loadCatalog', {})).rejects.toMatchObject({ code: 'channel_unavailable' })
  await expect(home.ask('ada', 'loadCatalog', {})).rejects.toMatchObject({ code: 'FAULT' })
})
